// Paid orders for many items. Whoever writes one gives the items, their order and the words. The rest is the same for all:
// the author sees how far it is and can stop it; it waits while the line is down, ends when another account or team would
// pay for the rest or its book is deleted, and is named when the studio is closed over it.
import { useAppStore } from '@renderer/store'
import type { AiTaskInput } from '@renderer/store/ai-tasks'
import { isFreeToRepeat } from '@shared/ai/fate'
import { createLinePause, ITEM_PATIENCE_MS } from '@shared/ai/line-pause'
import { runConcurrent } from '@shared/async/run-concurrent'
import { errorMessage } from '@shared/values'
import { AiCanceledError, isAiCanceled } from './client'

interface SeriesTask extends Omit<AiTaskInput, 'progress' | 'isBatch'> {
  /** Of all items, where `each` is not given them at once. */
  total?: number
  /** Hears why the series waits, and nothing once it goes on. */
  tell?(notice?: string): void
}

type Work<Item> = (item: Item) => Promise<unknown>
type NoteFailure<Item> = (error: unknown, item: Item) => void

function endSeries(error: unknown): void {
  throw error
}

export interface Series {
  /** Aborts when it is stopped, for whatever reason. Of what is under way, the answer can still be taken. */
  signal: AbortSignal
  /**
   * Sends one order when the line is up, and again where that is free, for as long as the others can wait for it. Whoever
   * stops it by itself does not want the next one either.
   */
  order<Result>(request: () => Promise<Result>, patienceMs?: number): Promise<Result>
  /**
   * Does one item, with any number of orders, and answers whether it was made. Whoever notes its failure has the others go
   * on. Without that, the series ends with it.
   */
  step<Item>(item: Item, work: Work<Item>, noteFailure?: NoteFailure<Item>): Promise<boolean>
  /** A step for each, as many at a time as there are lanes. */
  each<Item>(items: readonly Item[], lanes: number, work: Work<Item>, noteFailure?: NoteFailure<Item>): Promise<void>
}

/** Whoever has other words for how it went ends the entry once more. */
export async function runSeries<Result>(
  { total = 0, tell, ...task }: SeriesTask,
  work: (series: Series) => Promise<Result>,
): Promise<Result> {
  const store = useAppStore()
  const { key, label, description = '', projectId = store.selectedProjectId } = task
  if (store.isAiTaskRunning(key)) throw new Error(`“${label}”正在进行，请等它完成或先停止`)
  const stopping = new AbortController()
  const { signal } = stopping
  const line = createLinePause((notice) => {
    store.updateAiTaskDescription(key, notice ?? description)
    tell?.(notice)
  })
  const isThere = () => store.projects.some(({ id }) => id === projectId)
  const isOfProject = isThere()
  let made = 0
  let failed = 0
  let failure: unknown

  const tellProgress = (completed = made + failed) => store.updateAiTaskProgress(key, { completed, total })

  function isStopped(): boolean {
    if (isOfProject && !isThere()) store.cancelAiTask(key)
    return signal.aborted
  }

  async function order<Answer>(request: () => Promise<Answer>, patienceMs = ITEM_PATIENCE_MS): Promise<Answer> {
    const send = async () => {
      signal.throwIfAborted()
      return request()
    }
    try {
      return await line.repeat(send, { isStopped, patienceMs })
    } catch (error) {
      if (isAiCanceled(error)) store.cancelAiTask(key)
      throw signal.aborted && isFreeToRepeat(error) ? signal.reason : error
    }
  }

  const step: Series['step'] = async (item, make, noteFailure = endSeries) => {
    await line.untilUp(isStopped)
    if (isStopped()) return false
    try {
      await make(item)
      made++
      return true
    } catch (error) {
      if (isAiCanceled(error)) return false
      failed++
      failure = error
      noteFailure(error, item)
      return false
    } finally {
      tellProgress()
    }
  }

  const each: Series['each'] = (items, lanes, make, noteFailure) => {
    total = Math.max(total, made + items.length)
    tellProgress()
    return runConcurrent(items, lanes, (item) => step(item, make, noteFailure), isStopped)
  }

  store.registerManualTask({
    timeoutMs: 0,
    ...task,
    progress: { completed: made, total },
    isBatch: true,
    onCancel(reason) {
      stopping.abort(new AiCanceledError(undefined, reason))
      return task.onCancel?.(reason)
    },
  })
  try {
    return await work({ signal, order, step, each })
  } catch (error) {
    failure = error
    throw error
  } finally {
    if (failed > 0) tellProgress(made)
    store.finalizeManualTask(key, failure ? 'error' : 'done', failure ? errorMessage(failure) : undefined)
  }
}
