// A model server for tests, which answers in the chat form with the habits of real ones.
import { createServer, type ServerResponse } from 'node:http'
import { setImmediate } from 'node:timers/promises'
import { asRecord, parseJson, type UnknownRecord } from '@shared/values'
import { onTestFinished } from 'vitest'
import { listen, loopbackUrl } from '../listen'

export type ServerReply =
  /** A text is sent as it is, anything else as JSON. */
  { status: number; body: unknown; headers?: Record<string, string> } | StreamedReply

/** A text stands for a delta of content. `tail` takes the place of the events that end the stream. */
export interface StreamedReply {
  deltas: Array<string | UnknownRecord>
  finishReason?: string | null
  usage?: UnknownRecord
  tail?: string
  contentType?: string
}

export const refusal = (message: string, status = 400) => ({ status, body: { error: { message } } })

const event = (payload: object) => `: keep-alive\r\n\r\ndata: ${JSON.stringify(payload)}\r\n\r\n`

/** In pieces of a few bytes, which part lines and characters anywhere. */
async function trickle(response: ServerResponse, text: string, type = 'text/event-stream'): Promise<void> {
  const bytes = Buffer.from(text)
  response.writeHead(200, { 'content-type': type })
  for (let start = 0; start < bytes.length; start += 7) {
    response.write(bytes.subarray(start, start + 7))
    await setImmediate()
  }
  response.end()
}

type Answer = (body: UnknownRecord, key: string) => ServerReply | Promise<ServerReply>

/** Whoever calls this calls `close`. */
export async function serveModel(answer: Answer) {
  const bodies: UnknownRecord[] = []
  const server = createServer(async (request, response) => {
    if (request.url !== '/v1/chat/completions') return response.writeHead(404).end()
    const body = asRecord(parseJson(Buffer.concat(await request.toArray()).toString()))
    bodies.push(body)
    const reply = await answer(body, request.headers.authorization?.replace('Bearer ', '') ?? '')
    if ('status' in reply) {
      const text = typeof reply.body === 'string' ? reply.body : JSON.stringify(reply.body)
      return response.writeHead(reply.status, reply.headers).end(text)
    }

    const { deltas, finishReason = 'stop', usage, tail, contentType } = reply
    const chunks = deltas.map((delta) => ({
      choices: [{ delta: typeof delta === 'string' ? { content: delta } : delta }],
    }))
    const ending = [
      { choices: [{ delta: {}, finish_reason: finishReason }] },
      ...(usage ? [{ choices: [], usage }] : []),
    ]
    const text = chunks.map(event).join('') + (tail ?? `${ending.map(event).join('')}data: [DONE]\n\n`)
    await trickle(response, text, contentType)
  })
  return { url: loopbackUrl(await listen(server, 0)), bodies, close: () => void server.close() }
}

export async function startModelServer(answer: Answer) {
  const server = await serveModel(answer)
  onTestFinished(server.close)
  return server
}
