import { randomUUID } from 'node:crypto'
import type { ReasoningEffort } from '@shared/ai/generation'
import type { AiTaskKind } from '@shared/ai/task-kinds'
import { asText, finiteNumber } from '@shared/values'
import { Refusal } from '../http'
import type { WebHandler } from './backend'

const BAD_GATEWAY = 502

/** One call of the model, for a page that has built the prompt. It ends when the page no longer waits for it. */
export const askModel: WebHandler = async ({ fields, call, answer }) => {
  const user = asText(fields.prompt)
  if (!user) throw new Refusal(400, '网页版没有这个操作')
  const clientTaskId = randomUUID()
  const timeoutMs = finiteNumber(fields.timeoutMs)
  const model = asText(fields.model)
  const cancel = () => void call('cancelAiTask', clientTaskId).catch(() => {})
  answer.signal.addEventListener('abort', cancel)
  const { answer: reply } = await call('askWritingModel', {
    clientTaskId,
    // The host takes any text for the name of a task.
    task: asText(fields.action).replace(/^writing_/, '') as AiTaskKind,
    projectId: asText(fields.projectId),
    prompt: { system: asText(fields.systemPrompt), user },
    maxTokens: finiteNumber(fields.max_tokens),
    effort: asText(fields.reasoning_effort) as ReasoningEffort,
    settings: {
      ...(model && { model, modelSelectionMode: 'manual' }),
      temperature: finiteNumber(fields.temperature),
      topP: finiteNumber(fields.top_p),
      aiTimeoutSeconds: timeoutMs && timeoutMs / 1000,
    },
  }).finally(() => answer.signal.removeEventListener('abort', cancel))
  if (reply.success) return answer.json(reply)
  const { error, status = BAD_GATEWAY, retryAfterMs } = reply
  const headers = retryAfterMs === undefined ? {} : { 'retry-after': String(Math.ceil(retryAfterMs / 1000)) }
  await answer.json({ success: false, error }, status >= 400 ? status : BAD_GATEWAY, headers)
}
