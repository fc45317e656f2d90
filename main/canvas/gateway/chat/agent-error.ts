import { readServerEvents } from '@main/cloud/tasks/event-stream'
import { canvasErrorMessage } from '@shared/canvas/errors/message'
import { asRecord, asText, isRecord, parseJson, type UnknownRecord } from '@shared/values'

const MAX_READ_BYTES = 64 * 1024
const REQUEST_ID = /^[a-z\d][\w:-]{3,179}$/i
const CODE = /^[a-z\d][\w.:-]{0,79}$/i

const matching = (pattern: RegExp, ...values: unknown[]) =>
  values.map((value) => asText(value)).find((text) => pattern.test(text))

function errorEnvelope(value: unknown): UnknownRecord | undefined {
  if (!isRecord(value)) return undefined
  if (value.error || value.message || value.detail) return value
  const { error } = asRecord(value.response)
  return error ? { ...value, error } : undefined
}

/** A refusal may come as JSON or as the first event of a stream that then stays open. */
async function readEnvelope(body: AsyncIterable<Uint8Array>): Promise<UnknownRecord | undefined> {
  const taken: Uint8Array[] = []
  async function* beginning() {
    let left = MAX_READ_BYTES
    for await (const bytes of body) {
      const piece = bytes.subarray(0, left)
      taken.push(piece)
      yield piece
      left -= piece.length
      if (left === 0) break
    }
    // Ends the last event as well.
    yield Buffer.from('\n\n')
  }
  for await (const { data } of readServerEvents(beginning())) {
    const envelope = errorEnvelope(parseJson(data))
    if (envelope) return envelope
  }
  return errorEnvelope(parseJson(Buffer.concat(taken).toString()))
}

/** What the cloud says of its refusal, in the form and the words of the canvas. */
export async function readCanvasAgentError({ body, headers, status }: Response) {
  const envelope = asRecord(body && (await readEnvelope(body).catch(() => undefined)))
  const requestId = matching(
    REQUEST_ID,
    envelope.requestId ?? envelope.request_id ?? headers.get('x-request-id') ?? headers.get('request-id'),
  )
  const source = isRecord(envelope.error) ? envelope.error : envelope
  const code = matching(CODE, source.code ?? source.type ?? envelope.code) ?? 'CANVAS_AGENT_UPSTREAM_REJECTED'
  const said = asText(source.message) || asText(source.detail) || asText(envelope.error)
  const message = canvasErrorMessage({ message: said, requestId }, { code, status })
  return { success: false, code, message, error: { code, message }, ...(requestId && { requestId }) }
}
