import type { Confirm, Question } from '@renderer/design/confirm'

/** Nobody expects more of one click. */
const MOST_UNASKED_CALLS = 20

/** Asks before a click that pays for so many requests. The question names their number. */
export const mayOrder = async (confirm: Confirm, calls: number, question: Question) =>
  calls <= MOST_UNASKED_CALLS || confirm(question)
