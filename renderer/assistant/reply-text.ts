import { readManuscript } from '@shared/ai/manuscript'
import { findMarkedText, withoutTextMarks } from '@shared/ai/text-marks'

/** What goes into a chapter: a reply without what the model says to the author, and without Markdown. */
export const textOfReply = (reply: string, own?: string): string =>
  readManuscript(reply, { own, isTalk: true }) || withoutTextMarks(reply)

const LEAST_SHARE = 0.25

/** Whether the reply is there for a text that it marks, and not for its advice. */
export function handsOverText(reply: string): boolean {
  const marked = findMarkedText(reply)
  return !!marked?.isWhole && marked.texts.join('').length > reply.length * LEAST_SHARE
}

const HAS_LIST = /^\s*(?:[-*+•|#]|\d+[.、)）])/m

/**
 * The same for the clipboard. Of advice, 修改说明 and what stands below it are the answer itself: a reply of which little
 * would be left, or which lists things, is no manuscript.
 */
export function copyOfReply(reply: string): string {
  const text = textOfReply(reply)
  const isManuscript = handsOverText(reply) || (text.length > reply.length / 2 && !HAS_LIST.test(text))
  return isManuscript ? text : readManuscript(reply, { isTalk: true, isAdvice: true }) || withoutTextMarks(reply)
}
