import { timingSafeEqual } from 'node:crypto'
import type { IncomingMessage } from 'node:http'
import { isAllowedCanvasLocalMediaPath } from '@shared/canvas/local-media'

const TOKEN_COOKIE = /(?:^|;\s*)tidewren_canvas_token=([^;]*)/

function isToken(given: unknown, token: string): boolean {
  const bytes = Buffer.from(String(given ?? ''))
  return bytes.length === token.length && timingSafeEqual(bytes, Buffer.from(token))
}

export const isMediaPath = (path: string) => path.startsWith('/api/vq/assets/') || isAllowedCanvasLocalMediaPath(path)

/** The host sends a header and the page a cookie. The gateway's header opens media only. */
export function isAdmitted({ headers, method }: IncomingMessage, path: string, token: string): boolean {
  if (isToken(headers['x-tidewren-canvas-token'], token)) return true
  if ((method === 'GET' || method === 'HEAD') && isMediaPath(path) && isToken(headers['x-vq-canvas-token'], token))
    return true
  // Any page on this machine shares the cookie's site, whatever its port.
  const isForeign = headers.origin !== undefined && headers.origin !== `http://${headers.host}`
  return !isForeign && isToken(TOKEN_COOKIE.exec(headers.cookie ?? '')?.[1], token)
}
