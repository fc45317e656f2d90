import { AiTaskError } from '@main/ai/runner/task-run'
import type { AiService } from '@main/ai/service'
import { createLinePause } from '@shared/ai/line-pause'
import type { AiResultOf } from '@shared/ai/tasks/table'
import type { AiSettingsInput, AiTaskResult } from '@shared/ai/types'
import type { AskAi, MarketTask } from './analysis'

/** The kind's handler has read the model's reply into this shape. */
const resultOf = <Kind extends MarketTask>(result: AiTaskResult) => result as AiResultOf<Kind>

/**
 * Whatever a task has cost goes into the project's call log. While the line is down, a task waits: a book that fails
 * loses the chapters that were paid for. `tell` hears of the wait.
 */
export function createAskWith(ai: Pick<AiService, 'runAiTask' | 'recordRun'>) {
  return (settings: AiSettingsInput, signal: AbortSignal, tell: (isWaiting: boolean) => void): AskAi => {
    const line = createLinePause((notice) => tell(notice !== undefined))
    const repeating = { isStopped: () => signal.aborted }

    async function ask<Kind extends MarketTask>(task: Kind, context: object): Promise<AiResultOf<Kind>> {
      try {
        const request = { task, settings: { ...settings }, context: { ...context } }
        const { result, meta } = await ai.runAiTask(request, undefined, signal)
        ai.recordRun(meta)
        return resultOf<Kind>(result)
      } catch (error) {
        signal.throwIfAborted()
        if (error instanceof AiTaskError) ai.recordRun(error.aiRunMeta)
        throw error
      }
    }

    return (task, context) =>
      line
        .repeat(() => ask(task, context), repeating)
        .catch((error) => {
          signal.throwIfAborted()
          throw error
        })
  }
}
