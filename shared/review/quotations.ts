// Where a quoted passage stands in an episode's plain text.
import { occurrencesOf } from '@shared/text/flexible-range'
import { createLineMarks, isOtherLine, isSameMark, type LineMarks } from './line-marks'
import type { EvidenceAnchorStatus, ShortDramaReviewFinding } from './types'

const CONTEXT_CHARACTERS = 72

export interface TextPassage {
  from: number
  to: number
}

/** What stands immediately before and after a quoted passage; either may be empty. */
export interface Surroundings {
  prefixText: string
  suffixText: string
}

export type Rewording = Surroundings & Record<'sourceText' | 'replacementText', string>

/** More than any card keeps of its surroundings. */
const COMPARED_CHARACTERS = 200

/** Lines are parted by one line break here and by two there. */
const unspaced = (text: string) => text.replace(/\s+/g, '')

function fits(before: string, after: string, { prefixText, suffixText }: Surroundings): boolean {
  const fitsBefore = !prefixText || (before !== '' && before.endsWith(prefixText.slice(-before.length)))
  const fitsAfter = !suffixText || (after !== '' && after.startsWith(suffixText.slice(0, after.length)))
  return fitsBefore && fitsAfter
}

/** Across lines. At either end of the text only what is there is compared. */
function fitsSurroundings(text: string, { from, to }: TextPassage, around: Surroundings): boolean {
  const before = unspaced(text.slice(Math.max(0, from - COMPARED_CHARACTERS), from))
  const after = unspaced(text.slice(to, to + COMPARED_CHARACTERS))
  return fits(before, after, { prefixText: unspaced(around.prefixText), suffixText: unspaced(around.suffixText) })
}

/** The lines around the passage may have been edited since. */
function fitsWithinLine(text: string, { from, to }: TextPassage, around: Surroundings): boolean {
  const before = text.slice(text.lastIndexOf('\n', from - 1) + 1, from)
  const [after = ''] = text.slice(to).split('\n', 1)
  return fits(before, after, around)
}

/** The one of several equal passages that was quoted; nothing when that cannot be told. */
export function choosePassage(text: string, passages: readonly TextPassage[], around: Surroundings) {
  if (passages.length < 2) return passages[0]
  for (const isFitting of [fitsSurroundings, fitsWithinLine]) {
    const [only, ...others] = passages.filter((passage) => isFitting(text, passage, around))
    if (only && others.length === 0) return only
  }
  return undefined
}

/** The passage that a card quotes; nothing when it is not in the text, or when the surroundings leave a choice. */
export function quotedPassage(text: string, card: Surroundings & { sourceText: string }): TextPassage | undefined {
  const { length } = card.sourceText
  const passages = occurrencesOf(text, card.sourceText).map((from) => ({ from, to: from + length }))
  return choosePassage(text, passages, card)
}

/** What an accepted card says once its text has been rewritten. Such a card is still known as one that was accepted. */
export const REWRITTEN_SINCE = '已采纳文本又被改成了其他内容'

export const wasAccepted = ({ status, staleReason }: Pick<ShortDramaReviewFinding, 'status' | 'staleReason'>) =>
  status === 'accepted' || staleReason === REWRITTEN_SINCE

/** Whether an accepted card's old words are back between the `nearest` characters. Others may have been corrected since. */
export function isSourceBack(text: string, card: Rewording, nearest = 12): boolean {
  // The editor's text has no marks of lists. Where nothing stands beside a passage, its line begins or ends.
  const lined = (part: string) => part.replace(/^- |[^\S\n]+/gm, '').replace(/\n+/g, '\n')
  const before = lined(card.prefixText).slice(-nearest) || '\n'
  const after = lined(card.suffixText).slice(0, nearest) || '\n'
  const isThere = (words: string) => lined(`\n${text}\n`).includes(lined(before + words + after))
  return isThere(card.sourceText) && !(card.replacementText && isThere(card.replacementText))
}

/** Of an episode that isn't open. A corrected file may have brought back what an accepted card had replaced. */
export const isWaiting = (text: string, card: ShortDramaReviewFinding) =>
  card.status === 'pending' || (wasAccepted(card) && isSourceBack(text, card))

/** A model quotes the same passage now with its marks, now without. */
export const withoutMarks = (quote: string) => quote.replace(/^[\s\p{P}]+|[\s\p{P}]+$/gu, '')

const CLOSING_MARKS = /[，。；：！？…!?]+$/

/** A model quotes a sentence without its last mark and sets one in the rewrite, which would then stand beside the old. */
function quotedToItsEnd(text: string, quote: string, rewrite: string): string {
  const [at, ...others] = occurrencesOf(text, quote)
  if (at === undefined || others.length > 0 || CLOSING_MARKS.test(quote) || !CLOSING_MARKS.test(rewrite)) return quote
  const [marks = ''] = /^[，。；：！？…!?]*/.exec(text.slice(at + quote.length)) ?? []
  return quote + marks
}

/** With the blank lines that a script may have there. */
const LINE_BREAK = /(\n(?:[^\S\n]*\n)*)/

/**
 * Of several quoted lines those that stay as they are only tell the place, and are answered as `before` and `after` those
 * that change. The breaks stay as the text has them.
 */
