// What the three kinds of document that are written in batches have in common. A batch ends with a marker:
//   <!-- VQ_SHOTLIST status=continue next=SL05 total=12 -->
import { collapseEmptyLines } from './split-notices'

interface BatchMarkerReading {
  /** The text without its markers. */
  content: string
  controlStatus?: 'continue' | 'complete'
  next?: number
  total?: number
}

export interface CompleteDocumentInspection {
  valid: boolean
  errors: string[]
}

/** Pattern source; its group is a positive number of at most four digits, without leading zeros. */
export const UNIT_NUMBER = String.raw`0*([1-9]\d{0,3})(?!\d)`
/** Pattern source: white space inside a line. */
const BLANKS = String.raw`[^\S\r\n]*`

const ANY_HEADING = new RegExp(String.raw`^${BLANKS}#{1,6}[^\S\r\n]+\S`, 'm')

/** A pattern for the start of every line, in any letter case. A blank in `source` stands for any number of them. */
export function linePattern(source: string): RegExp {
  return new RegExp(`^ ${source}`.replaceAll(' ', BLANKS), 'gim')
}

/** Pattern source: around a heading, a label or its number, as many models write it. For `linePattern`. */
export const BOLD = String.raw`(?:\*\* )?`

/** Pattern source: what no word of a machine touches. In "3号码头" the number is one of the story. */
export const WORD_CHARACTER = String.raw`[a-z\d\u4e00-\u9fff]`

const LAST_BATCH = new RegExp(
  `^(?:[^：:\n]{0,12}(?:批|状态|声明|检|结)[^：:\n]{0,4}[：:])?[^：:“”「」\n]*(?:终检完成|以上[为是]?全部(?:分镜|片段|镜头|单元|B段)|最后一批(?:片段|已|交付|(?!${WORD_CHARACTER})))`,
  'im',
)

/** Whether a line says so. In 老周：这是最后一批货 the same words are story. */
export const declaresLastBatch = (text: string) => LAST_BATCH.test(text)

export function numbersOf(text: string, pattern: RegExp): number[] {
  return [...text.matchAll(pattern)].map((match) => Number(match[1]))
}

/** The last marker decides. */
export function readBatchMarkers(text: string, name: string): BatchMarkerReading {
  const markers = new RegExp(String.raw`<!--\s*${name}\b([^<>]*?)-->`, 'gi')
  const attributes = [...text.matchAll(markers)].at(-1)?.[1] ?? ''
  const status = /\bstatus\s*=\s*["']?([^\s"',;]+)/i.exec(attributes)?.[1]?.toLowerCase()
  const numberOf = (key: string) =>
    Number(
      new RegExp(String.raw`\b${key}\s*=\s*["']?(?:B|SL|P|片段)?\s*${UNIT_NUMBER}(?!\.)`, 'i').exec(attributes)?.[1],
    ) || undefined
  return {
    content: collapseEmptyLines(text.replace(markers, '')),
    controlStatus: status === undefined || status === 'continue' ? status : 'complete',
    next: numberOf('next'),
    total: numberOf('total'),
  }
}

/** ## 完整 B 段索引（共12段）, ## 二、全局索引 and **索引** alone in its line. */
export const indexHeading = (names: string) =>
  linePattern(
    String.raw`(?:#{1,6} ${BOLD}|\*\* )(?:[\d一二三四五六七八九十]{1,3}[.、] )?(?:完整|全局)? (?:${names})? 总?索引表? (?:[（(][^（()）\n]*[）)] )?[：:]? (?:\*\* )?[：:]? $`,
  )

/** Where the unit at that place begins: with the heading that its number field may stand below. */
function unitStart(text: string, units: readonly RegExpExecArray[], at: number): number {
  const [before, unit] = [units[at - 1], units[at]]
  if (!unit) return text.length
  const start = before ? before.index + before[0].length : 0
  const heading = text.slice(start, unit.index).search(/^[^\S\n]*#{1,6}[^\S\n]+\S.*\s*$(?![\s\S])/m)
  return heading < 0 ? unit.index : start + heading
}

export function textFromUnit(text: string, pattern: RegExp, number: number): string {
  const units = [...text.matchAll(pattern)]
  const at = units.findIndex((unit) => Number(unit[1]) === number)
  return at < 0 ? text : text.slice(unitStart(text, units, at)).trim()
}

/** What stands before the unit at that place, counted from 0. */
export function textBeforeUnit(text: string, pattern: RegExp, at: number): string {
  return text.slice(0, unitStart(text, [...text.matchAll(pattern)], at)).trim()
}

/** The numbers that the section under the first `heading` lists, each once. */
export function readIndexNumbers(text: string, heading: RegExp, entry: RegExp): number[] {
  const [found] = text.matchAll(heading)
  if (!found) return []
  const rest = text.slice(found.index + found[0].length)
  return [...new Set(numbersOf(rest.slice(0, ANY_HEADING.exec(rest)?.index), entry))]
}

export const coversAll = (expected: readonly number[], actual: readonly number[]) =>
  expected.length > 0 && expected.every((number) => actual.includes(number))

const countsFromOne = (numbers: readonly number[]) => numbers.every((number, index) => number === index + 1)

interface NumberingMessages {
  none: string
  repeated: string
  outOfOrder: string
  notAsIndexed: string
}

export function numberingErrors(actual: number[], expected: number[], messages: NumberingMessages): string[] {
  const errors: string[] = []
  if (!actual.length) errors.push(messages.none)
  if (new Set(actual).size < actual.length) errors.push(messages.repeated)
  if (!countsFromOne(actual)) errors.push(messages.outOfOrder)
  if (expected.some((number) => !actual.includes(number))) errors.push(messages.notAsIndexed)
  return errors
}
