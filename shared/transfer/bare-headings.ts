// Many books number their chapters without 第: Chapter 12, 12 归航, 十二、归航 or （十二）.
import { UNIT_NUMBER_TOKEN_PATTERN as NUMBER, parseUnitNumberToken } from '@shared/text/unit-numbers'
import { readUnitTitle } from '@shared/text/unit-titles'
import { groupBy } from '@shared/values'

// The line's length is judged first: in a long line of numerals each could be the heading's last.
const BARE_HEADINGS = new RegExp(
  `^(?=[^\\n]{1,120}$)[^\\S\\n]*(?:#{1,6}[^\\S\\n]+)?(Chapter[^\\S\\n]+|[（(【[]?)(${NUMBER})([)）】\\]]?[.．、:：]?)(?:(?<!${NUMBER})|[^\\S\\n]+|$)([^\\n，,。！？!?；;]{0,50}[！？!?]?)$`,
  'gim',
)
/** Fewer may be a list that the text happens to hold. */
const LEAST_CHAPTERS = 3

/** Books from the web lack a chapter here and there. */
const WIDEST_GAP = 3

/** Of the average chapter. What has less below it is an entry of a list: 1、不要回头 */
const LEAST_SHARE = 0.1

/** A script numbers its scenes: 1、内景 客厅 or 2. 渡口 夜 外 */
const SCENE = /[内外]景|\b(?:INT|EXT)\b|[日夜晨昏][\s/／·、]*[内外]|[内外][\s/／·、]*[日夜晨昏]/i

interface BareHeading {
  line: string
  number: number
  index: number
}

/** Above it, numbers are years. */
const HIGHEST_START = 999

/**
 * The lines that count up from 1, once or in every volume, or from 31 where a file only goes on with a book. Years and
 * amounts follow no other number.
 */
function countingUp(headings: readonly BareHeading[]): BareHeading[] {
  const counted = new Set<number>()
  const first = headings[0]?.number ?? 0
  const goesOn = first > WIDEST_GAP && first <= HIGHEST_START && !headings.some(({ number }) => number === 1)
  if (goesOn) counted.add(first - 1)
  return headings.filter(({ number }) => {
    const follows =
      number === 1 || Array.from({ length: WIDEST_GAP }, (_, gap) => number - gap - 1).some((n) => counted.has(n))
    if (follows) counted.add(number)
    return follows
  })
}

/**
 * Without the lists that a story holds, such as the rules of a house: entries that follow closely on each other, and the
 * last of them. In a table of contents each line stands again further down.
 */
function withoutLists(headings: readonly BareHeading[], text: string): BareHeading[] {
  const ownLength = headings.reduce((length, { line }) => length - line.length, text.length)
  const least = (ownLength / (headings.length + 1)) * LEAST_SHARE
  const isShort = headings.map(
    ({ line, index }, at) => text.slice(index + line.length, headings[at + 1]?.index).trim().length <= least,
  )
  const isClose = (at: number) => isShort[at] && headings[at + 1]?.number === (headings[at]?.number ?? 0) + 1
  const isListed = headings.map((_, at) => isClose(at) || isClose(at - 1))
  const standing = new Set(headings.flatMap(({ line }, at) => (isListed[at] ? [] : line.trim())))
  const kept = new Set(headings.filter(({ line }, at) => !isListed[at] || standing.has(line.trim())))

  /** A chapter of a few words is no list, and the one behind a list none of its entries: their numbers would be missing. */
  function findMissing(start: number, end: number): BareHeading[] {
    const [before = 0, next = 0] = [headings[start]?.number, headings[end]?.number]
    const first = before < next ? before + 1 : 1
    const missing: BareHeading[] = []
    for (let at = end - 1; at > start; at--) {
      const heading = headings[at]
      const isNext = heading?.number === next - 1 - missing.length && heading.number >= first
      // Two short ones in a row are a list after all.
      if (isNext && !(isShort[at] && isShort[at - 1])) missing.push(heading)
    }
    return missing.length === next - first ? missing : []
  }
  let start = -1
  for (const [end, heading] of headings.entries()) {
    if (!kept.has(heading)) continue
    for (const missing of findMissing(start, end)) kept.add(missing)
    start = end
  }
  return headings.filter((heading) => kept.has(heading))
}

/** The lines that head the chapters of a novel; none where they may be anything else. */
export function findBareHeadings(text: string): BareHeading[] {
  const lines = [...text.matchAll(BARE_HEADINGS)]
  const byForm = groupBy(lines, ([, before = '', token = '', after = '']) =>
    /^chapter/i.test(before) ? 'chapter' : [before, /\d/.test(token), after].join(' '),
  )
  const [headings = []] = [...byForm.values()]
    .map((group) =>
      group.map(({ 0: line, 2: token = '', index }) => ({ line, number: parseUnitNumberToken(token) ?? 0, index })),
    )
    .map((group) => withoutLists(countingUp(group), text))
    .sort((a, b) => b.length - a.length)
  const areScenes = headings.filter(({ line }) => SCENE.test(line)).length > headings.length / 2
  return headings.length < LEAST_CHAPTERS || areScenes ? [] : headings
}

/** The text with 第12章 in the place of each such heading; without them, as it is. */
export function nameNumberedChapters(text: string): string {
  const places = new Set(findBareHeadings(text).map(({ index }) => index))
  if (places.size === 0) return text
  return text.replace(BARE_HEADINGS, (line, _before, token: string, _after, title: string, index: number) => {
    if (!places.has(index)) return line
    // 001 第1章 夜航 is numbered twice.
    return readUnitTitle(title) ? title : `第${token.replace(/^0+(?=\d)/, '')}章 ${title}`
  })
}
