// What a model has written already, word for word. No chapter of a novel comes near these lengths, nor does a day that is
// told twice.
import { lettersOf } from '../text/wording'

const LONGEST_REFRAIN = 200
const SHORTEST_ENDING = 20
const LEAST_LITERAL = 0.9

const sentencesOf = (text: string) =>
  text
    .split(/[。！？!?\n]+/)
    .map(lettersOf)
    .filter(Boolean)
const lengthOf = (parts: readonly string[]) => parts.join('').length

/** Whether a text only says again what the other says, or that share of it. */
export function isRepeated(text: string, other: string, least = LEAST_LITERAL): boolean {
  const known = new Set(sentencesOf(other))
  const sentences = sentencesOf(text)
  return lengthOf(sentences.filter((one) => known.has(one))) > least * lengthOf(sentences)
}

/** Whether a model has lost its way and writes the same sentences over and over, of which the last may be cut. */
export function goesRound(text: string): boolean {
  const isWhole = /[。！？!?…”」）)]$/.test(text.trim())
  const sentences = sentencesOf(text).slice(0, isWhole ? undefined : -1)
  const firstAt = new Map(sentences.map((sentence, at) => [sentence, at] as const).reverse())
  const lastNew = sentences.findLastIndex((sentence, at) => firstAt.get(sentence) === at)
  return lengthOf(sentences.slice(lastNew + 1)) > LONGEST_REFRAIN
}

/** The text without the last lines of what stands before it, if it begins with them. */
export function withoutRepeatedEnding(text: string, before: string): string {
  const lines = text.split('\n')
  const filled = lines.flatMap((line, at) => (line.trim() ? [{ at, letters: lettersOf(line) }] : []))
  const ending = before
    .split('\n')
    .filter((line) => line.trim())
    .map(lettersOf)
  for (let count = Math.min(filled.length - 1, ending.length); count > 0; count -= 1) {
    const last = ending.slice(-count)
    if (lengthOf(last) >= SHORTEST_ENDING && last.every((letters, at) => letters === filled[at]?.letters))
      return lines.slice(filled[count]?.at).join('\n')
  }
  return text
}
