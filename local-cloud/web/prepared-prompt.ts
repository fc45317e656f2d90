import type { ReasoningEffort } from '@shared/ai/generation'
import type { AiTaskKind } from '@shared/ai/task-kinds'
import { asText, finiteNumber } from '@shared/values'
import { Refusal } from '../http'
import { whileAwaited } from './awaited-task'
import type { WebHandler, WebRequest } from './backend'

const BAD_GATEWAY = 502

/** One call of the model, for a page that has built the prompt. */
export async function askPrepared(request: WebRequest) {
  const { fields, call } = request
  const user = asText(fields.prompt)
  if (!user) throw new Refusal(400, '网页版没有这个操作')
  const timeoutMs = finiteNumber(fields.timeoutMs)
  const model = asText(fields.model)
  const { answer: reply } = await whileAwaited(request, (clientTaskId) =>
    call('askWritingModel', {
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
    }),
  )
  if (reply.success) return reply
  const { error = '', status = BAD_GATEWAY, retryAfterMs } = reply
  const headers = retryAfterMs === undefined ? undefined : { 'retry-after': String(Math.ceil(retryAfterMs / 1000)) }
  throw new Refusal(status >= 400 ? status : BAD_GATEWAY, error, undefined, headers)
}

export const askModel: WebHandler = async (request) => request.answer.json(await askPrepared(request))
