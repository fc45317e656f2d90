import type { ServerResponse } from 'node:http'
import { pipeline } from 'node:stream/promises'
import { type NodeErrorOptions, normalizeCanvasNodeError } from '@shared/canvas/errors/node-error'
import { localizeCanvasErrorPayload } from '@shared/canvas/errors/payload'
import { getErrorMessage } from '@shared/logging/error-message'
import type { GatewayExchange } from './exchange'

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

/** Hands the cloud's answer on as it arrives. */
export async function streamCloudResponse(cloudResponse: Response, response: ServerResponse): Promise<void> {
  response.statusCode = cloudResponse.status
  copyCloudResponseHeaders(cloudResponse, response)
  if (cloudResponse.body) await pipeline(cloudResponse.body, response)
  else response.end()
}

/** Tells of a failure. An answer that has begun is cut instead, so that nobody takes it for whole. */
export function answerUnlessBegun(response: ServerResponse, status: number, payload: unknown): void {
  if (!response.headersSent && !response.destroyed) writeJson(response, status, payload)
  else if (!response.writableEnded) response.destroy()
}

/** For whatever a route could not do: told to the diagnostics, and to the canvas in the one shape of its errors. */
export function answerFailure(
  { gateway, response }: GatewayExchange,
  heading: string,
  error: unknown,
  options: NodeErrorOptions,
  more: object = {},
): void {
  gateway.options.onDiagnostic(`${heading}: ${getErrorMessage(error)}`)
  const payload = normalizeCanvasNodeError(error, options)
  answerUnlessBegun(response, payload.status, { ...payload, ...more })
}
