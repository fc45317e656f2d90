import { useAppStore } from '@renderer/store'
import type { AiTaskInput } from '@renderer/store/ai-tasks'
import type { AiResultOf, TypedTaskKind } from '@shared/ai/tasks/table'
import { type AiAnswer, AiCanceledError, type AiRequest, requestAi } from './client'
import { hearSignsOfLife } from './signs-of-life'

export interface TrackedRun {
  clientTaskId: string
  /** Aborts on `store.cancelAiTask(key)`, which the strip's stop button calls, and at the time limit. */
  signal: AbortSignal
}

/** Runs work of any number of requests or streams as one task that the author sees and can stop. */
export function trackAi<Result>(input: AiTaskInput, work: (run: TrackedRun) => Promise<Result>): Promise<Result> {
  const controller = new AbortController()
  const onCancel = (reason?: string) => {
    controller.abort(new AiCanceledError())
    return input.onCancel?.(reason)
  }
  return useAppStore().runTrackedAiTask({ ...input, onCancel }, ({ clientTaskId, noteSign }) => {
    hearSignsOfLife(controller.signal, noteSign)
    return work({ clientTaskId, signal: controller.signal })
  })
}

/** One request as one task. */
export function requestTrackedAi<Kind extends TypedTaskKind>(
  input: AiTaskInput,
  request: AiRequest<Kind>,
): Promise<AiAnswer<AiResultOf<Kind>>> {
  return trackAi({ ...input, isOneOrder: true }, (run) => requestAi({ clientKey: input.key, ...request }, run))
}
