/** Stands for the rest of a text of which a prompt shows the beginning. */
export const CUT_MARK = '…（后略）'

const ANY_CUT_MARK = /(?<!\s)\s*(?:…|\.{3})\s*[（(](?:后略|truncated)[）)]/
const ANCHOR_LENGTH = 12

export const hasCutMark = (text: string): boolean => ANY_CUT_MARK.test(text)

/**
 * A model that changes a text of which it knows the beginning gives the mark back with it. The rest of the original takes
 * its place, or it would be lost. Where that cannot be found for certain, the mark stays.
 */
export function withCutPart(text: string, original: string): string {
  const cut = ANY_CUT_MARK.exec(text)
  if (!cut || hasCutMark(original)) return text
  const { 0: mark, index } = cut
  const anchor = text.slice(Math.max(0, index - ANCHOR_LENGTH), index)
  const at = original.indexOf(anchor)
  if (anchor.length < ANCHOR_LENGTH || at < 0 || at !== original.lastIndexOf(anchor)) return text
  return text.slice(0, index) + original.slice(at + anchor.length) + text.slice(index + mark.length)
}
