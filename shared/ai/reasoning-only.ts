import type { AiRunUsage } from '@shared/knowledge/types'

function describe({ completionTokens, reasoningTokens }: AiRunUsage = {}): string {
  const counts = ['output_text=0']
  if (completionTokens !== undefined) counts.push(`output_tokens=${completionTokens}`)
  if (reasoningTokens !== undefined) counts.push(`reasoning_tokens=${reasoningTokens}`)
  return `AI 上游本次只返回了思考过程，没有返回最终正文（${counts.join(', ')}）。`
}

/** The model spent its tokens and gave no final text. Pages recognise this by the message. */
export class ReasoningOnlyOutputError extends Error {
  override name = 'ReasoningOnlyOutputError'
  readonly usage?: AiRunUsage

  constructor(usage?: AiRunUsage) {
    super(describe(usage))
    this.usage = usage
  }
}

export function isReasoningOnlyOutputError(error: unknown): error is ReasoningOnlyOutputError {
  return error instanceof ReasoningOnlyOutputError
}
