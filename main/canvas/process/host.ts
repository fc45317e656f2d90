import { randomBytes, randomUUID } from 'node:crypto'
import {
  type CanvasBootstrapResult,
  type CanvasOpenRequest,
  type CanvasTaskResult,
  vqCanvasBootstrapRequestSchema,
  vqCanvasBootstrapResultSchema,
  vqCanvasOpenRequestSchema,
  vqCanvasTaskRequestSchema,
  vqCanvasTaskResultSchema,
} from '@shared/canvas/requests'
import { assertVqCanvasScope, canvasScopeKey } from '@shared/canvas/scope'
import type { CanvasChapterScope } from '@shared/canvas/scope-storage'
import type { CanvasHostState, VqCanvasEvent, VqCanvasSession } from '@shared/canvas/session'
import { getErrorMessage } from '@shared/logging/error-message'
import { asList, asRecord, trimmedList, trimmedText } from '@shared/values'
import type { z } from 'zod'
import { type CanvasProcess, defaultProcessFactory, type ProcessExit } from './child-process'
import { backendCommand, describeSession, requestOrigins } from './launch'
import type { CanvasHostOptions } from './options'
import { type BackendReady, exitText, waitForBackendReady } from './ready'
import { createDefaultHttpTransport, type HttpTransport } from './transport'

const VQ_CANVAS_BACKEND_STARTUP_TIMEOUT_MS = 60_000
const HOST_OWNED_ARGUMENT = /^--(?:embedded$|host=|port=|session-id=)/

const randomToken = () => randomBytes(32).toString('hex')

interface RunningBackend {
  session: VqCanvasSession
  token: string
  origins: string[]
  process: CanvasProcess
  unlisten(): void
}

interface InScope {
  scope: CanvasChapterScope
}

type StateDetails = Omit<Extract<VqCanvasEvent, { type: 'state' }>, 'type' | 'state'>

export interface ParsedStoryboard {
  videos: unknown[]
  warnings: string[]
}

/** Runs the backend of the canvas component, one at a time, and is the only one that talks to it. */
export class VqCanvasHost {
  readonly #options: CanvasHostOptions
  readonly #send: HttpTransport
  #state: CanvasHostState = 'stopped'
  #running?: RunningBackend
  #opening?: Promise<VqCanvasSession>
  #openingProcess?: CanvasProcess
  #closing?: Promise<void>

  constructor(options: CanvasHostOptions) {
    const { command, args = [] } = options.backend
    if (!command.trim()) throw new Error('砚舟画布 backend command is required')
    const ownedByHost = args.find((argument) => HOST_OWNED_ARGUMENT.test(argument))
    if (ownedByHost) throw new Error(`砚舟画布 backend argument is managed by the host: ${ownedByHost}`)
    this.#options = options
    this.#send = options.httpTransport ?? createDefaultHttpTransport()
  }

  getState(): CanvasHostState {
    return this.#state
  }

  getSession(): VqCanvasSession | undefined {
    return this.#running && structuredClone(this.#running.session)
  }

