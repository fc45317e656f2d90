// Every image and voice of a project's characters, written into one folder.
import { extname } from 'node:path'
import { bufferFromDataUrl } from '@main/asset-files/data-urls'
import type { AssetFiles } from '@main/asset-files/files'
import { VOICE_EXTENSIONS } from '@main/asset-files/paths'
import { isMissing } from '@main/support/missing'
import { characterFacts, distinctNames } from '@shared/assets/namesakes'
import { lookNameOf } from '@shared/characters/appearance'
import type { CharacterRecord, CharacterVoiceReference } from '@shared/characters/types'
import { normalizeCharacterVoiceReference, sampleKey } from '@shared/characters/voice-reference'
import type { CharacterAssetFailure, CharacterExportOutcome } from '@shared/images/types'
import { uniqueBy, uniqueTrimmedList } from '@shared/values'
import { type ExportContent, type ExportJob, imageContent, runExport } from './export-images'
import { resolveWorkspaceImageValueToDataUrl } from './image-values'

type Assets = Pick<AssetFiles, 'readAssetAsDataUrl'>
type AssetJob = ExportJob & Pick<CharacterAssetFailure, 'type'>

interface CharacterExportPlan {
  jobs: AssetJob[]
  /** The voices that cannot be exported at all. */
  failures: CharacterAssetFailure[]
}

const EXTENSION_BY_MIME: [RegExp, string][] = [
  [/mpeg|mp3/i, 'mp3'],
  [/ogg|opus/i, 'ogg'],
  [/mp4|m4a/i, 'm4a'],
  [/aac/i, 'aac'],
]

export function characterVoiceExportExtension({ audioPath, mimeType }: CharacterVoiceReference): string {
  const ext = extname(audioPath).slice(1).toLowerCase()
  if (VOICE_EXTENSIONS.includes(ext)) return ext
  return EXTENSION_BY_MIME.find(([pattern]) => pattern.test(mimeType))?.[1] ?? 'wav'
}

/** Place 0 is the current voice; the candidates follow. */
export function voiceExportName(characterName: string, place: number): string {
  return `${characterName}-${place === 0 ? '当前音色' : `音色候选-${place}`}`
}

function imageJobs(assets: Assets, { name, characterImages, appearanceVariants }: CharacterRecord): AssetJob[] {
  const images = uniqueTrimmedList([...characterImages, ...appearanceVariants.flatMap(({ images }) => images)])
  return images.map((image, index) => ({
    type: 'image',
    name: [name, lookNameOf(appearanceVariants, image), '角色图', index + 1].filter(Boolean).join('-'),
    fallbackName: '角色图片',
    read: () => resolveWorkspaceImageValueToDataUrl(assets, image).then(imageContent),
  }))
}

async function readVoice(assets: Assets, voice: CharacterVoiceReference): Promise<ExportContent> {
  const dataUrl = await assets.readAssetAsDataUrl(voice.audioPath).catch((error) => {
    throw isMissing(error) ? new Error('角色声音文件在本机缺失') : error
  })
  return { bytes: bufferFromDataUrl(dataUrl), ext: characterVoiceExportExtension(voice) }
}

function planVoices(assets: Assets, projectId: string, character: CharacterRecord): CharacterExportPlan {
  const voices = [character.voiceReference, ...character.voiceReferenceHistory].flatMap((voice, place) =>
    voice?.id ? { voice, name: voiceExportName(character.name, place) } : [],
  )
  const own = voices.filter(({ voice }) =>
    normalizeCharacterVoiceReference(voice, { projectId, characterId: character.id }),
  )
  return {
    jobs: uniqueBy(own, ({ voice }) => sampleKey(voice)).map(({ voice, name }) => ({
      type: 'voice',
      name,
      fallbackName: '角色声音',
      read: () => readVoice(assets, voice),
    })),
    failures: voices
      .filter((entry) => !own.includes(entry))
      .map(({ name }) => ({ name, type: 'voice', error: '角色声音不存在或不属于当前角色' })),
  }
}

export function planCharacterExport(assets: Assets, projectId: string, cast: CharacterRecord[]): CharacterExportPlan {
  const names = distinctNames(cast, characterFacts)
  const plans = cast.map((stored, at) => {
    const character = { ...stored, name: names[at]?.trim() || '角色' }
    const { jobs, failures } = planVoices(assets, projectId, character)
    return { jobs: [...imageJobs(assets, character), ...jobs], failures }
  })
  return { jobs: plans.flatMap(({ jobs }) => jobs), failures: plans.flatMap(({ failures }) => failures) }
}

export async function exportCharacterAssets(
  plan: CharacterExportPlan,
  directoryPath: string,
): Promise<CharacterExportOutcome> {
  const outcomes = await runExport(plan.jobs, directoryPath)
  const written = outcomes.filter(({ filePath }) => filePath)
  const failures = [
    ...plan.failures,
    ...outcomes.flatMap(({ name, type, error }) => (error ? { name, type, error } : [])),
  ]
  const exportedImageCount = written.filter(({ type }) => type === 'image').length
  return {
    directoryPath,
    exportedCount: written.length,
    exportedImageCount,
    exportedVoiceCount: written.length - exportedImageCount,
    failedCount: failures.length,
    failures,
  }
}
