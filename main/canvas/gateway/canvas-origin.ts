import { trimmedText } from '@shared/values'
import type { GatewayExchange } from './exchange'

/** Where a request's references of the canvas lie. */
export interface CanvasMediaContext {
  projectId: string
  /** Where the running backend serves its media; empty when the request names no address of it. */
  origin: string
  /** What the backend takes for reading its media; empty when the request brought none. */
  sourceToken: string
}

/** The origin when it is one of the running backend's own. A token travels there, so no other will do. */
export function parseAllowedCanvasOrigin(text: string, allowed: readonly string[]): string {
  const origin = URL.canParse(text) ? new URL(text).origin : ''
  return allowed.some((own) => new URL(own).origin === origin) ? origin : ''
}

export function readCanvasMediaContext({ gateway, projectId, request }: GatewayExchange): CanvasMediaContext {
  const header = (name: string) => trimmedText(request.headers[name])
  return {
    projectId,
    origin: parseAllowedCanvasOrigin(header('x-vq-canvas-origin'), gateway.options.getRequestOrigins()),
    sourceToken: header('x-vq-canvas-source-token'),
  }
}
