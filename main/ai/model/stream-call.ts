import type { AiGenerationResult, StreamHandlers } from '@shared/ai/generation'
import { FilteredReplyError, UnusableReplyError } from '@shared/ai/reasoning-only'
import type { AgentRunParams } from '@shared/ai/tools'
import { withTimeLimit } from '@shared/async/waits'
import { type ModelMessage, streamText, type TextStreamPart, type ToolSet } from 'ai'
import { fromKitError } from './kit-errors'
import { toAiRunUsage } from './kit-usage'
import { withoutUnopenedThoughts } from './reasoning-recovery'

const STREAM_FINALIZATION_TIMEOUT_MS = 15_000

export class StreamFinalizationTimeoutError extends Error {
  override name = 'StreamFinalizationTimeoutError'
  readonly label: string

  constructor(label: string) {
    super(`模型的回答已经结束，但迟迟没有收到收尾信息（${label}）。`)
    this.label = label
  }
}

export function withFinalizationTimeout<T>(value: PromiseLike<T>, label: string): Promise<T> {
  return withTimeLimit(
    Promise.resolve(value),
    STREAM_FINALIZATION_TIMEOUT_MS,
    () => new StreamFinalizationTimeoutError(label),
  )
}

export type StreamPart = TextStreamPart<ToolSet>
export type StreamRequest = Parameters<typeof streamText<ToolSet>>[0]

interface StreamListeners extends Partial<StreamHandlers>, Pick<AgentRunParams, 'onUsage'> {
  onPart?(part: StreamPart): void
}

export interface StreamedReply extends AiGenerationResult {
  /** The line itself said that the answer is over, rather than just falling silent. */
  streamCompleted: boolean
  /** What the model said and what its tools answered, for a call that carries the conversation on. */
  readMessages(): Promise<ModelMessage[]>
}

/** Makes one streamed call and reads it to its end. Usage and finish reason come with the stream's last part. */
export async function streamCall(request: StreamRequest, handlers: StreamListeners): Promise<StreamedReply> {
  const { abortSignal } = request
  abortSignal?.throwIfAborted()
  const failure = new AbortController()
  const stream = streamText({
    ...request,
    abortSignal: abortSignal ? AbortSignal.any([abortSignal, failure.signal]) : failure.signal,
    // Errors also arrive as parts. The kit's own report would print the whole request, prompts included.
    onError: () => {},
  })

  let text = ''
  let stepText = ''
  let finish: Extract<StreamPart, { type: 'finish' }> | undefined
  try {
    for await (const part of stream.fullStream) {
      if (part.type === 'finish-step') handlers.onUsage?.(toAiRunUsage(part.usage))
      abortSignal?.throwIfAborted()
      if (part.type === 'error') throw part.error
      if (part.type === 'finish') finish = part
      if (part.type === 'start-step') stepText = ''
      if (part.type === 'reasoning-delta' && part.text) handlers.onReasoningDelta?.(part.text)
      if (part.type === 'text-delta' && part.text) {
        text += part.text
        stepText += part.text
        handlers.onTextDelta?.(part.text)
      }
      handlers.onPart?.(part)
    }
    abortSignal?.throwIfAborted()
  } catch (error) {
    // Leaving the loop does not close the request; the line would go on writing, and billing.
    failure.abort()
    throw abortSignal?.aborted ? abortSignal.reason : fromKitError(error)
  }

  const usage = toAiRunUsage(finish?.totalUsage)
  if (finish?.finishReason === 'error')
    throw new UnusableReplyError('模型线路在生成途中报告失败，回答不完整，请重试。', usage)
  if (finish?.finishReason === 'content-filter' && !stepText.trim()) throw new FilteredReplyError(usage)
  return {
    text: withoutUnopenedThoughts(text),
    usage,
    finishReason: finish?.finishReason,
    rawFinishReason: finish?.rawFinishReason,
    streamCompleted: finish !== undefined && (finish.finishReason !== 'other' || finish.rawFinishReason !== undefined),
    readMessages: async () => (await withFinalizationTimeout(stream.response, 'streamText.response')).messages,
  }
}
