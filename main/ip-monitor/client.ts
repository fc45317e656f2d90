import type { Worker } from 'node:worker_threads'
import { logError } from '@main/support/log-error'
import { startWorker } from '@main/support/workers'
import { type Deferred, deferred } from '@shared/async/waits'
import type { IpMonitorProgress } from '@shared/ip-monitor/report'
import { errorMessage } from '@shared/values'
import type {
  IpCommandMessage,
  IpFetchResult,
  IpWorkerCommand,
  IpWorkerCommands,
  IpWorkerData,
  IpWorkerMessage,
} from './messages'

interface IpWorkerClientOptions {
  /** Asked at every start of a worker; may throw, which fails the request. */
  workerData(): IpWorkerData
  onProgress(progress: IpMonitorProgress): void
  /** Answers the text of a page of the site's list. */
  readPage(url: string): Promise<string>
  /** What every pending request fails with when the worker ends. */
  exitMessage: string
  onExit?(): void
  /** How long a command may take before the worker is ended. */
  limitMs?(command: IpWorkerCommand): number
}

/** Starts the monitor's worker at the first request, and again after it has ended. */
export function createIpWorkerClient(options: IpWorkerClientOptions) {
  const { onProgress, readPage, exitMessage, onExit, limitMs } = options
  const pending = new Map<number, Deferred<never>>()
  let worker: Worker | undefined
  let lastId = 0
  let stopping = false

  async function answerFetch(asking: Worker, id: number, url: string): Promise<void> {
    const result: IpFetchResult = await readPage(url).then(
      (text) => ({ type: 'fetch-result', id, text }),
      (error) => ({ type: 'fetch-result', id, error: errorMessage(error, '源站读取失败') }),
    )
    asking.postMessage(result)
  }

  function connect(): Worker {
    const started = startWorker('ip-monitor/ip-monitor-worker', { workerData: options.workerData() })

    function ended(): void {
      if (worker !== started) return
      worker = undefined
      for (const request of pending.values()) request.reject(new Error(exitMessage))
      pending.clear()
      onExit?.()
    }

    started.on('message', (message: IpWorkerMessage) => {
      if (worker !== started) return
      if (message.type === 'progress') onProgress(message.progress)
      else if (message.type === 'fetch') void answerFetch(started, message.id, message.url)
      else if (message.type === undefined) {
        const request = pending.get(message.id)
        pending.delete(message.id)
        if (message.success) request?.resolve(message.result as never)
        else request?.reject(new Error(message.error))
      }
    })
    started.on('error', (error) => {
      logError('[ip-monitor] worker failed:', error)
      ended()
    })
    started.on('exit', ended)
    return started
  }

  return {
    async request<Command extends IpWorkerCommand>(
      command: Command,
      ...[payload]: undefined extends IpWorkerCommands[Command][0] ? [] : [payload: IpWorkerCommands[Command][0]]
    ): Promise<IpWorkerCommands[Command][1]> {
      if (stopping) throw new Error('应用正在关闭')
      worker ??= connect()
      const asked = worker
      const id = ++lastId
      // It throws for what cannot be sent, and then nobody waits for an answer.
      asked.postMessage({ id, command, payload } satisfies IpCommandMessage)
      const answer = deferred<never>()
      pending.set(id, answer)
      const limit = limitMs?.(command)
      const timer = limit && setTimeout(() => void asked.terminate(), limit)
      return answer.promise.finally(() => clearTimeout(timer))
    },
    /** Ends the worker at once, for good. */
    async stop(): Promise<void> {
      stopping = true
      await worker?.terminate()
    },
  }
}
