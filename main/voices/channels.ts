import { readFile, stat } from 'node:fs/promises'
import { basename, extname, isAbsolute } from 'node:path'
import type { Dialogs } from '@desktop/types'
import { bufferFromDataUrl } from '@main/asset-files/data-urls'
import { VOICE_EXTENSIONS } from '@main/asset-files/paths'
import { characterVoiceExportExtension, voiceExportName } from '@main/assets/export-characters'
import { sanitizeExportImageName } from '@main/assets/export-images'
import type { HostChannels } from '@main/channels/types'
import { singleFlightPerKey } from '@main/cloud/session/single-flight'
import { writeFileAtomic } from '@main/support/atomic-file'
import type { OpenOrders } from '@main/support/open-orders'
import { CANCELED } from '@main/transfer/file-answers'
import type { StoredVoices } from '@shared/channels/voices'
import type { CharacterVoices } from '@shared/characters/voice-reference'
import { asRecord, trimmedText } from '@shared/values'
import { AUDIO_TOO_LARGE, assertAudioBytes, MAX_AUDIO_BYTES, wavDurationSeconds } from './audio'
import { speak, type VoiceCloud } from './gateway'
import { createVoiceLibrary, type NewVoice, resolveCharacterVoiceById, type VoiceWorkspace } from './library'
import { buildManagedCharacterVoicePrompt } from './prompt'

const MAX_SAMPLE_CODE_POINTS = 200
const MAX_DESCRIPTION_LENGTH = 4000
const AUDIO_FILTER_NAME = '音频文件'

interface VoiceOptions {
  channels: HostChannels
  dialogs: Dialogs
  workspace: VoiceWorkspace
  cloud: VoiceCloud
  orders: Pick<OpenOrders, 'awaiting'>
}

const stored = ({ current, history }: CharacterVoices): StoredVoices => ({
  voiceReference: current,
  voiceReferenceHistory: history,
})

function ownerOf(request: unknown, missing: string) {
  const owner = {
    projectId: trimmedText(asRecord(request).projectId),
    characterId: trimmedText(asRecord(request).characterId),
  }
  if (!owner.projectId || !owner.characterId) throw new Error(missing)
  return owner
}

function voiceOf(request: unknown) {
  const voiceId = trimmedText(asRecord(request).voiceId)
  if (!voiceId) throw new Error('缺少角色声音标识')
  return { owner: ownerOf(request, '缺少角色声音标识'), voiceId }
}

async function readUpload(filePath: string): Promise<NewVoice> {
  if (!isAbsolute(filePath)) throw new Error('请选择有效的本地音频文件')
  const file = await stat(filePath).catch(() => undefined)
  if (!file?.isFile()) throw new Error('选择的角色声音文件不存在')
  if (file.size > MAX_AUDIO_BYTES) throw new Error(AUDIO_TOO_LARGE)
  const bytes = await readFile(filePath)
  const fileName = basename(filePath)
  return {
    bytes,
    ext: assertAudioBytes(bytes, extname(fileName).slice(1).toLowerCase()),
    source: 'uploaded',
    fileName,
    durationSec: wavDurationSeconds(bytes),
    modelLabel: '本地上传',
    generationParams: { originalFileName: fileName },
  }
}

export function startVoices({ channels, dialogs, workspace, cloud, orders }: VoiceOptions) {
  const library = createVoiceLibrary(workspace)
  const quitting = new AbortController()

  /** A page that was loaded anew does not know what it has ordered, nor does another tab. */
  const makeOnce = singleFlightPerKey(
    (content: readonly unknown[], _make: () => ReturnType<typeof library.add>) => JSON.stringify(content),
    (_content, make) => make(),
  )

  async function findVoice(request: unknown) {
    const { owner, voiceId } = voiceOf(request)
    const { character, voices } = await library.characterVoiceContext(owner)
    return { character, voices, voice: resolveCharacterVoiceById(voices, voiceId) }
  }

  channels.handle('generateCharacterVoice', async (request) => {
    const missing = '缺少项目、角色或试听台词'
    const owner = ownerOf(request, missing)
    const line = trimmedText(request.sampleText)
    const voiceDescription = trimmedText(request.voiceDescription)
    if (!line) return { success: false, error: missing }
    if ([...line].length > MAX_SAMPLE_CODE_POINTS) return { success: false, error: '试听台词过长' }
    if (voiceDescription.length > MAX_DESCRIPTION_LENGTH) return { success: false, error: '声音设定过长' }
    const { character } = await library.characterVoiceContext(owner)
    const { prompt, sampleText } = buildManagedCharacterVoicePrompt(
      character.name,
      character.role,
      voiceDescription,
      line,
    )
    const { added, voices } = await makeOnce([owner, prompt], () =>
      orders.awaiting(
        { projectId: owner.projectId, entityId: owner.characterId, name: `角色“${character.name}”的声音` },
        () => speak(cloud, owner.projectId, prompt, quitting.signal),
        {
          content: prompt,
          store: (speech) => library.add(owner, { ...speech, source: 'generated', sampleText, voiceDescription }),
        },
      ),
    )
    return { success: true, ...stored(voices), generatedVoiceReference: added }
  })

  channels.handle('uploadCharacterVoice', async (request) => {
    const owner = ownerOf(request, '缺少项目或角色标识')
    const { character } = await library.characterVoiceContext(owner)
    const filters = [{ name: AUDIO_FILTER_NAME, extensions: VOICE_EXTENSIONS }]
    const [filePath] = await dialogs.openFiles({ title: `为${character.name || '角色'}选择角色声音`, filters })
    if (!filePath) return CANCELED
    const { added, voices } = await library.add(owner, await readUpload(filePath))
    return { success: true, canceled: false, ...stored(voices), uploadedVoiceReference: added }
  })

  channels.handle('readCharacterVoice', async (request) => {
    const { voice } = await findVoice(request)
    return { success: true, dataUrl: await library.read(voice), mimeType: voice.mimeType }
  })

  channels.handle('saveCharacterVoice', async (request) => {
    const { character, voices, voice } = await findVoice(request)
    const ext = characterVoiceExportExtension(voice)
    const name = voiceExportName(character.name || '角色', voices.history.indexOf(voice) + 1)
    const filePath = await dialogs.saveFile({
      title: '下载角色声音',
      defaultPath: `${sanitizeExportImageName(name, '角色声音')}.${ext}`,
      filters: [{ name: AUDIO_FILTER_NAME, extensions: [ext] }],
    })
    if (!filePath) return CANCELED
    await writeFileAtomic(filePath, bufferFromDataUrl(await library.read(voice)))
    return { success: true, canceled: false, filePath }
  })

  channels.handle('restoreCharacterVoice', async (request) => {
    const { owner, voiceId } = voiceOf(request)
    return { success: true, ...stored(await library.makeCurrent(owner, voiceId)) }
  })

  channels.handle('deleteCharacterVoice', async (request) => {
    const { owner, voiceId } = voiceOf(request)
    return { success: true, ...stored(await library.remove(owner, voiceId)) }
  })

  return { finish: library.settled, stop: () => quitting.abort() }
}
