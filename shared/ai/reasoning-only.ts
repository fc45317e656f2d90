import type { AiRunUsage } from '@shared/knowledge/types'
import { filterRefusal } from './refusal'

function describe({ completionTokens, reasoningTokens }: AiRunUsage = {}): string {
  const counts = ['output_text=0']
  if (completionTokens !== undefined) counts.push(`output_tokens=${completionTokens}`)
  if (reasoningTokens !== undefined) counts.push(`reasoning_tokens=${reasoningTokens}`)
  return `AI 上游本次只返回了思考过程，没有返回最终正文（${counts.join(', ')}）。`
}

/** A reply that is of no use, and has been paid for all the same. */
export class UnusableReplyError extends Error {
  override name = 'UnusableReplyError'
  readonly usage?: AiRunUsage

  constructor(message: string, usage?: AiRunUsage) {
    super(message)
    this.usage = usage
  }
}

/** The provider's filter has left nothing of the reply. */
export class FilteredReplyError extends UnusableReplyError {
  override name = 'FilteredReplyError'
  /** As where the filter refuses the request itself. */
  readonly status = 400

  constructor(usage?: AiRunUsage) {
    super(filterRefusal(), usage)
  }
}

/** The model spent its tokens and gave no final text. Pages recognise this by the message. */
export class ReasoningOnlyOutputError extends UnusableReplyError {
  override name = 'ReasoningOnlyOutputError'

  constructor(usage?: AiRunUsage) {
    super(describe(usage), usage)
  }
}

export function isReasoningOnlyOutputError(error: unknown): error is ReasoningOnlyOutputError {
  return error instanceof ReasoningOnlyOutputError
}
