/*
 * Answers writing requests in the shape of a language model, streamed or whole. The route checks
 * the request and works out the time limit, then hands it to the responder. That one picks the
 * source of the text pieces, and the form of the request decides how they are wrapped.
 */
import { asText, errorMessage, finiteNumber, isOneOf, isRecord, type UnknownRecord } from '@shared/values'
import { type Answer, Refusal } from '../http'
import type { RecordedRequest } from '../recorder'
import { type Route, route } from '../route'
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
    // Thrown again after the event, so whoever consumes the stream still learns that it broke.
    throw cause
  }
}

const ACTIONS = ['writing_generate', 'writing_agent']

/**
 * Without `limitMs` no time limit is passed to the connected model.
 */
interface Delivery {
  isStreamed: boolean
  limitMs?: number
}

export type WritingResponder = ReturnType<typeof createWritingResponder>

/** Who answers: a queued reply, else the connected model, else the cloud itself with sample text. */
export function createWritingResponder(replies: ReplyQueue, upstream?: Upstream) {
  return async (
    request: RecordedRequest,
    answer: Answer,
    modelRequest: UnknownRecord,
    { isStreamed, limitMs }: Delivery,
  ): Promise<void> => {
    const reply = replies.take(request)
    // A true result means the disturbance has already dealt with the answer, so writing more to it
    // would be wrong.
    if (reply && (await answer.disturb(reply))) return

    // A queued reply wins over a connected model, which is then not called at all. With neither,
    // an empty reply yields the sample text.
    const pieces: Pieces =
      upstream && !reply
        ? await upstream.complete(modelRequest, answer.signal, limitMs)
        : replyPieces(reply ?? {}, request)

    const model = asText(modelRequest.model)
    // The two functions belong together: both must speak the form the client used.
    const [events, whole] = isResponsesForm(modelRequest)
      ? [responsesEvents, wholeResponse]
      : [chatEvents, chatCompletion]
    // A stream passes pieces on as they come. A whole answer collects them first, so a failure
    // surfaces before anything is sent and can still set the status.
    if (isStreamed) await answer.events(withFailureEvent(events(pieces, model)))
    else await answer.json(whole(await collect(pieces), model))
  }
}

export function writingRoutes(respond: WritingResponder): Route[] {
  return [
    route('POST', '/api/desktop/writing/llm', async ({ request, answer }) => {
      const { action, requestKind, requestBody, timeoutMs, deadlineMode } = request.body
      if (!isOneOf(action, ACTIONS) || !isRecord(requestBody)) throw new Refusal(400, '写作请求格式无效')
      // A client that controls its own deadline gets no limit here, even if it also sends a
      // timeout.
      const limitMs = deadlineMode === 'client-controlled' ? undefined : finiteNumber(timeoutMs)
      await respond(request, answer, requestBody, { isStreamed: requestKind === 'stream', limitMs })
    }),
  ]
}
