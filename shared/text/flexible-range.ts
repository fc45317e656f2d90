// Finds a passage as a model quotes it, whatever quotation marks, widths and line breaks it used.
import { toAsciiDigits } from './unit-numbers'

interface TextRange {
  start: number
  end: number
}

/** The first character of each group stands for all of it. */
const LOOK_ALIKES = [
  '"“”„‟＂「」『』',
  "'‘’‚‛＇",
  ':：﹕︰',
  '(（〔【',
  ')）〕】',
  '.。．',
  ',，',
  ';；',
  '!！',
  '?？',
  '-－—–',
]
const MATCH_FORMS = new Map(LOOK_ALIKES.flatMap((group) => [...group].map((one) => [one, group.charAt(0)] as const)))

/** White space is left out. `offsets` leads from each place in `text` back to the source. */
function buildFlexibleSearchIndex(source: string) {
  let text = ''
  const offsets: number[] = []
  for (let offset = 0; offset < source.length; offset++) {
    const character = source.charAt(offset)
    text += MATCH_FORMS.get(character) ?? toAsciiDigits(character).toLowerCase().trim()
    while (offsets.length < text.length) offsets.push(offset)
  }
  return { text, offsets }
}

export function findFlexibleTextRange(source: string, target: string): TextRange | undefined {
  const exact = source.indexOf(target)
  if (exact >= 0) return { start: exact, end: exact + target.length }
  const { text, offsets } = buildFlexibleSearchIndex(source)
  const wanted = buildFlexibleSearchIndex(target).text
  const at = text.indexOf(wanted)
  const [start, last] = [offsets[at], offsets[at + wanted.length - 1]]
  return start === undefined || last === undefined ? undefined : { start, end: last + 1 }
}

/** A quotation as it stands in the text, when it is there on one line; else as it was given. */
export function quotedAsWritten(text: string, quotation: string): string {
  const range = findFlexibleTextRange(text, quotation)
  const written = range ? text.slice(range.start, range.end) : ''
  return written && !written.includes('\n') ? written : quotation
}
