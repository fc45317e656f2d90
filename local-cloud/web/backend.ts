import type { SqliteDatabase } from '@main/support/sqlite'
import type { PageAnswer } from '@main/web-host/messages'
import { retry } from '@shared/async/retry'
import type { AnswerOf, RequestMember, RequestOf } from '@shared/channels'
import { asText, parseJson, trimmedText, type UnknownRecord } from '@shared/values'
import { fromActionBody } from '@shared/web-edition/action-body'
import { TICKET_HEADER } from '@shared/web-edition/page-proof'
import { CHANGES_BEFORE, WORKSPACE_CHANGES } from '@shared/web-edition/stream-events'
import type { Exchange, Route } from '../route'
import type { Account } from '../state'
import type { ReceivedForm, UploadedFile } from './form'
import { HostEndedError, type WebHosts } from './hosts'
import { newTicket } from './sessions'

/** One request of a signed-in page, and its way to the account's host. */
export interface WebRequest extends Exchange {
  account: Account
  pageId: string
  /** The JSON body, or the texts of the form. A form's `payload` is JSON text, and stands here parsed. */
  fields: UnknownRecord
  /** What a form has brought along. The files go when the request is answered. */
  files: readonly UploadedFile[]
  /** The host's answer, for a route that makes something of it. The files of the request answer its open dialog. */
  call<M extends RequestMember>(
    member: M,
    request: RequestOf<M>,
  ): Promise<Omit<PageAnswer, 'json'> & { answer: AnswerOf<M> }>
  /** Hands the host's answer on as it is. `request` comes from the page, and every channel checks what it gets. */
  relay(member: RequestMember, request: unknown, options?: { loadId?: string }): Promise<void>
}

export type WebHandler = (request: WebRequest) => Promise<void>

export interface WebRoute extends Pick<Route, 'method' | 'path' | 'streamed' | 'maxBytes'> {
  handle: WebHandler
}

export const webRoute = (method: Route['method'], path: string, handle: WebHandler): WebRoute => ({
  method,
  path,
  handle,
})

/** What `local-cloud/web/<family>.ts` answers beyond the plain actions of `web/members.ts`. */
export interface WebFamily {
  /** Paths stand below `/api/vq-web`, unless they begin with `/api/` or `/m/`. */
  routes?: WebRoute[]
  /** POST requests with an `action`, by path. */
  actions?: Record<`/${string}`, Record<string, WebHandler>>
  /** Addresses that the backend has signed. They come without cookies, and their handlers check the signature. */
  signed?: Extract<Route, { open: true }>[]
}

/** Where the browser fetches a file that the host has saved. */
export interface OfferedDownload {
  exportId: string
  downloadUrl: string
}

/** What the families are made from. */
export interface WebBackend {
  /** The cloud's folder, for files that pages bring in pieces. */
  dataDir: string
  /** For what the host does not keep. Each family makes its own tables. */
  db: SqliteDatabase
  hosts: WebHosts
  /** Told when an author deletes a work: what a family keeps of it goes too. */
  projectEnds: Array<(account: Account, projectId: string) => void>
  /** Makes a download of the file or folder that a call has saved. */
  offerDownload(account: Account, saved: string, fileName?: string): OfferedDownload
}

/** The action of a page, as its channel takes it. */
export const relayAs =
  (member: RequestMember): WebHandler =>
  ({ relay, fields }) =>
    relay(member, fromActionBody(fields))

/** For a member whose request is all in the address. */
export const relayQuery =
  (member: RequestMember): WebHandler =>
  ({ relay, request: { query } }) =>
    relay(member, Object.fromEntries(query))

/** When the browser sends the request for one of these again, its work has been given up, and has to be done anew. */
const ENDED_WITH_CONNECTION: readonly RequestMember[] = [
  'generateAi',
  'askWritingModel',
  'startAiStream',
  'startAiAgentStream',
  'spiralBootstrap',
]

/** Members whose names begin like this change nothing, also where a page sends them as an action. */
const READ = /^(?:fetch|get|list|load|read)[A-Z]/

export function toWebRequest(
  { hosts }: Pick<WebBackend, 'hosts'>,
  exchange: Exchange,
  account: Account,
  form?: ReceivedForm,
): WebRequest {
  const { request, answer } = exchange
  // Also with the session: a page opens its stream as soon as it has that.
  const ticket = newTicket(request)
  if (ticket) answer.headers[TICKET_HEADER] = ticket
  const pageId = trimmedText(request.headers['x-vq-page-id']) || asText(request.query.get('pageId'))
  const isRead = request.method === 'GET'
  const requestId = isRead ? '' : trimmedText(request.headers['x-vq-request-id'])
  const files = form?.files ?? []
  const { payload } = form?.fields ?? {}
  let calls = 0
  async function ask(member: RequestMember, request: unknown, loadId?: string) {
    const call = { pageId, member, request, loadId, chosenFiles: files.map(({ path }) => path) }
    const isRepeatable = !requestId || ENDED_WITH_CONNECTION.includes(member)
    const key = isRepeatable ? '' : `${requestId} ${++calls} ${member}`
    async function askHost() {
      const host = await hosts.of(account)
      return key ? host.callOnce(key, call) : host.call(call)
    }
    const isPassing = (error: unknown) => (isRead || READ.test(member)) && error instanceof HostEndedError
    const reply = await retry(askHost, { pauses: [0], isPassing })
    answer.headers[CHANGES_BEFORE] = reply.changesBefore
    if (reply.workspaceChanges !== undefined) answer.headers[WORKSPACE_CHANGES] = reply.workspaceChanges
    return reply
  }
  return {
    ...exchange,
    account,
    pageId,
    files,
    fields: form ? { ...form.fields, ...(payload !== undefined && { payload: parseJson(payload) }) } : request.body,
    async call(member, request) {
      const { json, ...rest } = await ask(member, request)
      return { answer: JSON.parse(Buffer.concat(json).toString()), ...rest }
    },
    async relay(member, request, { loadId } = {}) {
      const { json } = await ask(member, request, loadId)
      await answer.send(200, 'application/json; charset=utf-8', json)
    },
  }
}
