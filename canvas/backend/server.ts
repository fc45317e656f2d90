/*
 * Runs the HTTP server of the canvas. A request that is admitted goes to the first matching route,
 * and a GET or HEAD without one to the media and then to the frontend's files. What they throw
 * ends in `answerFailure`, which writes a JSON error or cuts the connection. `startBackend` ties
 * this together and hands back the origin, the port and a way to stop.
 */
import { once } from 'node:events'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import { safeCanvasPath } from '@shared/canvas/local-media'
import { errorMessage } from '@shared/values'
import { withStorageAdvice } from '@shared/workspace/storage-error'
import { ZodError } from 'zod'
import { type Backend, createBackend } from './backend'
import { GatewayError } from './gateway'
import { isAdmitted } from './http/access'
import { type Exchange, HttpError, writeJson } from './http/exchange'
import { fileWithin, sendFile } from './http/files'
import { hostRoutes } from './routes/host'
import { localToolRoutes } from './routes/local-tools'
import { serveMedium } from './routes/media'
import { pageRoutes } from './routes/page'
import type { Route } from './routes/route'
import type { BackendSettings } from './settings'

/**
 * The first match wins, so the order of the lists matters wherever two paths overlap.
 */
const ROUTES: readonly Route[] = [...hostRoutes, ...pageRoutes, ...localToolRoutes]

// The host puts its own cards into the page, with styles of their own.
const CONTENT_POLICY = [
  "default-src 'self'",
  "img-src 'self' data: blob:",
  "style-src 'self' 'unsafe-inline'",
  "object-src 'none'",
  "base-uri 'none'",
  "frame-ancestors 'none'",
].join('; ')

function hangUpSignal(response: ServerResponse): AbortSignal {
  const controller = new AbortController()
  response.once('close', () => {
    // `close` also follows an answer that went out whole. Only one that was still unfinished
    // aborts the signal.
    if (!response.writableFinished) controller.abort()
  })
  return controller.signal
}

async function answer(backend: Backend, exchange: Exchange): Promise<unknown> {
  const { method, url } = exchange
  // A path that ends in a slash serves everything below it; any other must match exactly. A known
  // path with an unserved method does not match and falls through.
  const route = ROUTES.find(
    ({ methods, path }) =>
      methods.some((served) => served === method) &&
      (path.endsWith('/') ? url.pathname.startsWith(path) : path === url.pathname),
  )
  if (route) return route.handle(backend, exchange)
  if (method === 'GET' || method === 'HEAD') {
    // A medium or file that gives a falsy result passes the request on, and the last stop is the
    // 404.
    if (await serveMedium(backend, exchange)) return
    const path = safeCanvasPath(url.pathname) ?? ''
    const file = await fileWithin(backend.settings.frontendRoot, path === '/' ? 'index.html' : path)
    if (file && (await sendFile(exchange, file))) return
  }
  throw new HttpError(404, '没有这个地址')
}

/** Tells of a failure. An answer that has begun is cut instead, so that nobody takes it for whole. */
function answerFailure({ diagnostics }: Backend, exchange: Exchange, error: unknown): void {
  const { response, method, url, hungUp } = exchange
  // With the page gone there is nobody to answer, and the failure is not recorded either.
  if (hungUp.aborted) return
  diagnostics.record(`${method} ${url.pathname}`, error)
  // The status has already gone out and can no longer be changed.
  if (response.headersSent) return void response.destroy()
  const isKnown = error instanceof HttpError || error instanceof GatewayError
  const message =
    error instanceof ZodError ? '请求内容无效' : withStorageAdvice(errorMessage(error, '画布没有完成这一步，请重试'))
  // `HttpError` and `GatewayError` bring their own status, invalid content gives 400, and the rest
  // 500.
  writeJson(exchange, { error: message }, isKnown ? error.status : error instanceof ZodError ? 400 : 500)
}

/** Resolves when it listens. */
export async function startBackend(settings: BackendSettings, pauseMs?: number) {
  // The backend is built before the port is known, so it gets a function and must not rely on the
  // origin until the server listens.
  let origin = ''
  const backend = createBackend(settings, () => origin, pauseMs)

  async function handle(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const url = new URL(request.url || '/', origin)
    // Set before the check for admission, so that a refusal carries these headers too.
    response.setHeader('content-security-policy', CONTENT_POLICY)
    response.setHeader('x-content-type-options', 'nosniff')
    if (!isAdmitted(request, url.pathname, settings.localToken)) {
      return writeJson({ response }, { error: '没有访问权限' }, 403)
    }
    const exchange = { method: request.method ?? 'GET', url, request, response, hungUp: hangUpSignal(response) }
    await answer(backend, exchange).catch((error) => answerFailure(backend, exchange, error))
  }

  // What is no address at all gets no answer.
  const server = createServer((request, response) => void handle(request, response).catch(() => response.destroy()))
  // Port 0 lets the system choose, which is why the real port is read back below. If listening
  // fails, `once` rejects and so does `startBackend`.
  await once(server.listen(settings.port, settings.host), 'listening')
  const address = server.address()
  const port = typeof address === 'object' && address ? address.port : 0
  origin = `http://${settings.host}:${port}`

  /** Leaves everything as it is on the disk, like the end of the process. */
  async function stop(): Promise<void> {
    // Event streams stay open for as long as a page listens, and `close` alone would wait for
    // them. Cutting them also aborts the signals of unfinished answers.
    server.closeAllConnections()
    server.close()
    await backend.close()
  }
  return { origin, port, stop }
}
