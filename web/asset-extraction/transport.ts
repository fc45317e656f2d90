import { type Deferred, deferred } from '@shared/async/waits'
import { slicesOf } from '@shared/values'
import type { WorkerAnswer, WorkerRequest } from './commands'

/** A whole novel in one message would hold the page up. */
const CHAPTERS_PER_MESSAGE = 50

export interface ExtractionTransport {
  request(input: WorkerRequest): Promise<WorkerAnswer>
  close(error: Error): void
}

/** The same commands on the page's own thread. */
function createInThreadTransport(): ExtractionTransport {
  let loading: Promise<(input: WorkerRequest) => WorkerAnswer> | undefined
  return {
    async request(input) {
      loading ??= import('./handler').then(({ createExtractionWorkerHandler }) => createExtractionWorkerHandler())
      return (await loading)(input)
    },
    close() {},
  }
}

function startWorker(): Worker | undefined {
  if (typeof Worker === 'undefined') return undefined
  try {
    return new Worker(new URL('./assetExtraction.worker.ts', import.meta.url), { type: 'module' })
  } catch (error) {
    if (typeof window === 'undefined') return undefined
    throw error
  }
}

/** `onFailure` hears of a worker that has died, with all that it held. */
export function createExtractionTransport(onFailure: (error: Error) => void): ExtractionTransport {
  const worker = startWorker()
  if (!worker) return createInThreadTransport()
  const waiting = new Map<number, Deferred<WorkerAnswer>>()
  let lastId = 0
  let closedBy: Error | undefined

  function close(error: Error): void {
    if (closedBy) return
    closedBy = error
    worker?.terminate()
    for (const answer of waiting.values()) answer.reject(error)
    waiting.clear()
  }

  function fail(message: string): void {
    if (closedBy) return
    const error = new Error(message)
    close(error)
    onFailure(error)
  }

  worker.onmessage = ({ data: { id, ...answer } }) => {
    waiting.get(id)?.resolve(answer)
    waiting.delete(id)
  }
  worker.onerror = () => fail('提取 Worker 运行失败')
  worker.onmessageerror = () => fail('提取 Worker 消息读取失败')

  async function post(id: number, message: Partial<WorkerRequest>): Promise<WorkerAnswer> {
    if (closedBy) throw closedBy
    worker?.postMessage({ id, ...message })
    const answer = deferred<WorkerAnswer>()
    waiting.set(id, answer)
    return answer.promise
  }

  return {
    async request({ command, chapters }) {
      const id = ++lastId
      const slices = chapters && slicesOf(chapters, CHAPTERS_PER_MESSAGE)
      const last = slices && (slices.pop() ?? [])
      for (const slice of slices ?? []) await post(id, { chapters: slice })
      return post(id, { command, chapters: last })
    },
    close,
  }
}
