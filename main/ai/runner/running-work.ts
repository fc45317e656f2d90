import { withOnePayer } from '@main/cloud/payer'
import { abortError, quitError, TASK_STOPPED } from '@main/support/stop-reasons'
import type { AiTaskPayload } from '@shared/ai/types'
import { errorCode, errorMessage } from '@shared/values'

export type RunningWork = ReturnType<typeof createRunningWork>

/** All AI work that runs now, each at one payer's expense. What has an id can be canceled by it, and everything ends at quit. */
export function createRunningWork() {
  const running = new Map<AbortController, Promise<unknown>>()
  const activeAiTasks = new Map<string, AbortController>()
  /** What is ordered now, with the window that waits for it. */
  const orders = new Map<string, string>()

  /** A later run takes the id over from an earlier one. */
  async function run<T>(work: (signal: AbortSignal) => Promise<T>, id = '', controller = new AbortController()) {
    if (id) activeAiTasks.set(id, controller)
    const result = Promise.resolve().then(() => withOnePayer(() => work(controller.signal)))
    running.set(controller, result)
    try {
      return await result
    } finally {
      running.delete(controller)
      if (activeAiTasks.get(id) === controller) activeAiTasks.delete(id)
    }
  }

  function abortAll(): void {
    for (const controller of running.keys()) controller.abort(quitError())
  }

  return {
    run,
    /** Two windows that order the same at the same time would both pay. */
    async orderOnce<T>({ task, context }: AiTaskPayload, windowId: string, send: () => Promise<T>): Promise<T> {
      const order = JSON.stringify([task, context])
      if ((orders.get(order) ?? windowId) !== windowId) throw new Error('另一个窗口正在生成同样的内容，请等它完成')
      try {
        orders.set(order, windowId)
        return await send()
      } finally {
        orders.delete(order)
      }
    },
    abortAll,
    /** False when nothing runs under this id. */
    cancel(id: string): boolean {
      const controller = activeAiTasks.get(id)
      controller?.abort(abortError(TASK_STOPPED))
      return controller !== undefined
    },
    /** For jobs that answer an envelope themselves. */
    withCancellableAiTask<Answer>(requestId: string | undefined, job: (signal: AbortSignal) => Promise<Answer>) {
      return run(async (signal) => {
        try {
          return await job(signal)
        } catch (error) {
          const code = errorCode(error)
          const text = signal.aborted ? TASK_STOPPED : errorMessage(error, String(error))
          return { success: false as const, error: text, ...(code && { code }) }
        }
      }, requestId)
    },
    /** Resolves when everything has ended, and so has left its record. */
    async stopAll(): Promise<void> {
      abortAll()
      await Promise.allSettled(running.values())
    },
  }
}
