// Many books number their chapters without 第: Chapter 12, 12 归航, 十二、归航 or （十二）.
import { UNIT_NUMBER_TOKEN_PATTERN as NUMBER, parseUnitNumberToken } from '@shared/text/unit-numbers'
import { groupBy } from '@shared/values'

// The line's length is judged first: in a long line of numerals each could be the heading's last.
const BARE_HEADINGS = new RegExp(
  `^(?=[^\\n]{1,120}$)[^\\S\\n]*(Chapter[^\\S\\n]+|[（(【[]?)(${NUMBER})([)）】\\]]?[.．、:：]?)(?:(?<!${NUMBER})|[^\\S\\n]+|$)([^\\n，,。！？!?；;]{0,50}[！？!?]?)$`,
  'gim',
)
/** Fewer may be a list that the text happens to hold. */
const LEAST_CHAPTERS = 3

/** Books from the web lack a chapter here and there. */
const WIDEST_GAP = 3

/** The lines that count up from 1, once or in every volume. Years and amounts follow no other number. */
function countingUp(lines: readonly RegExpExecArray[]): RegExpExecArray[] {
  const counted = new Set<number>()
  return lines.filter(([, , token = '']) => {
    const number = parseUnitNumberToken(token) ?? 0
    const follows =
      number === 1 || Array.from({ length: WIDEST_GAP }, (_, gap) => number - gap - 1).some((n) => counted.has(n))
    if (follows) counted.add(number)
    return follows
  })
}

/** The text with 第12章 in the place of each such heading; without them, as it is. */
export function nameNumberedChapters(text: string): string {
  const byForm = groupBy([...text.matchAll(BARE_HEADINGS)], ([, before = '', token = '', after = '']) =>
    /^chapter/i.test(before) ? 'chapter' : [before, /\d/.test(token), after].join(' '),
  )
  const [headings = []] = [...byForm.values()].map(countingUp).sort((a, b) => b.length - a.length)
  if (headings.length < LEAST_CHAPTERS) return text
  const places = new Set(headings.map(({ index }) => index))
  return text.replace(BARE_HEADINGS, (line, _before, token: string, _after, title: string, index: number) =>
    places.has(index) ? `第${token}章 ${title}` : line,
  )
}
