import type { IncomingMessage, ServerResponse } from 'node:http'
import { sanitizeLog } from '@shared/logging/redact'
import { asRecord, errorMessage, parseJson } from '@shared/values'
import { isRefusedByDisk, withStorageAdvice } from '@shared/workspace/storage-error'
import type { Delivery } from './faults'
import { Answer, bodyOf, Refusal, readBody, readForm } from './http'
import { peerUserOf } from './peer-user'
import type { RecordedRequest } from './recorder'
import { findRoute, isForm, type Route } from './route'
import type { Account } from './state'
import { isWebPath } from './web/gate'
import type { Received } from './web/sealing'
import { longTextTaskType } from './writing/long-text/material'
import { modelRequestOf, promptOf, taskTypeOf } from './writing/request'

export interface Dispatch {
  routes: Route[]
  /** Reads what only this cloud may read. */
  open(received: Received, answer: Answer): Promise<Received>
  authenticate(head: Head): Account
  /** Throws for a request that a page on the network has made, unless it is one of the studio's own. */
  admit(head: Head): void
  record(request: RecordedRequest): void
  takeFault(request: RecordedRequest): Delivery
}

export type Head = ReturnType<typeof readHead>

function readHead(incoming: IncomingMessage) {
  const { method = 'GET', headers } = incoming
  const { localPort: port = 0 } = incoming.socket
  // Another name for this address is a web page's, pointed here.
  if (![`127.0.0.1:${port}`, `localhost:${port}`].includes(headers.host ?? ''))
    throw new Refusal(403, '本地云只接受本机地址')
  const { pathname: path, searchParams: query } = new URL(incoming.url ?? '/', 'http://127.0.0.1')
  return { method, port, peerUser: peerUserOf(incoming.socket), path, query, headers }
}

async function readContent(bytes: Buffer, contentType?: string) {
  const text = bytes.toString()
  const form = await readForm(bytes, contentType)
  const body = asRecord(parseJson(text))
  const modelRequest = modelRequestOf(body)
  const prompt = promptOf(modelRequest)
  const taskType = longTextTaskType(modelRequest) ?? taskTypeOf(prompt, modelRequest)
  return { bytes, text, body, form, prompt, taskType }
}

const NO_STORE = { 'cache-control': 'no-store' }

/**
 * No page here has a worker. One that a browser asks for was left by a stranger who had this port while the cloud was
 * off, and stands between the author and his pages until it is replaced by this.
 */
const NO_WORKER = `
self.addEventListener('install', () => self.skipWaiting())
self.addEventListener('activate', (event) => event.waitUntil((async () => {
  await self.registration.unregister()
  for (const page of await self.clients.matchAll({ type: 'window' })) await page.navigate(page.url)
})()))
`

async function serve(
  dispatch: Dispatch,
  incoming: IncomingMessage,
  answer: Answer,
  ended: RecordedRequest['ended'],
): Promise<void> {
  const received = { head: readHead(incoming), body: bodyOf(incoming) }
  if (received.head.headers['service-worker'] === 'script')
    return answer.send(200, 'text/javascript', NO_WORKER, NO_STORE)
  const { head, body } = await dispatch.open(received, answer)
  dispatch.admit(head)
  const found = findRoute(dispatch.routes, head)
  if (!found?.route.isInterface) answer.headers['content-security-policy'] = "default-src 'none'; sandbox"
  const { streamed, maxBytes } = found?.route ?? {}
  const isStreamed = streamed === 'forms' ? isForm(head) : streamed
  const bytes = isStreamed ? Buffer.alloc(0) : await readBody(body, maxBytes)
  const request = { ...head, ...(await readContent(bytes, head.headers['content-type'])), ended }
  if (!found?.route.unseen) {
    dispatch.record(request)
    if (await answer.disturb(dispatch.takeFault(request))) return
  }
  if (!found) throw new Refusal(404, `本地云不提供此服务：${request.method} ${request.path}`)
  const { route, params } = found
  const exchange = { request, params, answer, body }
  if (route.open) await route.handle(exchange)
  else await route.handle(exchange, dispatch.authenticate(head))
}

/** Callers repeat what failed with 503: a disk can be emptied, or plugged in again. */
function refusalFor(error: unknown): Refusal {
  if (error instanceof Refusal) return error
  return new Refusal(
    isRefusedByDisk(error) ? 503 : 500,
    sanitizeLog(withStorageAdvice(errorMessage(error, '本地云内部错误'))),
  )
}

export async function handleRequest(dispatch: Dispatch, incoming: IncomingMessage, response: ServerResponse) {
  const answer = new Answer(response)
  const ended: RecordedRequest['ended'] = new Promise((resolve) => {
    response.once('close', () => resolve({ closedByClient: !response.writableEnded && !answer.hungUp }))
  })
  try {
    await serve(dispatch, incoming, answer, ended)
  } catch (error) {
    if (answer.signal.aborted) return
    // Half an answer must not look like a whole one.
    if (response.headersSent) return answer.hangUp()
    const { status, message, details, headers } = refusalFor(error)
    const body = isWebPath(incoming.url ?? '')
      ? { success: false, error: message, ...details }
      : { error: { message, details }, message }
    await answer.json(body, status, headers).catch(() => answer.hangUp())
  } finally {
    // Whoever still sends a refused upload would otherwise never come to an end.
    incoming.resume()
  }
}
