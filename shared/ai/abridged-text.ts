// A model that is to write a text out again may send only the part that it has changed, and the whole would be replaced.
import { sceneOpenings } from '../screenplay/script-line'
import { lettersOf, shareOfPairs } from '../text/wording'
import { isBrokenOff, isLeftOut, isOmitted } from './left-out'

const PIECE_LENGTH = 60
const STEP = 6
/** Of the pairs of characters that two pieces have, when one is the other in somewhat different words. */
const LEAST_ALIKE = 0.5
/** The same of one that is told in new words throughout. Others have a seventh in common. */
const LEAST_TOLD = 0.3
/** An author's last paragraph may go for good reasons, and so may a slow beginning. */
const GREATEST_LOSS = { end: 0.1, start: 0.25 }

/** Where the piece stands in the text, as the share of the text before it; nothing when it is new. */
function placeOf(piece: string, text: string, least = LEAST_ALIKE): { before: number; after: number } | undefined {
  let most = least
  let found: number | undefined
  const last = Math.max(0, text.length - piece.length)
  for (let start = last; start >= 0; start = start > 0 ? Math.max(0, start - STEP) : -1) {
    const alike = shareOfPairs(piece, text.slice(start, start + piece.length))
    if (alike > most) [most, found] = [alike, start]
  }
  return found === undefined ? undefined : { before: found / text.length, after: (last - found) / text.length }
}

const linesOf = (whole: string) => whole.split('\n').map((line) => ({ text: line.trim() }))

/** Whether a text says that some of it is missing, and the author did not. */
export function tellsOfGap(text: string, given: string, isPrompt = false): boolean {
  const lines = text.trim().split('\n')
  const isGap = isPrompt && lines.length > 1 ? isOmitted : isLeftOut
  const gaps = lines.filter((line, at) => isGap(line) || (at === lines.length - 1 && isBrokenOff(line)))
  return gaps.some((gap) => !linesOf(given).some((line) => line.text === gap.trim()))
}

const pieceAt = (text: string, start: number, end?: number) => lettersOf(text).slice(start, end)

/** Whether a text that was to be written out again stops in the midst of the old one. An end in new words is none. */
export function lacksEnd(text: string, given: string): boolean {
  const old = lettersOf(given)
  const end = pieceAt(text, -PIECE_LENGTH)
  if (end.length < PIECE_LENGTH || old.length < 2 * PIECE_LENGTH) return false
  // Where nothing tells the old end, it takes less to know the place at which the text stops.
  const isEndTold = shareOfPairs(old.slice(-PIECE_LENGTH), lettersOf(text)) > LEAST_TOLD
  return (placeOf(end, old, isEndTold ? LEAST_ALIKE : LEAST_TOLD)?.after ?? 0) > GREATEST_LOSS.end
}

/** The same, or whether it lacks scenes, or begins in the midst of the old one. */
export function isAbridged(text: string, given: string): boolean {
  if (sceneOpenings(linesOf(text)).length < sceneOpenings(linesOf(given)).length || lacksEnd(text, given)) return true
  const [start, old] = [pieceAt(text, 0, PIECE_LENGTH), lettersOf(given)]
  if (start.length < PIECE_LENGTH || old.length < 2 * PIECE_LENGTH) return false
  return (placeOf(start, old)?.before ?? 0) > GREATEST_LOSS.start
}
