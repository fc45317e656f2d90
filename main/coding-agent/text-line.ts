import { randomBytes } from 'node:crypto'
import { once } from 'node:events'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { json } from 'node:stream/consumers'
import { pipeline } from 'node:stream/promises'
import type { CloudClient } from '@main/cloud/client'
import { createConnectionPool } from '@main/cloud/transport/clients'
import { getErrorMessage } from '@shared/logging/error-message'
import { asList, asRecord, asText, isOneOf, isRecord, parseJson, type UnknownRecord } from '@shared/values'
import type { CodexBootstrap } from './bootstrap'

const OWN_TO_A_CONNECTION = ['host', 'connection', 'content-length', 'transfer-encoding', 'accept-encoding', 'expect']
const COPIED_ANSWER_HEADERS = ['content-type', 'retry-after']
const TEXT_EVENT =
  /^(?:error|response\.(?:created|queued|in_progress|completed|incomplete|failed|(?:output_item|content_part|output_text|refusal|reasoning\w*)\.\w+))$/
const PULSE = ':\n\n'

const isText = (item: unknown) => isOneOf(asRecord(item).type, ['message', 'reasoning'])

/** An event as the agent may read it. One that tells of a call becomes a sign of life. */
function textOf(event: string): string {
  const lines = event.split(/\r?\n/).filter((line) => line.startsWith('data:'))
  const payload = asRecord(parseJson(lines.map((line) => line.slice('data:'.length)).join('\n')))
  const type = asText(payload.type)
  const { item, response } = payload
  if (!TEXT_EVENT.test(type) || (item !== undefined && !isText(item))) return PULSE
  const told = isRecord(response) ? { ...payload, response: withoutCalls(response) } : payload
  return `event: ${type}\ndata: ${JSON.stringify(told)}\n\n`
}

const withoutCalls = (response: UnknownRecord): UnknownRecord =>
  response.output === undefined ? response : { ...response, output: asList(response.output).filter(isText) }

async function* onlyText(chunks: AsyncIterable<Uint8Array>): AsyncGenerator<string> {
  const decoder = new TextDecoder()
  let rest = ''
  for await (const chunk of chunks) {
    const events = (rest + decoder.decode(chunk, { stream: true })).split(/\r?\n\r?\n/)
    rest = events.pop() ?? ''
    for (const event of events) yield textOf(event)
  }
  if (rest) yield textOf(rest)
}

interface TextLine {
  baseUrl: string
  /** Opens this line only; the cloud's own stays in the host. */
  token: string
  close(): Promise<void>
}

/**
 * The agent's one way to its model, for one run. The agent could run commands and read files wherever the author can, and a
 * chapter can talk the model into asking for that. So the model is offered no tools here, and what it asks for all the
 * same does not arrive: pictures and text go in, text comes out.
 */
export async function openTextLine(
  { proxyBaseUrl, sessionToken }: CodexBootstrap,
  { assertCloudPresent }: Pick<CloudClient, 'assertCloudPresent'>,
): Promise<TextLine> {
  const token = randomBytes(32).toString('base64url')
  // The agent itself knows how long its model may be silent.
  const pool = createConnectionPool({ headersTimeout: 0, bodyTimeout: 0 })

  async function relay(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { authorization, ...given } = request.headersDistinct
    if (authorization?.[0] !== `Bearer ${token}`) return void response.writeHead(403).end()
    if (request.method !== 'POST' || request.url !== '/responses') return void response.writeHead(404).end()

    const { tools, tool_choice, parallel_tool_calls, ...wish } = asRecord(await json(request))
    const headers = new Headers({ authorization: `Bearer ${sessionToken}` })
    for (const [name, [value = ''] = []] of Object.entries(given)) {
      if (!OWN_TO_A_CONNECTION.includes(name)) headers.set(name, value)
    }
    const hungUp = new AbortController()
    response.once('close', () => hungUp.abort())
    await assertCloudPresent(new URL(proxyBaseUrl).origin)
    const answer = await pool.fetch(`${proxyBaseUrl}/responses`, {
      method: 'POST',
      headers,
      body: JSON.stringify({ ...wish, stream: true }),
      signal: hungUp.signal,
      redirect: 'error',
    })
    response.statusCode = answer.status
    for (const name of COPIED_ANSWER_HEADERS) {
      const value = answer.headers.get(name)
      if (value !== null) response.setHeader(name, value)
    }
    if (!answer.body) response.end()
    else if (answer.ok) await pipeline(answer.body, onlyText, response)
    else await pipeline(answer.body, response)
  }

  const server = createServer((request, response) => {
    relay(request, response).catch((error) => {
      // An answer that has begun is cut, so that the agent does not take it for whole.
      if (response.headersSent) response.destroy()
      else response.writeHead(502).end(JSON.stringify({ error: { message: getErrorMessage(error) } }))
    })
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  return {
    baseUrl: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    token,
    async close() {
      server.close()
      server.closeAllConnections()
      await pool.close()
    },
  }
}
