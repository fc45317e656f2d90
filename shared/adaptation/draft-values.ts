// Reading the loosely written values of an adaptation draft.
import { SAYS_NONE } from '../ai/reply-values'
import { parseUnitNumberToken, UNIT_NUMBER_TOKEN_PATTERN } from '../text/unit-numbers'
import { findUnitTitle, readUnitTitle, type UnitTitle } from '../text/unit-titles'
import { finiteNumber, recordList, scalarText, uniqueBy } from '../values'

export interface AdaptationEvidenceRef {
  chapterId: string
  chapterNumber?: number
  reason: string
}

/** Around the whole value. Whoever speaks in it keeps his own. */
const OUTER_QUOTES = /^['"“”]+([^'"“”](?:[^"“”]*[^'"“”])?)['"“”]+$/
// Digits are a list mark only with a mark behind them: 3年后 and 1.5倍 keep theirs.
const LIST_MARKS = /^(?:(?:[-*•.、)）]|\d+[.、)）](?!\d))\s*)+/
const LINE_BREAK = /\r?\n/
/** What is left of "1、林晚". 007 and 9527 are names. */
const MARKS_ONLY = /^(?:[-*•.、)）\s]|(?<!\d)\d{1,2}(?!\d))*$/
/** Beside 第12章: the id of a chapter, and its number alone. */
const CHAPTER_MARKS = ['chapter-(\\d+)', `^(${UNIT_NUMBER_TOKEN_PATTERN})\\s*(?:章|(?=[:：|-]|$))`].map(
  (mark) => new RegExp(`${mark}\\s*[:：|-]?\\s*(.*)`, 'i'),
)

export function clean(value: unknown): string {
  return String(value ?? '')
    .trim()
    .replace(OUTER_QUOTES, '$1')
    .trim()
}

export const withoutListMarks = (item: string): string => item.trim().replace(LIST_MARKS, '')

const itemsOf = (text: string, separators: RegExp): string[] =>
  text
    .split(separators)
    .map((item) => clean(withoutListMarks(item)))
    // 无 as a name would be shared by two people.
    .filter((item) => !MARKS_ONLY.test(item) && !SAYS_NONE.test(item))

/** Names and ids: models write several in one line. */
export function list(value: unknown): string[] {
  if (Array.isArray(value)) return value.flatMap(list)
  return itemsOf(clean(value), /\r?\n|[；;、]/)
}

/** Names are also parted by commas, but not within brackets. */
export const nameList = (value: unknown): string[] =>
  list(value).flatMap((item) => itemsOf(item, /[，,](?![^（(]*[）)])/))

/** 局势反转 of "局势反转（主角识破）". */
export const leadingWord = (value: unknown): string => /^[\p{L}\d_-]*/u.exec(clean(value))?.[0] ?? ''

/** Events and the like: in a list, each is told whole, with all its marks. */
export function sentences(value: unknown): string[] {
  if (Array.isArray(value)) return value.flatMap((item) => itemsOf(clean(item), LINE_BREAK))
  return itemsOf(clean(value), LINE_BREAK.test(String(value)) ? LINE_BREAK : /[；;]/)
}

/** Books also count in 回 or 节, and dramas in 集. 第一回交锋 is no chapter. */
function readBookTitle(item: string): UnitTitle | undefined {
  const title = readUnitTitle(item)
  return title && title.unit !== '集' && (!title.name || title.rest !== title.name) ? title : undefined
}

function evidenceOf(item: string): AdaptationEvidenceRef {
  const title = findUnitTitle(item, '章') ?? readBookTitle(item)
  const [, numeral = '', rest] = CHAPTER_MARKS.map((mark) => mark.exec(item)).find(Boolean) ?? []
  const chapterNumber = title ? title.number : parseUnitNumberToken(numeral)
  const reason = clean(title ? title.name : rest) || clean(item)
  if (chapterNumber) return { chapterId: `chapter-${chapterNumber}`, chapterNumber, reason }
  return { chapterId: clean(item).slice(0, 40), reason }
}

export function evidence(value: unknown): AdaptationEvidenceRef[] {
  return sentences(value)
    .map(evidenceOf)
    .filter(({ chapterId, reason }) => chapterId && reason)
}

/** The references of a list, in their form. */
export function evidenceRefs(value: unknown): AdaptationEvidenceRef[] {
  return recordList(value).map(({ chapterId, chapterNumber, reason }) => {
    const number = finiteNumber(chapterNumber)
    return {
      chapterId: scalarText(chapterId),
      ...(number === undefined ? {} : { chapterNumber: number }),
      reason: scalarText(reason),
    }
  })
}

/** Those that say both where and why. */
export const completeEvidenceRefs = (value: unknown): AdaptationEvidenceRef[] =>
  evidenceRefs(value).filter(({ chapterId, reason }) => chapterId && reason)

export const distinctEvidenceRefs = (value: unknown): AdaptationEvidenceRef[] =>
  uniqueBy(completeEvidenceRefs(value), ({ chapterId, reason }) => `${chapterId}|${reason}`)
