import type { Answer, Body } from './http'
import type { RecordedRequest } from './recorder'
import type { Account } from './state'

export interface Exchange {
  request: RecordedRequest
  /** The values of the path's `:name` segments. */
  params: Record<string, string>
  answer: Answer
  /** What is left of the body: all of it on a streamed route, else nothing. */
  body: Body
}

/** A route needs a valid access token unless it says that it is open. */
export type Route = {
  method: 'GET' | 'HEAD' | 'POST' | 'PUT' | 'PATCH' | 'DELETE'
  path: string
  /**
   * For large uploads: the handler reads `body` itself, while it arrives, and the request is without it. "forms" is so for
   * multipart bodies only.
   */
  streamed?: true | 'forms'
  /** For requests that can be larger than most. */
  maxBytes?: number
  /** Part of the connection: tests neither see nor disturb it. */
  unseen?: boolean
  /** What it answers is part of the interface. Nothing else may act as a page of the studio, whoever has uploaded it. */
  isInterface?: boolean
  /** Answers browsers only. What a host asks for under the same path goes on to the next route. */
  browserOnly?: boolean
} & (
  | { open: true; handle(exchange: Exchange): Promise<void> }
  | { open?: false; handle(exchange: Exchange, account: Account): Promise<void> }
)

type Handler = Extract<Route, { open?: false }>['handle']

/** One without further terms. */
export const route = (method: Route['method'], path: string, handle: Handler): Route => ({ method, path, handle })

export const isForm = ({ headers }: Pick<RecordedRequest, 'headers'>) =>
  headers['content-type']?.startsWith('multipart/form-data') === true

export function findRoute(
  routes: Route[],
  { method, path, headers }: Pick<RecordedRequest, 'method' | 'path' | 'headers'>,
) {
  for (const route of routes) {
    // A host has a token, a browser its cookies.
    if (route.browserOnly && headers.authorization) continue
    const match = route.method === method && new RegExp(`^${route.path.replace(/:(\w+)/g, '(?<$1>[^/]+)')}$`).exec(path)
    if (!match) continue
    const segments = Object.entries(match.groups ?? {}).map(
      ([name, value]) => [name, decodeURIComponent(value)] as const,
    )
    return { route, params: Object.fromEntries(segments) }
  }
  return undefined
}
