// A model that is to write a text out again may send only the part that it has changed, and the whole would be replaced.
import { sceneOpenings } from '../screenplay/script-line'
import { toSimplified } from '../text/script'

/** （后文保持不变） */
const LEFT_OUT =
  /^[\s（(【[…⋯.—*-]*(?:(?:以[下上]|后[文续面]|下文|前文|其[余他它]|剩余|此处|中间|本[场段]|未改动?)[^，。“”"：:]{0,12}(?:不变|同上|同原[文稿]|与原[文稿](?:一致|相同)|省略|从略|略)|(?:同上|同原文|省略|略))[\s。.…⋯）)】\]*—-]*$/

/** （余下部分保持原样），（后略）: in brackets, where no story says so. */
const LEFT_OUT_ASIDE =
  /^[\s…⋯.—*]*[（(【[]\s*(?:(?:以[下上]|余下|其余|此后|[后原]文|第[^，。]{1,4}[章场段])[^，。“”"：:他她]{0,12}(?:不变|原样|(?:保持|[接为是同与])原[文稿](?:相同|一致|第[^，。]{1,4}段)?|[未无]作?(?:修改|改动))(?:[，,][^。“”"]{0,10})?|接原文|[前中后下]略)\s*[）)】\]][\s。.…⋯*—]*$/

const PIECE_LENGTH = 60
const STEP = 6
/** Of the pairs of characters that two pieces have, when one is the other in somewhat different words. */
const LEAST_ALIKE = 0.5
/** An author's last paragraph may go for good reasons, and so may a slow beginning. */
const GREATEST_LOSS = { end: 0.1, start: 0.25 }

export const lettersOf = (text: string) => toSimplified(text).replace(/[^\p{L}\p{N}]+/gu, '')

function pairsOf(text: string): Set<string> {
  return new Set(Array.from({ length: text.length - 1 }, (_, at) => text.slice(at, at + 2)))
}

/** How much of a piece stands in another one. */
export function shareOfPairs(piece: string, other: string): number {
  const [wanted, given] = [pairsOf(piece), pairsOf(other)]
  return [...wanted].filter((pair) => given.has(pair)).length / wanted.size
}

/** Where the piece stands in the text, as the share of the text before it; nothing when it is new. */
function placeOf(piece: string, text: string): { before: number; after: number } | undefined {
  let most = LEAST_ALIKE
  let found: number | undefined
  const last = Math.max(0, text.length - piece.length)
  for (let start = last; start >= 0; start = start > 0 ? Math.max(0, start - STEP) : -1) {
    const alike = shareOfPairs(piece, text.slice(start, start + piece.length))
    if (alike > most) [most, found] = [alike, start]
  }
  return found === undefined ? undefined : { before: found / text.length, after: (last - found) / text.length }
}

const linesOf = (whole: string) => whole.split('\n').map((line) => ({ text: line.trim() }))

/** Whether a text says that some of it is to be read elsewhere. */
export function tellsOfGap(text: string, given: string): boolean {
  const gaps = linesOf(text).filter(({ text: line }) =>
    [LEFT_OUT, LEFT_OUT_ASIDE].some((form) => form.test(toSimplified(line))),
  )
  return gaps.length > 0 && !gaps.every((gap) => linesOf(given).some((line) => line.text === gap.text))
}

/**
 * Whether a text that was to be written out again lacks scenes, or begins or stops in the midst of the old one. An end in
 * new words is none that is missing.
 */
export function isAbridged(text: string, given: string): boolean {
  if (sceneOpenings(linesOf(text)).length < sceneOpenings(linesOf(given)).length) return true
  const [written, old] = [lettersOf(text), lettersOf(given)]
  if (written.length < PIECE_LENGTH || old.length < 2 * PIECE_LENGTH) return false
  const end = placeOf(written.slice(-PIECE_LENGTH), old)
  const start = placeOf(written.slice(0, PIECE_LENGTH), old)
  return (end?.after ?? 0) > GREATEST_LOSS.end || (start?.before ?? 0) > GREATEST_LOSS.start
}
