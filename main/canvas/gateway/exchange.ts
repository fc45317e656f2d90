import type { IncomingMessage, ServerResponse } from 'node:http'
import type { RequestBody } from './body'
import type { GatewayMemory } from './memory'
import type { CanvasGatewayOptions } from './options'

/** The gateway as its routes see it. */
export interface GatewayContext {
  readonly options: CanvasGatewayOptions
  readonly memory: GatewayMemory
  /** What the backend proves itself with. Nothing else may learn it. */
  readonly token: string
}

/** One admitted request of the canvas backend, with its answer. */
export interface GatewayExchange {
  gateway: GatewayContext
  /** The canvas's project when the request came. It is billed, and gets the result. */
  projectId: string
  method: string
  /** Its path has no dot segments left; percent escapes stand as they came. */
  url: URL
  request: IncomingMessage
  response: ServerResponse
  body: RequestBody
  /** Aborts when the backend hangs up before the answer is complete. */
  hungUp: AbortSignal
}

/** What a route answers that leaves the request, and the body that it has read, to the next one. */
export const PASS = Symbol('pass')

export interface GatewayRoute {
  methods: readonly ('GET' | 'HEAD' | 'POST')[]
  /** The whole path, or a pattern over it. */
  path: string | RegExp
  /** Writes the whole answer, or gives `PASS`. What it throws is answered as an unreachable cloud. */
  handle(exchange: GatewayExchange): Promise<unknown>
}
