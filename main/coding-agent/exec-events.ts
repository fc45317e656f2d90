import type { AiRunUsage } from '@shared/knowledge/types'
import { asRecord, asText, dropUndefined, finiteNumber, type UnknownRecord } from '@shared/values'

interface CodexEventView {
  type: string
  itemType: string
  text: string
  error: string
  usage?: AiRunUsage
}

const firstText = (...values: unknown[]) => values.map((value) => asText(value)).find(Boolean) ?? ''

function readUsage(event: UnknownRecord): AiRunUsage | undefined {
  const usage = asRecord(event.usage ?? asRecord(event.response).usage)
  const input = finiteNumber(usage.input_tokens)
  const output = finiteNumber(usage.output_tokens)
  const view = dropUndefined<AiRunUsage>({
    promptTokens: input,
    cachedInputTokens: finiteNumber(usage.cached_input_tokens ?? asRecord(usage.input_tokens_details).cached_tokens),
    completionTokens: output,
    reasoningTokens: finiteNumber(
      usage.reasoning_output_tokens ?? asRecord(usage.output_tokens_details).reasoning_tokens,
    ),
    totalTokens: input === undefined && output === undefined ? undefined : (input ?? 0) + (output ?? 0),
  })
  return Object.keys(view).length > 0 ? view : undefined
}

/** What the runner reads from one line of the agent's output. */
export function viewCodexExecEvent(event: UnknownRecord): CodexEventView {
  const item = asRecord(event.item)
  const error = asRecord(event.error)
  return {
    type: asText(event.type) || 'unknown',
    itemType: asText(item.type),
    text: firstText(item.text, item.content, event.text, event.message),
    error: firstText(error.message, error.code, event.message),
    usage: readUsage(event),
  }
}
