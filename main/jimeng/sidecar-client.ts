import { randomUUID } from 'node:crypto'
import { startUtilityProcess, type UtilityProcess } from '@main/support/utility-process'
import { type Deferred, deferred, delay, withTimeLimit } from '@shared/async/waits'
import { NO_SESSION } from '@shared/jimeng/status'
import type { AnswerOf, FromSidecar, JimengTaskEvent, SidecarOrder, SidecarRequest, ToSidecar } from './protocol'

const REQUEST_TIMEOUT_MS = 120_000
const START_CHECK_MS = 500
const SHUTDOWN_TIMEOUT_MS = 5000

export type SidecarProcess = UtilityProcess<ToSidecar, FromSidecar>

const startSidecarProcess = (env: NodeJS.ProcessEnv): SidecarProcess =>
  startUtilityProcess('jimeng/sidecar/jimeng-utility', '即梦本地', env)

export interface SidecarClientOptions {
  readSessionId(): Promise<string | null>
  ffprobePath?: string
  startProcess?: typeof startSidecarProcess
  onTaskEvent(event: JimengTaskEvent): void
  /** The sidecar runs, and was not there before. */
  onStart(): void
  /** It ended without having been told to. */
  onCrash(): void
}

/** The one child process that talks to the service. It runs from the first need, never without a SessionID. */
export function createSidecarClient(options: SidecarClientOptions) {
  const { readSessionId, ffprobePath, startProcess = startSidecarProcess, onTaskEvent, onStart, onCrash } = options
  const pending = new Map<string, Deferred<unknown>>()
  let child: SidecarProcess | undefined
  /** Heard until it has ended: the record id of a paid video may come in its last moment. */
  let heard: SidecarProcess | undefined
  let starting: Promise<void> | undefined
  let isOver = false

  function failPending(message: string): void {
    for (const answer of pending.values()) answer.reject(new Error(message))
    pending.clear()
  }

  function receive(message: FromSidecar): void {
    if (message.type === 'task-event') {
      onTaskEvent(message)
      return
    }
    const answer = pending.get(message.requestId)
    pending.delete(message.requestId)
    if (message.success) answer?.resolve(message)
    else answer?.reject(new Error(message.error || 'Sidecar 请求失败'))
  }

  async function launch(): Promise<void> {
    const sessionId = await readSessionId()
    if (!sessionId) throw new Error(NO_SESSION)
    if (isOver) throw new Error('SIDECAR_SHUTDOWN')
    const started = startProcess({
      NODE_NO_WARNINGS: '1',
      JIMENG_LOCAL_SESSION_ID: sessionId,
      JIMENG_LOCAL_FFPROBE: ffprobePath || process.env.JIMENG_LOCAL_FFPROBE || 'ffprobe',
    })
    child = heard = started
    started.onMessage((message) => started === heard && receive(message))
    void started.exited.then((reason) => {
      if (started !== child) return
      child = heard = undefined
      failPending(`Sidecar 退出 (code=${reason})`)
      onCrash()
    })
    await Promise.race([delay(START_CHECK_MS), started.exited])
    if (started !== child) throw new Error('Sidecar 启动失败')
    onStart()
  }

  function post(message: SidecarRequest | SidecarOrder): string {
    const requestId = randomUUID()
    child?.send({ ...message, requestId })
    return requestId
  }

  return {
    isRunning: () => child !== undefined,
    async start(): Promise<void> {
      if (child && !starting) return
      starting ??= launch().finally(() => {
        starting = undefined
      })
      await starting
    },
    async send<Request extends SidecarRequest>(request: Request): Promise<AnswerOf<Request>> {
      if (!child) throw new Error('SIDECAR_NOT_RUNNING')
      const answer = deferred<unknown>()
      const requestId = post(request)
      pending.set(requestId, answer)
      const late = () => new Error(`Sidecar 请求超时: ${request.type}`)
      return withTimeLimit(answer.promise, REQUEST_TIMEOUT_MS, late).finally(() =>
        pending.delete(requestId),
      ) as Promise<AnswerOf<Request>>
    },
    /** Nothing answers these. */
    order: (order: SidecarOrder) => void post(order),
    /** Lets the sidecar end, for 5 seconds. */
    async stop(): Promise<void> {
      await starting?.catch(() => {})
      const stopped = child
      if (!stopped) return
      failPending('SIDECAR_SHUTDOWN')
      post({ type: 'shutdown' })
      // From here on its exit is no crash.
      child = undefined
      await withTimeLimit(stopped.exited, SHUTDOWN_TIMEOUT_MS, () => new Error('late')).catch(stopped.kill)
      heard = undefined
    },
    /** For good: the program ends. */
    kill(): void {
      isOver = true
      child?.kill()
      child = heard = undefined
    },
  }
}
