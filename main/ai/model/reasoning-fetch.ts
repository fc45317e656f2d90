import { asList, asRecord, asText, parseJson } from '@shared/values'
import type { Fetch } from './request-rewrite'

type OnReasoning = (delta: string) => void

const EVENT_END = /\r?\n\r?\n/

/** The field in which a chat message or delta holds reasoning. The model kit knows neither. */
export function findReasoningField(message: Record<string, unknown>): string | undefined {
  return ['reasoning_content', 'reasoning'].find((name) => asText(message[name]))
}

/** Takes the reasoning out of a streamed chat reply and hands it to the callback, event by event. */
export function createReasoningInterceptedFetch(onReasoning: OnReasoning | undefined, inner: Fetch): Fetch {
  if (!onReasoning) return inner
  return async (target, init) => {
    const response = await inner(target, init)
    const { ok, body, status, statusText, headers } = response
    if (!ok || !body || !headers.get('content-type')?.includes('text/event-stream')) return response
    return new Response(body.pipeThrough(liftReasoning(onReasoning)), { status, statusText, headers })
  }
}

function liftReasoning(onReasoning: OnReasoning): TransformStream<Uint8Array, Uint8Array> {
  const decoder = new TextDecoder()
  const encoder = new TextEncoder()
  const rewriteEvent = (event: string) => {
    const lines = event.split(/\r?\n/).map((line) => liftFromLine(line, onReasoning))
    return `${lines.join('\n')}\n\n`
  }
  let unfinished = ''
  return new TransformStream({
    transform(bytes, controller) {
      const events = (unfinished + decoder.decode(bytes, { stream: true })).split(EVENT_END)
      unfinished = events.pop() ?? ''
      if (events.length > 0) controller.enqueue(encoder.encode(events.map(rewriteEvent).join('')))
    },
    flush(controller) {
      const rest = unfinished + decoder.decode()
      if (rest) controller.enqueue(encoder.encode(rest))
    },
  })
}

function liftFromLine(line: string, onReasoning: OnReasoning): string {
  if (!line.startsWith('data:') || !line.includes('"reasoning')) return line
  const payload = asRecord(parseJson(line.slice('data:'.length)))
  const delta = asRecord(asRecord(asList(payload.choices)[0]).delta)
  const field = findReasoningField(delta)
  if (!field) return line
  onReasoning(asText(delta[field]))
  delete delta[field]
  return `data: ${JSON.stringify(payload)}`
}
