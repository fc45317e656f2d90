import { trimmedText } from '@shared/values'
import {
  ENGLISH_NUMBER,
  extractEnglishEpisodeNumber,
  NO_OTHER_UNIT,
  NO_OTHER_WORD,
  parseUnitNumberToken,
  UNIT_NUMBER_TOKEN_PATTERN,
} from './unit-numbers'
import { readUnitTitle } from './unit-titles'

/** Not only at the head, which `readUnitTitle` reads: 《夜渡》第9集. There 回 and 话 are mostly other words. */
const ANY_UNIT = new RegExp(`第\\s*(${UNIT_NUMBER_TOKEN_PATTERN})\\s*${NO_OTHER_WORD}[章节集]${NO_OTHER_UNIT}`)
const ENGLISH_TITLE = new RegExp(`^(?:Episode\\s+|EP\\.?\\s*)${ENGLISH_NUMBER}\\s*[：:·｜|\\-—]?\\s*(.*)$`, 'i')
const CANONICAL_TITLE = /^第[1-9]\d{0,8}集：\S.*$/
const PROLOGUE_TITLE = /^第\s*[0０零〇○]+\s*集/

const DEFAULT_EPISODE_BODY = '剧情节点'
const PLACEHOLDER_TITLES = new Set([DEFAULT_EPISODE_BODY, '章节草稿', '故事开端', '短篇小节', '新章节'])
/** What a chapter is called until its author names it. */
const UNNAMED = new Set(['', '开篇', '新分集', ...PLACEHOLDER_TITLES])

/** How a title is numbered. 第二回相见 may be a name: 回 and 话 count only where they are set off from what follows. */
function readCounted(text: string) {
  const read = readUnitTitle(text)
  const isCounted = read && (/[章节節集]/.test(read.unit) || !/^[\p{L}\p{N}]/u.test(read.rest))
  return isCounted ? read : undefined
}

/** That of a title such as 第3章, else of the first 第N章, 第N节 or 第N集 anywhere in it, else of "Episode N". A range has none. */
export function extractShortDramaEpisodeNumber(title: unknown): number | undefined {
  const text = trimmedText(title)
  const counted = readCounted(text)
  if (counted) return counted.last ? undefined : counted.number || undefined
  const token = ANY_UNIT.exec(text)?.[1]
  return token ? parseUnitNumberToken(token) : extractEnglishEpisodeNumber(text)
}

/** The available title that equals `title`, else the only one with its episode number, else the empty text. */
export function resolveShortDramaEpisodeTitle(title: unknown, availableTitles: readonly string[]): string {
  const text = trimmedText(title)
  if (availableTitles.includes(text)) return text
  const number = extractShortDramaEpisodeNumber(text)
  if (!number) return ''
  const [match = '', ...others] = availableTitles.filter((other) => extractShortDramaEpisodeNumber(other) === number)
  return others.length === 0 ? match : ''
}

const BRACKETED_TITLE = /^[【《]([^【】《》]*)[】》]/
/** Models put a title in bold print, and its number, or all of it, in brackets: 【第3集】重逢. 《第七封信》 is a book's. */
const undecorated = (title: string) =>
  title
    .replace(/\*\*(.+?)\*\*/g, '$1')
    .replace(BRACKETED_TITLE, (whole, inner: string) => (readUnitTitle(inner) ? `${inner} ` : whole))

/** The title without its unit prefix. That of a range stays. */
export function cleanEpisodeTitleBody(title: unknown): string {
  const text = undecorated(trimmedText(title)).trim()
  const counted = readCounted(text)
  if (counted) return counted.last ? text : counted.name
  return ENGLISH_TITLE.exec(text)?.[1]?.trim() ?? text
}

export const hasOwnName = (title: string): boolean => !UNNAMED.has(cleanEpisodeTitleBody(title))

/** 第N集：… with the given number, whatever number the title held. */
export function normalizeShortDramaEpisodeTitle(title: unknown, episodeNumber: number, fallbackSuffix = ''): string {
  const number = Number.isFinite(episodeNumber) ? Math.max(1, Math.round(episodeNumber)) : 1
  const text = trimmedText(title)
  const body = PLACEHOLDER_TITLES.has(text) ? '' : cleanEpisodeTitleBody(text)
  return `第${number}集：${body || fallbackSuffix.trim() || DEFAULT_EPISODE_BODY}`
}

export function resolveShortDramaChapterFallbackTitle(episodeNumber: number, suffix: string): string {
  return normalizeShortDramaEpisodeTitle('', episodeNumber, suffix)
}

/** A title keeps the number it has, or every load would rename episodes; only one without is numbered by position. */
export function normalizeShortDramaUnitTitle(title: unknown, position: number, fallbackLabel: string): string {
  const text = trimmedText(title)
  if (CANONICAL_TITLE.test(text)) return text
  // No rule counts 0 as an episode number, but a prologue must not become a second 第1集.
  if (PROLOGUE_TITLE.test(text)) return `第0集：${cleanEpisodeTitleBody(text) || fallbackLabel}`
  return normalizeShortDramaEpisodeTitle(text, extractShortDramaEpisodeNumber(text) ?? position + 1, fallbackLabel)
}

/**
 * A title that was just typed, in the form in which every load reads it. One without a number keeps that of the episode: a
 * load would number it by its place in the list, and so might repeat another's. A prologue has none.
 */
export function withEpisodeNumber(title: string, episodeNumber = 0): string {
  const isNumbered = episodeNumber || extractShortDramaEpisodeNumber(title)
  const numbered = isNumbered ? title : `第0集：${cleanEpisodeTitleBody(title)}`
  return normalizeShortDramaUnitTitle(numbered, episodeNumber - 1, DEFAULT_EPISODE_BODY)
}

/**
 * Whether a title differs from the stored one because it was loaded, and nobody has typed it: a load completes it, and an
 * episode that has no name yet takes its item's.
 */
export function isTitleAsLoaded(title: string, stored: string, fallbackLabel: string): boolean {
  const number = extractShortDramaEpisodeNumber(stored)
  if (!number) return false
  const isUnnamed = !hasOwnName(stored) && title === normalizeShortDramaEpisodeTitle('', number)
  return isUnnamed || title === normalizeShortDramaUnitTitle(stored, 0, fallbackLabel)
}
