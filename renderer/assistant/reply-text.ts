import { readManuscript } from '@shared/ai/manuscript'
import { withoutTextMarks } from '@shared/ai/text-marks'

/** What goes into a chapter: a reply without what the model says to the author, and without Markdown. */
export const textOfReply = (reply: string, own?: string): string =>
  readManuscript(reply, { own, isTalk: true }) || withoutTextMarks(reply)

const HAS_LIST = /^\s*(?:[-*+•|#]|\d+[.、)）])/m

/**
 * The same for the clipboard. Of advice, 修改说明 and what stands below it are the answer itself: a reply of which little
 * would be left, or which lists things, is no manuscript.
 */
export function copyOfReply(reply: string): string {
  const text = textOfReply(reply)
  const isManuscript = text.length > reply.length / 2 && !HAS_LIST.test(text)
  return isManuscript ? text : readManuscript(reply, { isTalk: true, isAdvice: true }) || withoutTextMarks(reply)
}
