import type { Answer } from './http'
import type { RecordedRequest } from './recorder'
import type { Account } from './state'

export interface Exchange {
  request: RecordedRequest
  /** The values of the path's `:name` segments. */
  params: Record<string, string>
  answer: Answer
}

/** A route needs a valid access token unless it says that it is open. */
export type Route = { method: 'GET' | 'POST' | 'PUT' | 'DELETE'; path: string } & (
  | { open: true; handle(exchange: Exchange): Promise<void> }
  | { open?: false; handle(exchange: Exchange, account: Account): Promise<void> }
)

export function findRoute(routes: Route[], { method, path }: RecordedRequest) {
  for (const route of routes) {
    const match = route.method === method && new RegExp(`^${route.path.replace(/:(\w+)/g, '(?<$1>[^/]+)')}$`).exec(path)
    if (!match) continue
    const segments = Object.entries(match.groups ?? {}).map(
      ([name, value]) => [name, decodeURIComponent(value)] as const,
    )
    return { route, params: Object.fromEntries(segments) }
  }
  return undefined
}
