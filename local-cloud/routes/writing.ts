import { asText, errorMessage, finiteNumber, isRecord } from '@shared/values'
import { Refusal } from '../http'
import type { Route } from '../route'
import { chatCompletion, chatEvents } from '../writing/chat-form'
import { collect, type Pieces } from '../writing/completion'
import { type ReplyQueue, replyPieces } from '../writing/replies'
import { isResponsesForm } from '../writing/request'
import { responsesEvents, wholeResponse } from '../writing/responses-form'
import type { Upstream } from '../writing/upstream'

/** Once a stream has begun, its status cannot tell why it broke. Both forms read this event. */
async function* withFailureEvent(events: AsyncIterable<string>): AsyncGenerator<string> {
  try {
    yield* events
  } catch (cause) {
    const error = { type: 'server_error', code: 'upstream_error', message: errorMessage(cause) }
    yield `data: ${JSON.stringify({ type: 'error', sequence_number: 0, error })}\n\n`
    throw cause
  }
}

/** Who answers: a queued reply, else the connected model, else the cloud itself with sample text. */
export function writingRoutes(replies: ReplyQueue, upstream?: Upstream): Route[] {
  return [
    {
      method: 'POST',
      path: '/api/desktop/writing/llm',
      async handle({ request, answer }) {
        const { action, requestKind, requestBody, timeoutMs, deadlineMode } = request.body
        if (action !== 'writing_generate' || !isRecord(requestBody)) throw new Refusal(400, '写作请求格式无效')
        const reply = replies.take(request)
        if (reply && (await answer.disturb(reply))) return

        const limitMs = deadlineMode === 'client-controlled' ? undefined : finiteNumber(timeoutMs)
        const pieces: Pieces =
          upstream && !reply
            ? await upstream.complete(requestBody, answer.signal, limitMs)
            : replyPieces(reply ?? {}, request)

        const model = asText(requestBody.model)
        const [events, whole] = isResponsesForm(requestBody)
          ? [responsesEvents, wholeResponse]
          : [chatEvents, chatCompletion]
        if (requestKind === 'stream') await answer.events(withFailureEvent(events(pieces, model)))
        else await answer.json(whole(await collect(pieces), model))
      },
    },
  ]
}
