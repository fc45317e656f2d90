const SHORTEST_REPETITION = 12
const ANNOUNCEMENT =
  /^\s*(?:[（(]?接上文[：:）)]?|(?:好的|当然|以下)[^“”\n]{0,16}(?:续写|接着|继续|上文|后续|剩余)[^“”\n]{0,16}[：:。！!])[ \t]*\n+/

/**
 * What a continuation adds to an answer that was cut. Small models announce that they go on, and begin with the words that
 * stand there already, or with all of them.
 */
export function continuedText(before: string, continuation: string): string {
  const text = continuation.replace(ANNOUNCEMENT, '')
  const start = text.trimStart()
  for (let length = Math.min(before.length, start.length); length >= SHORTEST_REPETITION; length -= 1) {
    if (before.endsWith(start.slice(0, length))) return start.slice(length)
  }
  return text
}