function narrowedToLine(sourceText: string, replacementText: string) {
  // Every second part is a break.
  const [source, replacement] = [sourceText.split(LINE_BREAK), replacementText.split(LINE_BREAK)]
  const spare = source.length - 1
  let head = 0
  while (head < spare && source[head] === replacement[head]) head += 2
  let tail = 0
  const room = Math.min(spare, replacement.length + 1) - head
  while (tail < room && source.at(-1 - tail) === replacement.at(-1 - tail)) tail += 2
  const changed = replacement.slice(head, Math.max(head, replacement.length - tail))
  return {
    sourceText: source.slice(head, source.length - tail).join(''),
    replacementText: changed.map((part, at) => (at % 2 ? (source[head + at] ?? part) : part)).join(''),
    before: source.slice(0, head).join(''),
    after: source.slice(source.length - tail).join(''),
  }
}

/** Before a wording that is handed over. */
const HANDED_OVER =
  /^\s*(?:(?:建议)?(?:改[为成]|修改[为成]|替换[为成])|(?:修改|改写|改)后(?:的?(?:台词|文字|写法))?|新写法|(?:方案|版本)\s*[一1])\s*[：:]\s*/
const NEXT_CHOICE = /\n\s*(?:方案|版本)\s*[二2]\s*[：:]/
const DELETED = /^\s*[（(【[]?(?:整[句行段])?(?:建议)?(?:删除|删去|删掉)(?:[本此该][句行段])?[)）】\]]?[。.]?\s*$/

const STATE_ALONE = /^\s*[（(][^（()）]*[)）]\s*(?:OS|VO)?\s*[:：]/i

function wordingOf(given: string, quote: string): string {
  if (HANDED_OVER.test(quote)) return given
  const [first = ''] = HANDED_OVER.test(given) ? given.split(NEXT_CHOICE, 1) : [given]
  return first.replace(HANDED_OVER, '')
}

/** Each line with the mark of the new wording, or else with that of the old line. */
function withOldMarks(wording: string, passage: string, { markOf, newMarkOf }: LineMarks): string {
  const old = passage.split('\n')
  const lines = wording.split('\n')
  return lines
    .map((line, at) => {
      const isCounterpart = at === 0 || lines.length === old.length
      if (!isCounterpart || !line.trim() || newMarkOf(line) || isOtherLine(line)) return line
      return markOf(old[at] ?? '') + line.trimStart()
    })
    .join('\n')
}

/**
 * The change that a suggestion makes to a script: a model quotes a line now with its △ or its speaker, now without, and
 * words it anew likewise. It begins `start` characters behind the quotation, or ahead of it.
 */
export function compileRewording(text: string, quotation: string, given: string, around: Surroundings = UNPLACED) {
  const isDeletion = DELETED.test(given) && !DELETED.test(quotation)
  const wording = isDeletion ? '' : wordingOf(given, quotation)
  const quote = quotedToItsEnd(text, quotation, wording)
  const at = quotedPassage(text, { ...around, sourceText: quote })?.from
  function told(lead: string, replacement: string) {
    const { before, after, ...change } = narrowedToLine(lead + quote, replacement)
    const prefix = around.prefixText.endsWith(lead)
      ? around.prefixText.slice(0, around.prefixText.length - lead.length)
      : ''
    const surroundings = { prefixText: prefix + before, suffixText: after + around.suffixText }
    return { ...change, ...surroundings, start: before.length - lead.length, isDeletion }
  }
  if (at === undefined) return told('', wording)

  const marks = createLineMarks(text)
  const start = text.lastIndexOf('\n', at - 1) + 1
  const ahead = text.slice(start, at)
  const old = marks.markOf(text.slice(start).split('\n', 1).join(''))
  if (!wording.trim()) {
    const isAllSaid = ahead === old && /^\s*(?:\n|$)/.test(text.slice(at + quote.length))
    // A speaker who says nothing would stay.
    return told(isAllSaid ? ahead : '', wording)
  }
  const mark = marks.newMarkOf(wording)
  if (!ahead.trim()) return told('', withOldMarks(wording, quote, marks))
  // A quotation may begin with （冷笑）：, and so may the new wording.
  const rest = STATE_ALONE.test(wording) ? '' : old.slice(ahead.length)
  if (!mark) return told('', rest + wording)
  if (ahead.length <= old.length) return told(ahead, wording)
  return told('', isSameMark(mark, old) ? wording.slice(mark.length) : `\n${wording}`)
}

/** What stands around the passage at `position`, within its own lines. */
export function anchorsFor(text: string, position: number, quote: string) {
  const linesBefore = text.slice(0, position).split('\n')
  const end = position + quote.length
  return {
    prefixText: linesBefore.at(-1)?.slice(-CONTEXT_CHARACTERS) ?? '',
    suffixText: text.slice(end, end + CONTEXT_CHARACTERS).split('\n', 1)[0] ?? '',
    locationHint: `正文第 ${linesBefore.length} 行`,
  }
}

export const UNPLACED = { prefixText: '', suffixText: '' }

export function placeQuote(text: string, quote: string): typeof UNPLACED & { anchorStatus: EvidenceAnchorStatus } {
  const [position, ...others] = occurrencesOf(text, quote)
  if (position === undefined) return { ...UNPLACED, anchorStatus: 'missing' }
  if (others.length) return { ...UNPLACED, anchorStatus: 'ambiguous' }
  const { prefixText, suffixText } = anchorsFor(text, position, quote)
  return { prefixText, suffixText, anchorStatus: 'resolved' }
}

export function reviewCardExcerpt(text: string, sourceText: string, radius = 500): string {
  const at = text.indexOf(sourceText)
  return at < 0 ? sourceText : text.slice(Math.max(0, at - radius), at + sourceText.length + radius)
}
