// Reads the title of a chapter or an episode, wherever one stands: in a manuscript, an outline, an answer or a list.
import { withoutWhitespace } from './plain-text'
import { toSimplified } from './script'
import {
  formatNumberLike,
  NO_OTHER_WORD,
  UNIT_NUMBER_TOKEN_PATTERN as NUMBER,
  parseUnitNumberToken,
} from './unit-numbers'

/** Pattern source of what novels and dramas count in. */
export const UNIT_CHARACTERS = '[章节節回集话話]'

const UNIT = `(${NUMBER})\\s*${NO_OTHER_WORD}(${UNIT_CHARACTERS})`
/** 3-5章, 三至第五章, 3章-第5章 and 3、4章. */
const RANGE = `(${NUMBER})\\s*(${UNIT_CHARACTERS}?)\\s*([-–—~～至到]+|[、/+＋&和与])\\s*第?\\s*${UNIT}`
const UNIT_TITLE = new RegExp(`^\\s*(第\\s*${UNIT})([^]*)$`)
const RANGE_TITLE = new RegExp(`^\\s*(第\\s*${RANGE})([^]*)$`)
const ANY_RANGE = new RegExp(`(?:第\\s*)?${RANGE}`)
/** What stands between the number and the name. An ellipsis belongs to the name. */
export const BEFORE_NAME = /^(?:[\s：:·｜|、—–-]|[.．](?![.．]))+/

export interface UnitTitle {
  /** 0 for a prologue that is numbered so. */
  number: number
  /** Of a range such as 第3-5章, whose `number` is the first. */
  last?: number
  /** The number as it is written. */
  token: string
  unit: string
  /** 第十二章 of 第十二章：归航, as it is written. */
  label: string
  /** All that follows the label. */
  rest: string
  /** 归航. Empty where the title is no more than its number. */
  name: string
}

/**
 * 第3章—第1次见面 holds two numbers, and no range, nor are 第3、8章 all that lies between. The last of groups of ten may hold
 * one alone: 第81-81集.
 */
function readRange([token = '', unit = '', between = '', end = '', lastUnit = '']: readonly string[]) {
  const [number, last] = [token, end].map(parseUnitNumberToken)
  const isWhole = /[-–—~～至到]/.test(between) || last === (number ?? 0) + 1
  const isRange = number && last && number <= last && isWhole && (!unit || unit === lastUnit)
  return isRange ? { number, last, token, unit: lastUnit } : undefined
}

/** Nothing for a title that begins otherwise: 尾声, 归航 or 回顾第9集. */
export function readUnitTitle(title: string): UnitTitle | undefined {
  const ends = (label: string, rest: string) => ({ label, rest, name: rest.replace(BEFORE_NAME, '').trimEnd() })
  const [, range = '', ...parts] = RANGE_TITLE.exec(title) ?? []
  const read = readRange(parts)
  if (read)
    return { ...read, last: read.last > read.number ? read.last : undefined, ...ends(range, parts.at(-1) ?? '') }
  const [, label, token = '', unit = '', rest = ''] = UNIT_TITLE.exec(title) ?? []
  return label ? { number: parseUnitNumberToken(token) ?? 0, token, unit, ...ends(label, rest) } : undefined
}

/** The title with another number, written as the old one. */
export function withNumber(title: string, number: number): string {
  const { token } = readUnitTitle(title) ?? {}
  return token ? title.replace(token, formatNumberLike(number, token)) : title
}

/** Titles that differ only in script, width, case, white space or the way they are numbered have the same key. */
export function normalizeLookupKey(title: string): string {
  const text = toSimplified(withoutWhitespace(title.normalize('NFKC')).toLowerCase())
  const { number, last, token, unit, name } = readUnitTitle(text) ?? {}
  return unit ? `第${number || token}${last ? `-${last}` : ''}${unit}${name}` : text
}

/** The first, or the first of a kind, that a text names anywhere: 第二卷 潮落 第6章 铜铃 */
export function findUnitTitle(text: string, unit?: string): UnitTitle | undefined {
  for (const { index } of text.matchAll(/第/g)) {
    const read = readUnitTitle(text.slice(index))
    if (read && (!unit || read.unit === unit)) return read
  }
  return undefined
}

/** All that a text names anywhere, also as 3-5章. */
export const findUnitTitles = (text: string): UnitTitle[] =>
  [...text.matchAll(/第|(?<![第\d])\d+\s*[-–—~～至到]/g)].flatMap(
    ({ index }) => readUnitTitle(text.slice(index).replace(/^(?=\d)/, '第')) ?? [],
  )

/** The units that a text promises anywhere, as a volume's title does: 潮落（第11-20集） or 起（1-4集）. */
export function findUnitRange(text: string): { start: number; end: number } | undefined {
  const range = readRange(ANY_RANGE.exec(text)?.slice(1) ?? [])
  return range && { start: range.number, end: range.last }
}

/** With other numbers in such a range. */
export const withUnitRange = (text: string, start: number, end: number): string =>
  text.replace(ANY_RANGE, (range) => {
    const numbers = [end, start]
    return range.replace(new RegExp(NUMBER, 'g'), (token) => formatNumberLike(numbers.pop() ?? end, token))
  })

const NAMED_UNITS = new RegExp(`${ANY_RANGE.source}|第\\s*${UNIT}`, 'g')

/** The text with other numbers in all that it names: 第5集起 and 第3-5集. `titleOf` answers what the 第5集 of before is called. */
export const withNamedUnits = (text: string, titleOf: (title: string) => string): string =>
  text.replace(NAMED_UNITS, (named) =>
    named.replace(new RegExp(NUMBER, 'g'), (token) => {
      const { number } = readUnitTitle(titleOf(`第${token}${named.at(-1)}`)) ?? {}
      return number ? formatNumberLike(number, token) : token
    }),
  )
