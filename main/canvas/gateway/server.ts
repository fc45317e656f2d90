/*
 * Runs an HTTP server on the loopback address that admits requests bearing its token and offers
 * them to the routes in order. start makes the token and opens a port, getConnection reports both
 * while the server runs, and stopSync withdraws them. A request enters through handle, which ties
 * billing to the open project, then passes the checks of peer, token, route and account before an
 * exchange is built for the handlers. An error that escapes a handler is reported and goes to
 * answerUnlessBegun with a 502.
 */
import { randomBytes, timingSafeEqual } from 'node:crypto'
import { once } from 'node:events'
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import { withBillingProject } from '@main/cloud/headers'
import { sha256Of } from '@main/support/file-digests'
import { CANVAS_ACCOUNT_HEADER } from '@shared/canvas/session'
import { getErrorMessage } from '@shared/logging/error-message'
import { isVqCanvasCloudRoute } from './allow-list'
import { answerUnlessBegun, writeJson } from './answers'
import { RequestBody } from './body'
import { type GatewayContext, type GatewayExchange, type GatewayRoute, PASS } from './exchange'
import { GatewayMemory } from './memory'
import type { CanvasGatewayOptions } from './options'
import { GATEWAY_ROUTES } from './routes'

const LOOPBACK = '127.0.0.1'
const LOOPBACK_PEER = /^(?:::ffff:)?127\.|^::1$/

export interface CanvasGatewayConnection {
  port: number
  token: string
}

/** Aborts when the connection ends before the answer does. */
function hangUpSignal(response: ServerResponse): AbortSignal {
  const controller = new AbortController()
  response.once('close', () => {
    // The close event also follows an answer that was fully sent, and that must not abort
    // anything.
    if (!response.writableFinished) controller.abort()
  })
  return controller.signal
}

function serves({ methods, path }: GatewayRoute, { method, url }: GatewayExchange): boolean {
  const isMethodServed = methods.some((served) => served === method)
  // A string has to equal the whole path, while a pattern matches as far as its own anchors
  // demand.
  return isMethodServed && (typeof path === 'string' ? path === url.pathname : path.test(url.pathname))
}

/**
 * The canvas backend's only way to the cloud. It lives as long as one backend process, which alone knows its token,
 * and bills every request to the project of the open canvas.
 */
export class VqCanvasCloudGateway implements GatewayContext {
  readonly memory = new GatewayMemory()
  token = ''
  #server?: Server
  #port = 0

  constructor(readonly options: CanvasGatewayOptions) {}

