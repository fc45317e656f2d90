// An answer that was cut at the output limit is asked for to its end.
import type { AiGenerationResult } from '@shared/ai/generation'
import { goesRound } from '@shared/ai/repetition'
import { withoutRepeatedMark } from '@shared/ai/text-marks'
import { tellsOfBalance } from '@shared/cloud/balance'
import { asRecord } from '@shared/values'

export const MAX_CONTINUATIONS = 3
export const CONTINUE_REQUEST =
  '上一条回答在输出上限处被截断了。请严格从截断处接着写：不要重复已有内容，不要解释，不要从头再来，一直写到自然结束。'

/** A model that writes the same sentences over and over would go on with them. */
export const mayGoOn = ({ finishReason, text }: Pick<AiGenerationResult, 'finishReason' | 'text'>): boolean =>
  finishReason === 'length' && !goesRound(text)

const REFUSAL_STATUSES = new Set<unknown>([400, 402, 413, 422])
/** What is shorter may be the story's own: 走，走。 */
const SHORTEST_REPETITION = 4
const ANNOUNCEMENT =
  /^\s*(?:[（(]?接上文[：:）)]?|(?:好的|当然|以下)[^“”\n]{0,16}(?:续写|接着|继续|上文|后续|剩余)[^“”\n]{0,16}[：:。！!])[ \t]*\n+/

/**
 * What a continuation adds to an answer that was cut. Small models announce that they go on, and begin with the words that
 * stand there already, or with all of them.
 */
export function continuedText(before: string, continuation: string): string {
  const text = withoutRepeatedMark(before, continuation.replace(ANNOUNCEMENT, ''))
  const start = text.trimStart()
  for (let length = Math.min(before.length, start.length); length >= SHORTEST_REPETITION; length -= 1) {
    if (before.endsWith(start.slice(0, length))) return start.slice(length)
  }
  return text
}

/**
 * An answer that has filled the model's window, or used up the balance, cannot be continued, and a retry would end the
 * same way. It is paid for, and stands as far as it got, marked as cut at the limit.
 */
export function unlessRefused(error: unknown): undefined {
  if (!REFUSAL_STATUSES.has(asRecord(error).status) && !tellsOfBalance(error)) throw error
}
