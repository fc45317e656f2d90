import { readManuscript } from '@shared/ai/manuscript'

/** What goes into a chapter or another program: a reply without what the model says to the author, and without Markdown. */
export const textOfReply = (reply: string, own?: string): string =>
  readManuscript(reply, { own, isTalk: true }) || reply
