import { holdPayer } from '@renderer/store/account-resets'
import { TASK_STOPPED } from '@shared/ai/task-stopped'
import { deferred } from '@shared/async/waits'

/** Stops work that consists of several requests. Stopping a parent stops its children too. */
export interface AiTaskCancellation {
  readonly canceled: boolean
  /** Resolves when it is stopped. */
  readonly stopped: Promise<void>
  throwIfCanceled(): void
  /** Called before each order. It also fails once another account or team would pay for the rest of the work. */
  admitOrder(): void
  /** Answers the function that releases the request again. */
  track(requestId: string): () => void
  cancel(): void
}

export function createAiTaskCancellation(
  cancelRequest: (requestId: string) => Promise<unknown>,
  parent?: AiTaskCancellation,
): AiTaskCancellation {
  const requestIds = new Set<string>()
  const assertSamePayer = holdPayer()
  const stop = deferred()
  let isCanceled = false

  const token: AiTaskCancellation = {
    get canceled() {
      return isCanceled || parent?.canceled === true
    },
    stopped: parent ? Promise.race([stop.promise, parent.stopped]) : stop.promise,
    throwIfCanceled() {
      if (token.canceled) throw new Error(TASK_STOPPED)
    },
    admitOrder() {
      token.throwIfCanceled()
      parent?.admitOrder()
      assertSamePayer()
    },
    track(requestId) {
      token.throwIfCanceled()
      const releaseInParent = parent?.track(requestId)
      requestIds.add(requestId)
      return () => {
        requestIds.delete(requestId)
        releaseInParent?.()
      }
    },
    cancel() {
      if (isCanceled) return
      isCanceled = true
      stop.resolve()
      for (const requestId of requestIds)
        cancelRequest(requestId).catch((error) => console.error('[aiTasks] cancel request failed:', error))
    },
  }
  return token
}
