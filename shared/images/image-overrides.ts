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

/** An edited segment is still the same one while so much of the shorter text stands in the other. */
const SAME_SEGMENT = 0.6
/** The halves of a parted segment come equally close to the whole. Another segment that sounds alike does not. */
const AS_CLOSE = 0.9

/** Without the bare numbers: a segment keeps none of them when another one is put before it. */
const phrasesOf = (text: string) => new Set(text.split(/[\s\p{P}\p{S}]+/u).filter((phrase) => /\D/.test(phrase)))
const lengthOf = (phrases: Iterable<string>) => [...phrases].reduce((sum, { length }) => sum + length, 0)

function closeness(one: ReadonlySet<string>, other: ReadonlySet<string>): number {
  const shared = lengthOf([...one].filter((phrase) => other.has(phrase)))
  return shared / Math.max(Math.min(lengthOf(one), lengthOf(other)), 1)
}

/** Panels ask for every picture they show. */
const phrasesBySegments = new WeakMap<readonly string[], Set<string>[]>()

function phrasesOfAll(episodeSegments: readonly string[]): readonly Set<string>[] {
  const phrases = phrasesBySegments.get(episodeSegments) ?? episodeSegments.map(phrasesOf)
  phrasesBySegments.set(episodeSegments, phrases)
  return phrases
}

/** The last choice for a text that is no segment any more, since the author has corrected, parted or joined it. */
function choiceBeforeEdits(
  choices: readonly EpisodeImageOverride[],
  segmentText: string,
  episodeSegments: readonly string[],
): EpisodeImageOverride | undefined {
  const left = choices.filter((entry) => entry.segmentText && !episodeSegments.includes(entry.segmentText))
  if (left.length === 0) return undefined
  const segments = phrasesOfAll(episodeSegments)
  const own = phrasesOf(segmentText)
  return left.findLast((entry) => {
    const phrases = phrasesOf(entry.segmentText ?? '')
    const closest = Math.max(...segments.map((segment) => closeness(phrases, segment)))
    return closeness(phrases, own) >= Math.max(SAME_SEGMENT, closest * AS_CLOSE)
  })
}

/** What the author has chosen for the segment, else for the whole episode. */
export function findEpisodeImageOverride(
  overrides: Pick<ChapterAssetAssociationOverrides, 'imageOverrides'> | undefined,
  { assetKey, images, segmentText, documentId, episodeSegments = [] }: EpisodeImageQuery,
): EpisodeImageOverride | undefined {
  const choices = normalizeEpisodeImageOverrides(overrides?.imageOverrides).filter(
    (entry) => entry.assetKey === assetKey && images.includes(entry.imagePath),
  )
  const ofDocument = choices.filter((entry) => entry.segmentText !== undefined && entry.documentId === documentId)
  // A segment is known by its text alone, so a text that occurs twice names neither.
  const namesOneSegment = episodeSegments.filter((segment) => segment === segmentText).length === 1
  const segmentChoice =
    segmentText && namesOneSegment
      ? (ofDocument.find((entry) => entry.segmentText === segmentText) ??
        choiceBeforeEdits(ofDocument, segmentText, episodeSegments))
      : undefined
  return segmentChoice ?? choices.find((entry) => entry.segmentText === undefined)
}

export const resolveEpisodeImageOverride = (...query: Parameters<typeof findEpisodeImageOverride>) =>
  findEpisodeImageOverride(...query)?.imagePath