  async start(): Promise<CanvasGatewayConnection> {
    // A running server keeps its port and token, since a new token would lock out the backend that
    // holds the old one.
    const running = this.getConnection()
    if (running) return running
    // 32 random bytes make 64 hex digits, new at each start, so a token from an earlier run no
    // longer fits.
    this.token = randomBytes(32).toString('hex')
    this.#server = createServer((request, response) => {
      this.handle(request, response).catch((error) => this.#answerEscaped(response, error))
    })
    try {
      // Port 0 lets the system choose a free one. An error before listening rejects this wait and
      // leads to the catch below.
      await once(this.#server.listen(0, LOOPBACK), 'listening')
      // From here on nothing else listens for errors, and Node throws an error event that has no
      // listener.
      this.#server.on('error', (error) => {
        this.options.onDiagnostic(`canvas gateway server: ${getErrorMessage(error)}`)
      })
      const address = this.#server.address()
      this.#port = typeof address === 'object' && address ? address.port : 0
      const connection = this.getConnection()
      if (!connection) throw new Error('砚舟画布 云端网关未取得有效端口')
      return connection
    } catch (error) {
      // Clears the half-started server, so that a later start begins afresh.
      this.stopSync()
      throw error
    }
  }

  getConnection(): CanvasGatewayConnection | undefined {
    return this.#server && this.#port > 0 ? { port: this.#port, token: this.token } : undefined
  }

  /** Resolves when every connection has ended. */
  async stop(): Promise<void> {
    // The wait has to be set up before stopSync, which drops the server from its field and closes
    // it. A server that isn't listening leaves nothing to wait for.
    const closed = this.#server?.listening && once(this.#server, 'close')
    this.stopSync()
    await closed
  }

  stopSync(): void {
    const server = this.#server
    // The fields are emptied before the connections end, so getConnection already reports nothing
    // and the empty token admits nobody.
    this.#server = undefined
    this.#port = 0
    this.token = ''
    this.memory.forgetImages()
    // An idle or long-running connection would otherwise hold the server open and keep stop
    // waiting.
    server?.closeAllConnections()
    server?.close()
  }

  handle(request: IncomingMessage, response: ServerResponse): Promise<void> {
    // Read once per request, so billing and the exchange name the same project even if another one
    // is opened meanwhile.
    const projectId = this.options.getProjectId().trim()
    return withBillingProject(projectId, () => this.#handleInProject(projectId, request, response))
  }

  async #handleInProject(projectId: string, request: IncomingMessage, response: ServerResponse): Promise<void> {
    const refuse = (status: number, error: string) => writeJson(response, status, { success: false, error })
    // A socket without a remote address gives an empty text, which fails the pattern and is
    // refused.
    if (!LOOPBACK_PEER.test(request.socket.remoteAddress ?? '')) return refuse(403, 'CANVAS_GATEWAY_LOOPBACK_REQUIRED')
    if (!this.#isFromBackend(request)) return refuse(403, 'CANVAS_GATEWAY_FORBIDDEN')
    const url = new URL(request.url || '/', `http://${LOOPBACK}`)
    const method = (request.method ?? 'GET').toUpperCase()
    // The last route takes any GET or POST path, so this list is what bounds the requests that
    // reach the cloud.
    if (!isVqCanvasCloudRoute(url.pathname, method)) return refuse(404, 'CANVAS_GATEWAY_ROUTE_DENIED')

    const account = await this.#accountKey()
    // Set before any handler writes, so it also goes out with the 401 below. It is empty when
    // nobody is logged in.
    response.setHeader(CANVAS_ACCOUNT_HEADER, account)
    const owner = request.headers[CANVAS_ACCOUNT_HEADER]
    // A request that names no owner goes on. One that does must match, and after a logout the
    // account is empty, so a named owner is refused with the logout text.
    if (owner && owner !== account) {
      const reason = account ? '这次生成属于另一个砚舟写作账号。' : '砚舟写作账号已退出。'
      const message = `${reason}处理办法：登录原来的账号，结果会自动回到卡片。`
      const error = 'CANVAS_OWNER_LOGIN_REQUIRED'
      return writeJson(response, 401, { success: false, error, message })
    }

    const body = new RequestBody(request)
    // Made before the first handler runs, so a hang-up during its work is noticed.
    const hungUp = hangUpSignal(response)
    const exchange = { gateway: this, projectId, method, url, request, response, body, hungUp }
    for (const route of GATEWAY_ROUTES) {
      // A handler that returns PASS leaves the request to the next matching route; any other
      // result, undefined included, counts as answered.
      if (serves(route, exchange) && (await route.handle(exchange)) !== PASS) return
    }
  }

  /** Tells accounts apart without naming them. */
  async #accountKey(): Promise<string> {
    const session = await this.options.getDuskmerePublicSession()
    return session ? sha256Of(session.user.id).slice(0, 32) : ''
  }

  #isFromBackend({ headers }: IncomingMessage): boolean {
    const given = Buffer.from(String(headers['x-vq-canvas-gateway-token'] ?? '').trim())
    const token = Buffer.from(this.token)
    // timingSafeEqual throws on buffers of unequal length, so the lengths are compared first. The
    // test for an empty token matters after a stop, when a missing header would otherwise equal
    // it.
    return token.length > 0 && given.length === token.length && timingSafeEqual(given, token)
  }

  #answerEscaped(response: ServerResponse, error: unknown): void {
    this.options.onDiagnostic(`canvas gateway: ${getErrorMessage(error)}`)
    answerUnlessBegun(response, 502, { error: 'CANVAS_CLOUD_UNAVAILABLE' })
  }
}
