import { randomUUID } from 'node:crypto'
import type { Worker } from 'node:worker_threads'
import { startWorker } from '@main/support/workers'
import { type Deferred, deferred } from '@shared/async/waits'
import {
  MAX_WORKSPACE_MUTATION_BATCH_SIZE,
  type WorkspaceMutation,
  type WorkspaceMutationReceipt,
} from '@shared/mutations/types'
import type { BatchAnswer, BatchRequest, WorkerMessage } from './protocol'

const COALESCING_MS = 25
const RESTART_DELAY_MS = 25
const MAX_ATTEMPTS = 3
const TEXT_IS_KEPT = '数据仍保留在页面中，请重试保存'

interface Request {
  mutations: WorkspaceMutation[]
  answer: Deferred<WorkspaceMutationReceipt>
  /** The failures of the worker that it has been through. */
  attempts: number
}

/** One batch of a project is under way at a time, so an older text can never land after a newer one. */
interface Lane {
  queued: Request[]
  timer?: NodeJS.Timeout
  inFlight?: { id: string; requests: Request[] }
}

export function startPersistenceWorker(dbPath: string): Worker {
  return startWorker('workspace/mutations/workspace-persistence-worker', { workerData: { dbPath } })
}

/** Counts a failure against each request, rejects those that have had enough and answers the others. */
function survivors(requests: Request[], refusal: string): Request[] {
  for (const request of requests) if (++request.attempts > MAX_ATTEMPTS) request.answer.reject(new Error(refusal))
  return requests.filter(({ attempts }) => attempts <= MAX_ATTEMPTS)
}

function takeBatch(queued: Request[]): Request[] {
  let size = 0
  const overflow = queued.findIndex(({ mutations }) => (size += mutations.length) > MAX_WORKSPACE_MUTATION_BATCH_SIZE)
  return queued.splice(0, overflow < 0 ? queued.length : Math.max(1, overflow))
}

/** Hands batches to the persistence worker, which it starts on first use and again whenever it has ended. */
export class WorkspaceMutationWorkerClient {
  private readonly lanes = new Map<string, Lane>()
  private readonly unanswered = new Set<Promise<unknown>>()
  private readonly start: () => Worker
  private worker?: Worker
  private ready = false
  private stopped = false
  private lastWorkerError = ''

  constructor(start: () => Worker) {
    this.start = start
  }

  /** `mutations` is one validated batch. */
  mutate(mutations: WorkspaceMutation[]): Promise<WorkspaceMutationReceipt> {
    if (this.stopped) return Promise.reject(new Error('增量保存 Worker 已停止'))
    this.ensureWorker()
    const projectId = mutations[0]?.projectId ?? ''
    const lane = this.lanes.get(projectId) ?? { queued: [] }
    this.lanes.set(projectId, lane)
    const answer = deferred<WorkspaceMutationReceipt>()
    lane.queued.push({ mutations, answer, attempts: 0 })
    lane.timer ??= setTimeout(() => this.send(lane), COALESCING_MS).unref()

    const forget = () => this.unanswered.delete(answer.promise)
    this.unanswered.add(answer.promise)
    answer.promise.then(forget, forget)
    return answer.promise
  }

  /** Sends what is queued at once and resolves when nothing is queued or in flight. */
  async flush(): Promise<void> {
    while (this.unanswered.size > 0) {
      this.sendAll()
      await Promise.allSettled(this.unanswered)
    }
  }

  async close(): Promise<void> {
    await this.flush()
    await this.abort()
  }

  /** Ends the worker without waiting for it; whatever is unanswered is rejected. */
  async abort(): Promise<void> {
    const { worker } = this
    this.stopped = true
    this.worker = undefined
    this.rejectAll('增量保存 Worker 已停止')
    await worker?.terminate()
  }

  private ensureWorker(): void {
    if (this.worker || this.stopped) return
    const worker = this.start()
    this.worker = worker
    this.ready = false
    worker.on('message', (message: WorkerMessage) => this.worker === worker && this.receive(message))
    worker.on('error', (error) => (this.lastWorkerError = error.message))
    worker.on('exit', () => this.worker === worker && this.recover())
  }

  private sendAll(): void {
    for (const lane of this.lanes.values()) this.send(lane)
  }

  private send(lane: Lane): void {
    clearTimeout(lane.timer)
    lane.timer = undefined
    if (lane.queued.length === 0 || lane.inFlight) return
    this.ensureWorker()
    if (!this.worker || !this.ready) return
    const [id, requests] = [randomUUID(), takeBatch(lane.queued)]
    lane.inFlight = { id, requests }
    this.worker.postMessage({ id, mutations: requests.flatMap(({ mutations }) => mutations) } satisfies BatchRequest)
  }

  private receive(message: WorkerMessage): void {
    if (message.type === 'ready') {
      this.ready = true
      this.lastWorkerError = ''
      this.sendAll()
    } else if (message.type === 'startup-error') {
      this.lastWorkerError = message.error
      this.rejectAll(`增量保存暂时不可用，${TEXT_IS_KEPT}：${message.error}`)
    } else {
      this.settle(message)
    }
  }

  private settle(reply: BatchAnswer): void {
    const lane = [...this.lanes.values()].find(({ inFlight }) => inFlight?.id === reply.id)
    if (!lane?.inFlight) return
    for (const { mutations, answer } of lane.inFlight.requests) {
      const acknowledgedMutationIds = mutations.map(({ mutationId }) => mutationId)
      if (reply.success) answer.resolve({ ...reply.receipt, acknowledgedMutationIds })
      else answer.reject(Object.assign(new Error(reply.error), { code: reply.code }))
    }
    lane.inFlight = undefined
    this.send(lane)
  }

  /** A lost batch is sent again; when it had been committed, the log answers for it. */
  private recover(): void {
    const neverStarted = !this.ready
    const cause = this.lastWorkerError && `：${this.lastWorkerError}`
    this.worker = undefined
    this.ready = false
    for (const lane of this.lanes.values()) {
      if (neverStarted) lane.queued = survivors(lane.queued, `增量保存 Worker 无法启动，${TEXT_IS_KEPT}${cause}`)
      lane.queued.unshift(...survivors(lane.inFlight?.requests ?? [], `增量保存 Worker 连续异常，${TEXT_IS_KEPT}`))
      lane.inFlight = undefined
    }
    setTimeout(() => this.sendAll(), RESTART_DELAY_MS).unref()
  }

  private rejectAll(refusal: string): void {
    for (const lane of this.lanes.values()) {
      clearTimeout(lane.timer)
      for (const { answer } of [...(lane.inFlight?.requests ?? []), ...lane.queued]) answer.reject(new Error(refusal))
    }
    this.lanes.clear()
  }
}
