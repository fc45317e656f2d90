// Finds a passage as a model quotes it, whatever script, quotation marks, widths and line breaks it used.
import { isRecord } from '@shared/values'
import { withoutWhitespace } from './plain-text'
import { toSimplified } from './script'
import { toAsciiDigits } from './unit-numbers'

export interface TextRange {
  start: number
  end: number
}

/** The first character of each group stands for all of it. */
const LOOK_ALIKES = [
  '"“”„‟＂「」『』〝〞〟﹁﹂﹃﹄｢｣',
  "'‘’‚‛＇",
  ':：﹕︰',
  '(（〔【',
  ')）〕】',
  '.。．',
  ',，',
  ';；',
  '!！',
  '?？',
  '-－—–─―',
  '…⋯',
  '|｜',
]
const MATCH_FORMS = new Map(LOOK_ALIKES.flatMap((group) => [...group].map((one) => [one, group.charAt(0)] as const)))

/** One pause, whether with one mark, with two or in dots. Two that meet are two, as they may end and begin a line. */
const PAUSE = /[…⋯]{1,2}|[-－—–─―]{1,2}|[.。]{3,6}/y
const PAUSE_FORMS = new Set(['…', '-', '.'])

/** White space is left out. `starts` and `ends` lead from each place in `text` back to the source. */
function buildFlexibleSearchIndex(written: string) {
  const source = toAsciiDigits(toSimplified(written))
  let text = ''
  const starts: number[] = []
  const ends: number[] = []
  for (let offset = 0, end = 1; offset < source.length; offset = end, end++) {
    const character = source.charAt(offset)
    const form = MATCH_FORMS.get(character) ?? character.toLowerCase().trim()
    PAUSE.lastIndex = offset
    const pause = PAUSE_FORMS.has(form) && PAUSE.exec(source)?.[0]
    if (pause) end = offset + pause.length
    text += pause && form === '.' ? '…' : form
    while (starts.length < text.length) {
      starts.push(offset)
      ends.push(end)
    }
  }
  return { text, starts, ends }
}

/** For many quotations from one text: its index is built once. */
function createRangeFinder(source: string): (target: string) => TextRange | undefined {
  let index: ReturnType<typeof buildFlexibleSearchIndex> | undefined
  return (target) => {
    const exact = source.indexOf(target)
    if (exact >= 0) return { start: exact, end: exact + target.length }
    index ??= buildFlexibleSearchIndex(source)
    const { text, starts, ends } = index
    const wanted = buildFlexibleSearchIndex(target).text
    const at = text.indexOf(wanted)
    const [start, end] = [starts[at], ends[at + wanted.length - 1]]
    return start === undefined || end === undefined ? undefined : { start, end }
  }
}

export function findFlexibleTextRange(source: string, target: string): TextRange | undefined {
  return createRangeFinder(source)(target)
}

/** Overlapping ones count, since each is a place that somebody could mean. */
export function occurrencesOf(text: string, wanted: string): number[] {
  const places: number[] = []
  for (let at = wanted ? text.indexOf(wanted) : -1; at >= 0; at = text.indexOf(wanted, at + 1)) places.push(at)
  return places
}

/** All places that a quotation may mean: first those that have it letter for letter. */
export function findFlexibleTextRanges(source: string, target: string): TextRange[] {
  const exact = occurrencesOf(source, target).map((start) => ({ start, end: start + target.length }))
  const { text, starts, ends } = buildFlexibleSearchIndex(source)
  const wanted = buildFlexibleSearchIndex(target).text
  const alike = occurrencesOf(text, wanted).map((at) => ({
    start: starts[at] ?? 0,
    end: ends[at + wanted.length - 1] ?? 0,
  }))
  return [...exact, ...alike]
}

/** Gives a quotation as it stands in the text, also over several lines. One that is not there stays as it was given. */
export function createQuotationReader(text: string): (quotation: string) => string {
  const find = createRangeFinder(text)
  return (quotation) => {
    const range = find(quotation)
    return range ? text.slice(range.start, range.end) : quotation
  }
}

export const quotedAsWritten = (text: string, quotation: string): string => createQuotationReader(text)(quotation)

/** Gives a name or a quotation as the source writes it, if it stands there in another form. */
export function spellingOf(source: string): (text: string) => string {
  const find = createRangeFinder(source)
  return (text) => {
    // One character alone may stand for several, as 后 for 後, and what holds no Chinese may be an id.
    const range = text.length > 1 && /\p{Script=Han}/u.test(text) ? find(text) : undefined
    if (!range) return text
    const written = source.slice(range.start, range.end)
    return /\s/.test(text) ? written : withoutWhitespace(written)
  }
}

/** The same for all texts of a model's answer: its names, titles and quotations. */
export function inSpellingOf(source: string, answer: unknown): unknown {
  const spell = spellingOf(source)
  function respelled(value: unknown): unknown {
    if (typeof value === 'string') return spell(value)
    if (Array.isArray(value)) return value.map(respelled)
    if (!isRecord(value)) return value
    return Object.fromEntries(Object.entries(value).map(([key, member]) => [key, respelled(member)]))
  }
  return respelled(answer)
}
