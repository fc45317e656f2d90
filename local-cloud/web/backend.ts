import type { SqliteDatabase } from '@main/support/sqlite'
import type { PageCall } from '@main/web-host/messages'
import type { AnswerOf, RequestMember, RequestOf } from '@shared/channels'
import { asText, trimmedText } from '@shared/values'
import type { Exchange, Route } from '../route'
import type { Account } from '../state'
import type { WebHosts } from './hosts'

type CallOptions = Pick<PageCall, 'chosenFiles'>

/** One request of a signed-in page, and its way to the account's host. */
export interface WebRequest extends Exchange {
  account: Account
  pageId: string
  /** The host's answer, for a route that makes something of it. */
  call<M extends RequestMember>(
    member: M,
    request: RequestOf<M>,
    options?: CallOptions,
  ): Promise<{ answer: AnswerOf<M>; savedFiles: string[] }>
  /** Hands the host's answer on as it is. `request` comes from the page, and every channel checks what it gets. */
  relay(member: RequestMember, request: unknown): Promise<void>
}

export type WebHandler = (request: WebRequest) => Promise<void>

export interface WebRoute extends Pick<Route, 'method' | 'path' | 'streamed' | 'maxBytes'> {
  handle: WebHandler
}

/** What `local-cloud/web/<family>.ts` answers beyond the plain actions of `web/members.ts`. */
export interface WebFamily {
  /** Paths stand below `/api/vq-web`, unless they begin with `/api/`. */
  routes?: WebRoute[]
  /** POST requests with an `action`, by path. */
  actions?: Record<`/${string}`, Record<string, WebHandler>>
}

/** What the families are made from. */
export interface WebBackend {
  /** For what the host does not keep. Each family makes its own tables. */
  db: SqliteDatabase
  hosts: WebHosts
}

export function toWebRequest({ hosts }: WebBackend, exchange: Exchange, account: Account): WebRequest {
  const { request, answer } = exchange
  const pageId = trimmedText(request.headers['x-vq-page-id']) || asText(request.query.get('pageId'))
  const ask = async (call: Omit<PageCall, 'pageId'>) => (await hosts.of(account)).call({ pageId, ...call })
  return {
    ...exchange,
    account,
    pageId,
    async call(member, request, options) {
      const { json, savedFiles } = await ask({ member, request, ...options })
      return { answer: JSON.parse(json), savedFiles }
    },
    async relay(member, request) {
      const { json } = await ask({ member, request })
      await answer.send(200, 'application/json; charset=utf-8', json)
    },
  }
}
