import { recordList, type UnknownRecord } from '@shared/values'
import type { ChapterAssetAssociationOverrides, EpisodeImageOverride } from './types'

// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what a key must not hold
const ASSET_KEY = /^(?:character|scene|prop):[^\s\u0000-\u001f\u007f]+$/

function isUsableText(value: unknown, max: number): value is string {
  return typeof value === 'string' && value.length <= max && value.trim() !== '' && !value.includes('\0')
}

function readOverride({ assetKey, imagePath, segmentText, documentId }: UnknownRecord): EpisodeImageOverride | null {
  if (!isUsableText(assetKey, 512) || !ASSET_KEY.test(assetKey) || !isUsableText(imagePath, 2048)) return null
  if (segmentText === undefined && documentId === undefined) return { assetKey, imagePath }
  if (!isUsableText(segmentText, 300_000) || !isUsableText(documentId, 512)) return null
  return { assetKey, imagePath, segmentText, documentId }
}

/** One choice per asset and segment: the last value, at the position of the first. */
export function normalizeEpisodeImageOverrides(value: unknown): EpisodeImageOverride[] {
  const overrides = new Map<string, EpisodeImageOverride>()
  for (const entry of recordList(value)) {
    const override = readOverride(entry)
    if (override) overrides.set([override.assetKey, override.documentId, override.segmentText].join('\0'), override)
  }
  return [...overrides.values()]
}

export interface EpisodeImageQuery {
  assetKey: string
  /** The asset's current images; a choice of any other is ignored. */
  images: readonly string[]
  segmentText?: string
  documentId?: string
  episodeSegments?: readonly string[]
}

/** The image chosen for the segment, else for the whole episode. */
export function resolveEpisodeImageOverride(
  overrides: Pick<ChapterAssetAssociationOverrides, 'imageOverrides'> | undefined,
  { assetKey, images, segmentText, documentId, episodeSegments = [] }: EpisodeImageQuery,
): string | undefined {
  const choices = normalizeEpisodeImageOverrides(overrides?.imageOverrides).filter(
    (entry) => entry.assetKey === assetKey && images.includes(entry.imagePath),
  )
  // A segment is known by its text alone, so a text that occurs twice names neither.
  const namesOneSegment = episodeSegments.filter((segment) => segment === segmentText).length === 1
  const segmentChoice = namesOneSegment
    ? choices.find((entry) => entry.documentId === documentId && entry.segmentText === segmentText)
    : undefined
  return (segmentChoice ?? choices.find((entry) => entry.segmentText === undefined))?.imagePath
}
