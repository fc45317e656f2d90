import type { IncomingMessage, ServerResponse } from 'node:http'
import { sanitizeLog } from '@shared/logging/redact'
import { asRecord, errorMessage, parseJson } from '@shared/values'
import type { Delivery } from './faults'
import { Answer, Refusal, readBody, readForm } from './http'
import type { RecordedRequest } from './recorder'
import { findRoute, type Route } from './route'
import type { Account } from './state'
import { longTextTaskType } from './writing/long-text/material'
import { modelRequestOf, promptOf, taskTypeOf } from './writing/request'

export interface Dispatch {
  routes: Route[]
  authenticate(authorization?: string): Account
  record(request: RecordedRequest): void
  takeFault(request: RecordedRequest): Delivery
}

async function receive(incoming: IncomingMessage, ended: RecordedRequest['ended']): Promise<RecordedRequest> {
  const { method = 'GET', headers } = incoming
  // The studio's host sends no origin. A web page does, and must not spend the author's model key.
  if (headers.origin) throw new Refusal(403, '本地云不接受来自网页的请求')
  const port = incoming.socket.localPort ?? 0
  // Another name for this address is a web page's, pointed here.
  if (![`127.0.0.1:${port}`, `localhost:${port}`].includes(headers.host ?? ''))
    throw new Refusal(403, '本地云只接受本机地址')
  const { pathname: path, searchParams: query } = new URL(incoming.url ?? '/', 'http://127.0.0.1')
  const bytes = await readBody(incoming)
  const text = bytes.toString()
  const form = await readForm(bytes, headers['content-type'])
  const body = asRecord(parseJson(text))
  const modelRequest = modelRequestOf(body)
  const prompt = promptOf(modelRequest)
  const taskType = longTextTaskType(modelRequest) ?? taskTypeOf(prompt, modelRequest)
  return { method, port, path, query, headers, bytes, text, body, form, prompt, taskType, ended }
}

async function serve(dispatch: Dispatch, request: RecordedRequest, answer: Answer): Promise<void> {
  dispatch.record(request)
  if (await answer.disturb(dispatch.takeFault(request))) return
  const found = findRoute(dispatch.routes, request)
  if (!found) throw new Refusal(404, `本地云不提供此服务：${request.method} ${request.path}`)
  const { route, params } = found
  if (route.open) await route.handle({ request, params, answer })
  else await route.handle({ request, params, answer }, dispatch.authenticate(request.headers.authorization))
}

export async function handleRequest(dispatch: Dispatch, incoming: IncomingMessage, response: ServerResponse) {
  const answer = new Answer(response)
  const ended: RecordedRequest['ended'] = new Promise((resolve) => {
    response.once('close', () => resolve({ closedByClient: !response.writableEnded && !answer.hungUp }))
  })
  try {
    await serve(dispatch, await receive(incoming, ended), answer)
  } catch (error) {
    if (answer.signal.aborted) return
    // Half an answer must not look like a whole one.
    if (response.headersSent) return answer.hangUp()
    const { status, message, details, headers } =
      error instanceof Refusal ? error : new Refusal(500, sanitizeLog(errorMessage(error, '本地云内部错误')))
    await answer.json({ error: { message, details } }, status, headers).catch(() => answer.hangUp())
  }
}
