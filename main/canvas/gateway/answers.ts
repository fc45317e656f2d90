import type { ServerResponse } from 'node:http'
import { localizeCanvasErrorPayload } from '@shared/canvas/errors/payload'

const COPIED_HEADERS = ['content-type', 'content-length', 'retry-after']

/** Writes a whole answer. One that tells of a failure gains a Chinese `message` that says what to do. */
export function writeJson(response: ServerResponse, status: number, payload: unknown): void {
  const body = Buffer.from(JSON.stringify(localizeCanvasErrorPayload(payload, status)))
  response.writeHead(status, {
    'cache-control': 'no-store',
    'content-length': body.length,
    'content-type': 'application/json; charset=utf-8',
  })
  response.end(body)
}

/** Everything else that the cloud sends along stays in the host. */
export function copyCloudResponseHeaders({ headers }: Response, response: ServerResponse): void {
  for (const name of COPIED_HEADERS) {
    const value = headers.get(name)
    // The body arrives decoded, so the length of a compressed one would be wrong.
    const isWrong = name === 'content-length' && headers.has('content-encoding')
    if (value !== null && !isWrong) response.setHeader(name, value)
  }
  response.setHeader('cache-control', 'no-store')
  response.setHeader('x-vq-canvas-cloud-gateway', '1')
}
