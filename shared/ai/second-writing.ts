// A model that thinks again may write its whole text out a second time.
import { lettersOf, shareOfPairs } from '../text/wording'
import { isRepeated } from './repetition'
import { isSaid, OPENINGS } from './sayings'

const OPENING_LENGTH = 60
const END_LENGTH = 30
/** Behind the first writing may stand what the model says of the second one. */
const LONGEST_BETWEEN = 60
/** Two writings in somewhat different words. */
const LEAST_ALIKE = 0.6
/** Where the second one begins: it is hardly shorter than the first. */
const MIDDLE = { from: 0.4, to: 0.54 }

/**
 * A text that stands there twice, as it was written last. A story may repeat some of itself, but never all; and a second
 * writing that was cut, or ends otherwise, takes the place of nothing.
 */
export function lastWriting(text: string): string {
  const lines = text.split('\n')
  // What hands the second one over belongs to neither.
  const letters = lines.map((line) => (isSaid(line, OPENINGS) ? '' : lettersOf(line)))
  const all = letters.join('')
  if (all.length < 2 * OPENING_LENGTH) return text
  const opening = all.slice(0, OPENING_LENGTH)
  let before = 0
  let best = { alike: LEAST_ALIKE, at: 0, before: 0 }
  for (const [at, line] of letters.entries()) {
    if (line && before >= OPENING_LENGTH) {
      const alike = shareOfPairs(opening, all.slice(before, before + OPENING_LENGTH))
      if (alike > best.alike) best = { alike, at, before }
    }
    before += line.length
  }
  if (best.before < MIDDLE.from * all.length || best.before > MIDDLE.to * all.length) return text
  const [first, last] = [all.slice(0, best.before), all.slice(best.before)]
  const endsAlike = shareOfPairs(last.slice(-END_LENGTH), first.slice(-END_LENGTH - LONGEST_BETWEEN)) > LEAST_ALIKE
  return endsAlike && shareOfPairs(first, last) > LEAST_ALIKE ? lines.slice(best.at).join('\n') : text
}

/** Whether most of it stands there twice, word for word. A day that comes again in a story is told in other words. */
export function isWrittenTwice(text: string): boolean {
  const last = lastWriting(text)
  return last !== text && isRepeated(last, text.slice(0, text.length - last.length), 1 / 2)
}
