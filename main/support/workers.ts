import { basename } from 'node:path'
import { parentPort, Worker, type WorkerOptions } from 'node:worker_threads'
import { type Deferred, deferred } from '@shared/async/waits'
import { errorCode, errorMessage } from '@shared/values'

/**
 * Starts the script `main/<script>.ts`, whose name ends in "-worker". The build puts every such script beside the
 * host's own file; unit tests run its source.
 */
export function startWorker(script: `${string}-worker`, options: WorkerOptions = {}): Worker {
  const here = import.meta.url
  if (!here.endsWith('.ts')) return new Worker(new URL(`${basename(script)}.js`, here), options)
  const source = JSON.stringify(new URL(`../${script}.ts`, here).href)
  return new Worker(`import('tsx/esm/api').then((tsx) => (tsx.register(), import(${source})))`, {
    ...options,
    eval: true,
  })
}

type Operations<T> = { [Name in keyof T]: (...args: never[]) => unknown }

interface WorkerRequest {
  id: number
  name: string
  args: unknown[]
}

type WorkerReply =
  { id: number; success: true; result: unknown } | { id: number; success: false; error: string; code: string }

/** The worker ended before it answered; whether the call took effect is not known. */
export class WorkerExitError extends Error {
  readonly code = 'WORKER_EXITED'
}

/** A worker thread, or anything else that passes messages and can end. */
export interface WorkerLike {
  postMessage(request: WorkerRequest): void
  on(event: 'message', listener: (reply: WorkerReply) => void): unknown
  on(event: 'error', listener: (error: Error) => void): unknown
  on(event: 'exit', listener: (code: number) => void): unknown
  terminate(): unknown
}

export interface WorkerClient<Api extends Operations<Api>> {
  call<Name extends keyof Api & string>(
    name: Name,
    ...args: Parameters<Api[Name]>
  ): Promise<Awaited<ReturnType<Api[Name]>>>
  /** Ends the worker at once; pending calls are rejected. */
  stop(): Promise<void>
}

/** Starts its worker at the first call, and again after it has ended. */
export function createWorkerClient<Api extends Operations<Api>>(start: () => WorkerLike): WorkerClient<Api> {
  let running: { worker: WorkerLike; pending: Map<number, Deferred<unknown>> } | undefined
  let lastId = 0

  function connect() {
    const connection = { worker: start(), pending: new Map<number, Deferred<unknown>>() }
    const { worker, pending } = connection
    const ended = (reason: string) => {
      if (running === connection) running = undefined
      for (const call of pending.values()) call.reject(new WorkerExitError(`后台任务意外结束：${reason}`))
      pending.clear()
    }
    worker.on('message', (reply) => {
      const call = pending.get(reply.id)
      pending.delete(reply.id)
      if (reply.success) call?.resolve(reply.result)
      else call?.reject(Object.assign(new Error(reply.error), { code: reply.code }))
    })
    worker.on('error', (error) => ended(error.message))
    worker.on('exit', (code) => ended(`退出码 ${code}`))
    return connection
  }

  return {
    call(name, ...args) {
      running ??= connect()
      const call = deferred<unknown>()
      const id = ++lastId
      running.worker.postMessage({ id, name, args })
      running.pending.set(id, call)
      return call.promise as Promise<never>
    },
    async stop() {
      const worker = running?.worker
      running = undefined
      await worker?.terminate()
    },
  }
}

/** The worker's side of `createWorkerClient`. */
export function serveWorker<Api extends Operations<Api>>(operations: Api): void {
  const port = parentPort
  if (!port) throw new Error('serveWorker runs in a worker thread only')
  port.on('message', async ({ id, name, args }: WorkerRequest) => {
    try {
      const result: unknown = await Reflect.apply(operations[name as keyof Api], operations, args)
      port.postMessage({ id, success: true, result } satisfies WorkerReply)
    } catch (error) {
      port.postMessage({ id, success: false, error: errorMessage(error), code: errorCode(error) } satisfies WorkerReply)
    }
  })
}
