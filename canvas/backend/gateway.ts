import { createHash } from 'node:crypto'
import { canvasErrorMessage } from '@shared/canvas/errors/message'
import type { SubmissionState } from '@shared/canvas/errors/node-error'
import { CANVAS_ACCOUNT_HEADER } from '@shared/canvas/session'
import { asRecord, asText, finiteNumber, isOneOf, parseJson, type UnknownRecord } from '@shared/values'
import { Agent } from 'undici'

/** A failure that the gateway told of, in the words that it has for the author. */
export class GatewayError extends Error {
  constructor(
    message: string,
    readonly status: number,
    readonly code: string,
    readonly submissionState?: SubmissionState,
    /** What the cloud answered with; absent when it never did. */
    readonly cloudStatus?: number,
  ) {
    super(message)
  }
}

function errorOf(status: number, body: unknown): GatewayError {
  const { code, error, submissionState, httpStatus } = asRecord(body)
  const message = canvasErrorMessage(body, { status, fallback: '云端服务暂时没有回答，请稍后重试。' })
  const state = isOneOf(submissionState, ['not-submitted', 'unknown'] as const) ? submissionState : undefined
  return new GatewayError(message, status, asText(code) || asText(error), state, finiteNumber(httpStatus))
}

// The type declarations of the runtime's fetch do not know the package's agents.
const through = (init: RequestInit, dispatcher?: Agent) => ({ ...init, dispatcher }) as RequestInit

export type GatewayClient = ReturnType<typeof createGatewayClient>

/** The only way out. The runtime gives up on an answer after five minutes; a picture may take longer. */
export function createGatewayClient(url: string, token: string, mediaHeaders: () => Record<string, string>) {
  const dispatcher = new Agent({ headersTimeout: 0, bodyTimeout: 0 })

  let account: string | undefined

  async function request(path: string, { headers, ...init }: RequestInit = {}): Promise<Response> {
    const sent = new Headers(headers)
    sent.set('x-vq-canvas-gateway-token', token)
    const response = await fetch(url + path, through({ ...init, headers: sent, redirect: 'error' }, dispatcher))
    account = response.headers.get(CANVAS_ACCOUNT_HEADER) ?? account
    return response
  }

  function post(path: string, body: unknown, signal?: AbortSignal): Promise<Response> {
    const headers = { 'content-type': 'application/json', ...mediaHeaders() }
    return request(path, { method: 'POST', headers, body: JSON.stringify(body), signal })
  }

  /** The answer's record. A failure, also one with a good status, is thrown as a `GatewayError`. */
  async function read(answer: Promise<Response>): Promise<UnknownRecord> {
    const response = await answer
    const body = parseJson(await response.text())
    if (!response.ok || asRecord(body).success === false) throw errorOf(response.status, body)
    return asRecord(body)
  }

  return {
    request,
    post,
    getJson: (path: string, init?: RequestInit) => read(request(path, init)),
    postJson: (path: string, body: unknown, signal?: AbortSignal) => read(post(path, body, signal)),
    failure: async (response: Response) => errorOf(response.status, parseJson(await response.text())),
    /** The account that is signed in, by a name of the gateway's. Empty when nobody is; nothing before its first answer. */
    account: () => account,
    close: () => dispatcher.destroy(),
  }
}

/** The name under which the gateway expects the library's copy of an image that lay at `outputPath`. */
export function libraryImageName(outputPath: string): string {
  const extension = outputPath.slice(outputPath.lastIndexOf('.'))
  return `vq-image-${createHash('sha256').update(outputPath).digest('hex').slice(0, 32)}${extension}`
}
