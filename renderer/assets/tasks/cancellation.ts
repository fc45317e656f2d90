import { accountResets, payerChanges } from '@renderer/store/account-resets'
import { TASK_STOPPED } from '@shared/ai/task-stopped'
import { deferred } from '@shared/async/waits'
import { PAYER_CHANGED } from '@shared/cloud/scope'

let payers = 0
for (const changes of [payerChanges, accountResets]) changes.add(() => payers++)

/** Stops work that consists of several requests. Stopping a parent stops its children too. */
export interface AiTaskCancellation {
  readonly canceled: boolean
  /** Resolves when it is stopped. */
  readonly stopped: Promise<void>
  throwIfCanceled(): void
  /** Who has begun the work, and pays for all of it. */
  readonly payer: number
  /** Sends one order, unless somebody else would pay for it by now. What comes after a stop is not taken. */
  order<Answer>(request: () => Promise<Answer>): Promise<Answer>
  /** Answers the function that releases the request again. */
  track(requestId: string): () => void
  cancel(): void
}

export function createAiTaskCancellation(
  cancelRequest: (requestId: string) => Promise<unknown>,
  parent?: AiTaskCancellation,
): AiTaskCancellation {
  const requestIds = new Set<string>()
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
    payer: parent?.payer ?? payers,
    async order(request) {
      token.throwIfCanceled()
      if (token.payer !== payers) throw new Error(PAYER_CHANGED)
      const answer = await request()
      token.throwIfCanceled()
      return answer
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
