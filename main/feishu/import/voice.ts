/*
 * Turns the audio attachment of a character's row into a voice reference.
 * importFeishuCharacterVoice picks the first supported attachment and reports the rest as
 * warnings; fetchVoice then looks for it among the character's voices, next on disk, and downloads
 * only if both fail. All of this hangs on a digest of the attachment's source identity, which
 * names the file and marks the reference, so the same attachment can be found again in a later
 * import.
 */
import { buildProjectCharacterVoiceRelativePath, VOICE_EXTENSIONS } from '@main/asset-files/paths'
import { sha256Of } from '@main/support/file-digests'
import { assetMimeFromExtension, bareMimeType } from '@main/support/media-types'
import type { CharacterRecord, CharacterVoiceReference } from '@shared/characters/types'
import { normalizeCharacterVoiceReference } from '@shared/characters/voice-reference'
import { errorMessage } from '@shared/values'
import { type FileServices, isOnDisk } from './images'
import { type FeishuAssetRow, type FeishuAttachment, sourceIdentityOf } from './rows'

interface VoiceOwner {
  projectId: string
  characterId: string
  held: CharacterRecord | undefined
  now: string
}

const extensionOfType = (type: string) =>
  VOICE_EXTENSIONS.find((ext) => assetMimeFromExtension(ext) === bareMimeType(type))

/**
 * The name is believed before the address and the address before the declared type; the query is
 * cut off first, as it would hide the ending.
 */
function audioExtension({ name, url, mimeType }: FeishuAttachment): string | undefined {
  const ofName = (text: string) => VOICE_EXTENSIONS.find((ext) => text.toLowerCase().endsWith(`.${ext}`))
  return ofName(name) ?? ofName(url.replace(/[?#].*/s, '')) ?? extensionOfType(mimeType)
}

/**
 * An audio type with an unlisted extension passes too; fetchVoice then falls back on the
 * downloaded type or wav.
 */
const isSupportedAudio = (attachment: FeishuAttachment) =>
  !!audioExtension(attachment) || bareMimeType(attachment.mimeType).startsWith('audio/')

async function fetchVoice({ assets, downloads }: FileServices, attachment: FeishuAttachment, owner: VoiceOwner) {
  const identity = sourceIdentityOf(attachment)
  // A digest of the identity, not of the bytes, so it is known before the download.
  const digest = sha256Of(identity)
  const hint = audioExtension(attachment)
  const known = [owner.held?.voiceReference, ...(owner.held?.voiceReferenceHistory ?? [])].find(
    (voice) => voice?.sha256 === digest,
  )
  if (known && isOnDisk(assets, known.audioPath)) return known

  const pathOf = (ext: string) => buildProjectCharacterVoiceRelativePath({ ...owner, voiceId: `feishu-${digest}`, ext })
  // The saved extension may have come from the downloaded type, so every known one is tried,
  // beginning with the likeliest.
  let extension = [hint ?? 'wav', ...VOICE_EXTENSIONS].find((ext) => isOnDisk(assets, pathOf(ext)))
  let mimeType = known?.mimeType ?? ''
  if (!extension) {
    const audio = await downloads.audio(attachment)
    extension = hint ?? extensionOfType(audio.mimeType) ?? 'wav'
    mimeType = audio.mimeType || mimeType
    await assets.saveBufferToAsset(audio.bytes, pathOf(extension))
  }
  return normalizeCharacterVoiceReference(
    {
      id: `voice-feishu-${digest.slice(0, 16)}`,
      source: 'uploaded',
      audioPath: pathOf(extension),
      fileName: known?.fileName || attachment.name || `feishu-${digest}.${hint ?? 'wav'}`,
      mimeType: mimeType || assetMimeFromExtension(extension),
      sha256: digest,
      modelId: 'feishu-attachment',
      modelLabel: '飞书角色声音',
      provider: 'feishu',
      generationParams: { sourceFingerprint: identity },
    },
    owner,
  )
}

/** The first voice of a character's row. It never fails: what went wrong stands in the warnings. */
export async function importFeishuCharacterVoice(
  services: FileServices,
  row: FeishuAssetRow,
  owner: VoiceOwner,
): Promise<{ voice?: CharacterVoiceReference; warnings: string[] }> {
  const warnings: string[] = []
  const warn = (text: string) => warnings.push(`${row.displayName || '未命名人物'} ${text}`)
  const voices = row.voiceAttachments.filter(isSupportedAudio)
  const [attachment] = voices
  // Of 3 attachments with 1 picture among them, 1 is ignored and 2 are voices: two warnings, and
  // the first voice is bound.
  const ignored = row.voiceAttachments.length - voices.length
  if (ignored > 0) warn(`有 ${ignored} 个非音频附件，已忽略`)
  if (voices.length > 1) warn(`存在 ${voices.length} 段配音，仅同步并绑定第一段`)
  if (!attachment) {
    if (ignored > 0) warn('配音列中没有受支持的音频文件')
  } else if (!sourceIdentityOf(attachment)) warn('音频附件缺少来源标识')
  else {
    try {
      return { voice: (await fetchVoice(services, attachment, owner)) ?? undefined, warnings }
    } catch (error) {
      warn(`配音同步失败：${errorMessage(error, '未知错误')}`)
    }
  }
  return { warnings }
}
