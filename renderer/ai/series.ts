// Paid orders for many items. Whoever writes one gives the items, their order and the words. The rest is the same for all:
// the author sees how far it is and can stop it; it waits while the line is down, ends when another account or team would
// pay for the rest, and is named when the studio is closed over it.
import type { AppStore } from '@renderer/store'
import type { AiTaskInput } from '@renderer/store/ai-tasks'
import { createLinePause, ITEM_PATIENCE_MS } from '@shared/ai/line-pause'
import { runConcurrent } from '@shared/async/run-concurrent'
import { errorMessage } from '@shared/values'
import { AiCanceledError } from './client'

type SeriesStore = Pick<
  AppStore,
  'registerManualTask' | 'updateAiTaskProgress' | 'updateAiTaskDescription' | 'finalizeManualTask'
>

interface SeriesTask extends Omit<AiTaskInput, 'progress' | 'isBatch'> {
  total: number
  /** Hears why the series waits, and nothing once it goes on. */
  tell?(notice?: string): void
}

export interface Series {
  /** Aborts when it is stopped, for whatever reason. Of what is under way, the answer can still be taken. */
  signal: AbortSignal
  /** Sends one order when the line is up, and again where that is free, for as long as the others can wait for it. */
  order<Result>(request: () => Promise<Result>, patienceMs?: number): Promise<Result>
  /** Does one item, with any number of orders. Answers nothing when it did not begin any more. */
  step<Result>(work: () => Promise<Result>): Promise<Result | undefined>
  /** A step for each, as many at a time as there are lanes. A failure that escapes ends the series. */
  each<Item>(items: readonly Item[], lanes: number, work: (item: Item) => Promise<unknown>): Promise<void>
}

/** Whoever has failures to tell ends the entry once more, with his words. */
export async function runSeries<Result>(
  store: SeriesStore,
  { total, tell, ...task }: SeriesTask,
  work: (series: Series) => Promise<Result>,
): Promise<Result> {
  const { key, description = '' } = task
  const stopping = new AbortController()
  const { signal } = stopping
  const isStopped = () => signal.aborted
  const line = createLinePause((notice) => {
    store.updateAiTaskDescription(key, notice ?? description)
    tell?.(notice)
  })
  let completed = 0

  async function order<Result>(request: () => Promise<Result>, patienceMs = ITEM_PATIENCE_MS): Promise<Result> {
    await line.untilUp(isStopped)
    signal.throwIfAborted()
    return line.repeat(request, { isStopped, patienceMs })
  }

  async function step<Result>(item: () => Promise<Result>): Promise<Result | undefined> {
    await line.untilUp(isStopped)
    if (signal.aborted) return undefined
    const result = await item()
    store.updateAiTaskProgress(key, { completed: ++completed, total })
    return result
  }

  const each: Series['each'] = (items, lanes, make) =>
    runConcurrent(items, lanes, (item) => step(() => make(item)), isStopped)

  store.registerManualTask({
    timeoutMs: 0,
    ...task,
    progress: { completed, total },
    isBatch: true,
    onCancel(reason) {
      stopping.abort(new AiCanceledError())
      return task.onCancel?.(reason)
    },
  })
  try {
    const result = await work({ signal, order, step, each })
    store.finalizeManualTask(key, 'done')
    return result
  } catch (error) {
    store.finalizeManualTask(key, 'error', errorMessage(error))
    throw error
  }
}