  /** Where the backend serves its pages and media. Only for adding its token: no page may navigate there. */
  getRequestOriginsForHost(): string[] {
    return [...(this.#running?.origins ?? [])]
  }

  /** For the canvas window's cookie and request header only. */
  getSessionTokenForHost(): string {
    return this.#running?.token ?? ''
  }

  /** Goes on with the running backend when that serves the same place in the same mode. */
  async open(input: unknown): Promise<VqCanvasSession> {
    const request = vqCanvasOpenRequestSchema.parse(input)
    while (this.#closing || this.#opening) await (this.#closing ?? this.#opening)

    const running = this.#running
    if (running && this.#serves(running.session, request)) {
      running.session = { ...running.session, scope: request.scope }
      return structuredClone(running.session)
    }
    this.#opening = this.#openNew(request).finally(() => (this.#opening = undefined))
    return this.#opening
  }

  /** Cancels an opening, too. Resolves when the backend is gone. */
  close(): Promise<void> {
    this.#closing ??= this.#closeNow().finally(() => (this.#closing = undefined))
    return this.#closing
  }

  /** One request to the running backend. Answers the body of the response. */
  async requestJson(method: string, path: string, scope: CanvasChapterScope, body?: unknown): Promise<unknown> {
    const { session, token } = this.#getRunning()
    assertVqCanvasScope(scope, session.scope, 'request scope')
    const url = new URL(path, session.baseUrl)
    if (url.origin !== session.baseUrl) throw new Error('砚舟画布 backend request escaped the loopback session')
    const headers = {
      accept: 'application/json',
      ...(body !== undefined && { 'content-type': 'application/json' }),
      'x-tidewren-canvas-token': token,
      'x-tidewren-canvas-scope': canvasScopeKey(session.scope),
    }
    const answer = await this.#send({ method, url: url.href, headers, body })
    if (answer.status < 200 || answer.status > 299)
      throw new Error(`砚舟画布 backend request failed (${answer.status})`)
    return answer.body
  }

  async parseStoryboardVideos(scope: CanvasChapterScope, text: string): Promise<ParsedStoryboard> {
    const answer = asRecord(await this.requestJson('POST', '/api/vq/storyboard-videos', scope, { text }))
    const error = trimmedText(answer.error)
    if (error) throw new Error(error)
    const videos = [...asList(answer.videos)]
    if (!videos.length) throw new Error('自动分镜未返回有效视频片段')
    return { videos, warnings: trimmedList(answer.warnings) }
  }

  bootstrap(input: unknown): Promise<CanvasBootstrapResult> {
    const { bootstrapPath = '/api/vq/bootstrap' } = this.#options.backend
    const schemas = [vqCanvasBootstrapRequestSchema, vqCanvasBootstrapResultSchema] as const
    return this.#postInScope('bootstrap', bootstrapPath, input, ...schemas)
  }

  submitTask(input: unknown): Promise<CanvasTaskResult> {
    const { taskPath = '/api/vq/tasks' } = this.#options.backend
    return this.#postInScope('task', taskPath, input, vqCanvasTaskRequestSchema, vqCanvasTaskResultSchema)
  }

  async #postInScope<Result extends InScope>(
    label: string,
    path: string,
    input: unknown,
    requestSchema: z.ZodType<InScope>,
    resultSchema: z.ZodType<Result>,
  ): Promise<Result> {
    const request = requestSchema.parse(input)
    assertVqCanvasScope(request.scope, this.#getRunning().session.scope, `${label} scope`)
    const result = resultSchema.parse(await this.requestJson('POST', path, request.scope, request))
    assertVqCanvasScope(result.scope, request.scope, `${label} result scope`)
    return result
  }

  #getRunning(): RunningBackend {
    if (!this.#running) throw new Error('砚舟画布 canvas session is not open')
    return this.#running
  }

  #serves({ scope, mode }: VqCanvasSession, request: CanvasOpenRequest): boolean {
    const isSamePlace =
      this.#options.sessionScope === 'project'
        ? scope.projectId === request.scope.projectId
        : canvasScopeKey(scope) === canvasScopeKey(request.scope)
    return isSamePlace && mode === request.mode
  }

  async #openNew(request: CanvasOpenRequest): Promise<VqCanvasSession> {
    if (this.#running) await this.#end(this.#running)
    try {
      return await this.#startBackend(request)
    } catch (error) {
      this.#setState('error', { message: getErrorMessage(error) })
      throw error
    }
  }

  async #startBackend(request: CanvasOpenRequest): Promise<VqCanvasSession> {
    const { backend: options, tokenFactory = randomToken, sessionIdFactory = randomUUID, now } = this.#options
    const start = { request, token: tokenFactory(), sessionId: sessionIdFactory().trim() }
    if (!start.sessionId) throw new Error('砚舟画布 session id is empty')
    const prepared = await this.#options.backendEnvironmentFactory?.(start)
    this.#assertStillWanted()

    const backend = (this.#options.processFactory ?? defaultProcessFactory)(backendCommand(options, start, prepared))
    this.#openingProcess = backend
    const place = { sessionId: start.sessionId, scope: request.scope }
    this.#setState('starting', place)
    this.#emit({ type: 'diagnostic', state: 'starting', ...place, message: '砚舟画布 backend process started' })
    const listeners = [
      backend.onStderr?.((text) => this.#options.onBackendStderr?.(text)),
      // Output that nobody reads would fill the pipe and stop the backend.
      backend.onStdout(() => {}),
      backend.onError((error) => this.#onBackendError(backend, error)),
    ]
    const unlisten = () => {
      for (const removeListener of listeners) removeListener?.()
    }
    try {
      const ready = await this.#waitUntilReady(backend)
      listeners.push(backend.onExit((...exit) => this.#onBackendExit(backend, exit)))
      const session = describeSession(start, ready, now?.() ?? new Date())
      this.#running = { session, token: start.token, origins: requestOrigins(ready), process: backend, unlisten }
      this.#setState('running', place)
      await this.requestJson('GET', options.healthPath ?? '/health', request.scope)
      this.#assertStillWanted()
      return structuredClone(session)
    } catch (error) {
      // First, so that its end is not taken for a loss.
      this.#running = undefined
      await backend.terminate().catch(() => {})
      unlisten()
      throw error
    } finally {
      this.#openingProcess = undefined
    }
  }

  #assertStillWanted(): void {
    if (this.#closing) throw new Error('砚舟画布 canvas open cancelled')
  }

  async #waitUntilReady(backend: CanvasProcess): Promise<BackendReady> {
    const { expectedVersion, startupTimeoutMs = VQ_CANVAS_BACKEND_STARTUP_TIMEOUT_MS } = this.#options.backend
    const ready = await waitForBackendReady(backend, startupTimeoutMs)
    this.#assertStillWanted()
    if (expectedVersion && ready.version !== expectedVersion) {
      const versions = `expected ${expectedVersion}, got ${ready.version}`
      throw new Error(`砚舟画布 backend version mismatch: ${versions}`)
    }
    return ready
  }

  #onBackendError(backend: CanvasProcess, error: Error): void {
    const lost = this.#takeLost(backend)
    if (!lost) return
    const message = getErrorMessage(error)
    this.#reportLoss(lost, message, message)
    void backend
      .terminate()
      .catch(() => {})
      .then(lost.unlisten)
  }

  #onBackendExit(backend: CanvasProcess, exit: ProcessExit): void {
    const lost = this.#takeLost(backend)
    if (!lost) return
    lost.unlisten()
    const [code] = exit
    this.#reportLoss(lost, `砚舟画布 backend exited (${exitText(exit)})`, `backend exited (${code ?? 'unknown'})`)
  }

  /** Nothing when the process was replaced, or is meant to end. */
  #takeLost(backend: CanvasProcess): RunningBackend | undefined {
    const running = this.#running
    if (running?.process !== backend || this.#closing) return undefined
    this.#running = undefined
    return running
  }

  #reportLoss({ session }: RunningBackend, reason: string, message: string): void {
    this.#setState('error', { message: reason })
    this.#emit({ type: 'backend-exit', state: 'error', sessionId: session.sessionId, message })
  }

  async #closeNow(): Promise<void> {
    if (this.#opening) {
      await this.#openingProcess?.terminate().catch(() => {})
      await this.#opening.catch(() => {})
    }
    if (this.#running) await this.#end(this.#running)
    else this.#setState('stopped')
  }

  async #end({ session, process: backend, unlisten }: RunningBackend): Promise<void> {
    const { sessionId, scope } = session
    this.#running = undefined
    this.#setState('closing', { sessionId, scope })
    await backend.terminate().catch(() => {})
    unlisten()
    this.#setState('stopped', { sessionId, scope })
  }

  #setState(state: CanvasHostState, details: StateDetails = {}): void {
    this.#state = state
    this.#emit({ type: 'state', state, ...details })
  }

  #emit(event: VqCanvasEvent): void {
    this.#options.onEvent?.(event)
  }
}
