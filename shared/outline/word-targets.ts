import type { ProjectKind } from '@shared/projects/types'
import { THOUSANDS, toAsciiDigits, withDigits, withLengthInDigits } from '@shared/text/unit-numbers'
import { clamp, scalarText } from '@shared/values'

export const DEFAULT_CHAPTER_WORD_TARGET = '3000'
export const DEFAULT_SHORT_DRAMA_CHAPTER_WORD_TARGET = '1000'
export const DEFAULT_VOLUME_WORD_TARGET = '目标 5万字'
export const DEFAULT_SHORT_DRAMA_VOLUME_WORD_TARGET = '60集'

/** An episode is planned within these; the author may order a draft of any length. */
export const EPISODE_WORDS = { min: 600, max: 1800 }

const PLAIN_TARGET = /^\d{3,6}$/

const withAmounts = (target: unknown) => withLengthInDigits(toAsciiDigits(scalarText(target)).replace(THOUSANDS, ''))

/** The amount of a target such as 约两千五百字. Of 3,000-5,000字 the lower end counts. */
export const wordsIn = (target: unknown): string | undefined => /\d{3,6}/.exec(withAmounts(target))?.[0]

/** The length that a wish gives the whole text, as 压到500字. 301号房 is none, and 一段200字的回忆 is a part. */
export const lengthIn = (wish: string): number => Number(/(\d{3,6})\s*字(?!的)/.exec(withAmounts(wish))?.[1] ?? 0)

export function normalizeChapterWordTarget(target: unknown): string {
  if (typeof target === 'string' && PLAIN_TARGET.test(target)) return target
  return wordsIn(target) ?? DEFAULT_CHAPTER_WORD_TARGET
}

function normalizeEpisodeWordTarget(target: unknown): string {
  const text = withAmounts(target)
  const words = Number(/\d{1,6}/.exec(text)?.[0])
  const countsEpisodes = text.includes('集') && !text.includes('字')
  // 3000 is the novel default that older episodes were created with.
  if (!words || words === 3000 || countsEpisodes) return DEFAULT_SHORT_DRAMA_CHAPTER_WORD_TARGET
  return String(clamp(words, EPISODE_WORDS.min, EPISODE_WORDS.max))
}

/** The target of an outline item, a chapter or a version; an empty one gives the default of the kind. */
export function normalizeOutlineWordTarget(target: unknown, kind: ProjectKind = 'novel'): string {
  return kind === 'short-drama' ? normalizeEpisodeWordTarget(target) : normalizeChapterWordTarget(target)
}

export function resolveFallbackChapterWordTarget(kind: ProjectKind): string {
  return kind === 'short-drama' ? DEFAULT_SHORT_DRAMA_CHAPTER_WORD_TARGET : DEFAULT_CHAPTER_WORD_TARGET
}

/**
 * Of a new chapter or outline item: the last one that two of those before it share, so that a work keeps the length it was
 * opened with. An imported chapter has its own length for a target.
 */
export function nextWordTarget(units: readonly { wordTarget: string }[], kind: ProjectKind): string {
  const targets = units.map(({ wordTarget }) => wordTarget)
  const shared = targets.findLast((target, at) => targets.indexOf(target) < at)
  return normalizeOutlineWordTarget(shared ?? (targets.length === 1 ? targets[0] : ''), kind)
}

/** Free text for a novel, a number of episodes for a short drama. */
export function normalizeVolumeWordTarget(target: unknown, kind: ProjectKind = 'novel'): string {
  if (kind !== 'short-drama') return scalarText(target) || DEFAULT_VOLUME_WORD_TARGET
  const text = toAsciiDigits(scalarText(target)).replace(/[,\s]/g, '')
  const digits = withDigits(text)
  // In 24集（每集约800字） the episodes are told beside the words.
  const counted = /(\d{1,4})(?:[-–—~～至到]\d+)?集/.exec(digits)?.[1]
  const episodes = Number(counted ?? /\d{1,4}/.exec(digits)?.[0])
  if (!episodes || (!counted && /字|万$/.test(text))) return DEFAULT_SHORT_DRAMA_VOLUME_WORD_TARGET
  return `${clamp(episodes, 1, 300)}集`
}

export function parseChapterWordTarget(target: unknown): number {
  return Number(normalizeChapterWordTarget(target))
}

export function formatChapterWordTargetLabel(target: unknown): string {
  return `${normalizeChapterWordTarget(target)}字`
}
