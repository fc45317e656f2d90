import { platformApi } from '@renderer/platform/api'
import type { AiTaskRun } from '@renderer/store/ai-tasks'
import { isFreeToRepeat } from '@shared/ai/fate'
import { TASK_STOPPED } from '@shared/ai/task-stopped'
import { createImageTaskKey, imageTaskKeyPrefix } from '@shared/assets/task-keys'
import { deferred } from '@shared/async/waits'
import type { ImageOwner } from '@shared/images/types'
import { errorMessage } from '@shared/values'
import { type AssetKit, isSameOwner } from '../kit'
import { type AiTaskCancellation, createAiTaskCancellation } from './cancellation'
import { holdPortrait, untilDrawnElsewhere } from './other-tabs'

interface ImageTaskEntry {
  owner: ImageOwner
  label: string
  description: string
  /** The error when the cause has no text. */
  failure: string
  /** By default a new image task key of the entity. */
  key?: string
  /** In the task list, for work that makes no picture. */
  taskKind?: string
  /** The token of the batch that the task belongs to. */
  parent?: AiTaskCancellation
  isStoppable?: boolean
  /** What tells it from other orders of its label for the same entity, such as the prompt. */
  order?: unknown
  /** It draws the entity itself, and is its first picture if there is none. */
  isPortrait?: boolean
  /** Instead, the entity gets one picture of all tasks with such a text at a time, and others are refused with it. */
  busy?: string
}

/** A second click must not pay for the same picture twice. Nothing was asked for, so nothing has failed. */
export class AlreadyOrdered extends Error {}

// Not a panel's: the work goes on when the panel is left, and still holds its entity when it is opened again.
const openOrders = new Map<string, { entry: ImageTaskEntry; ended: Promise<void> }>()

function takeOrder(entry: ImageTaskEntry): () => void {
  const { owner, label, description, order, busy, parent } = entry
  // A batch that draws everything anew wants another picture than the one that the editor has ordered.
  const what = busy ? [] : [label, description, order, Boolean(parent)]
  const key = JSON.stringify([owner.projectId, owner.entityId, ...what])
  if (openOrders.has(key)) throw new AlreadyOrdered(busy ?? '同样的内容正在生成，请稍候')
  const end = deferred()
  openOrders.set(key, { entry, ended: end.promise })
  return () => {
    openOrders.delete(key)
    end.resolve()
  }
}

/**
 * Whoever fills gaps waits for the pictures of `owner` that are on their way, also in another tab, and orders one only if
 * none has come.
 */
export async function untilDrawn({ store }: AssetKit, owner: ImageOwner, token: AiTaskCancellation): Promise<void> {
  const portraits = [...openOrders.values()].filter(({ entry }) => entry.isPortrait && isSameOwner(entry.owner, owner))
  await Promise.race([token.stopped, Promise.all(portraits.map(({ ended }) => ended))])
  if (await untilDrawnElsewhere(owner, token.stopped)) {
    const ids = [owner.entityId]
    await store.refreshProjectAssets(owner.projectId, { characters: ids, scenes: ids, props: ids })
  }
  token.throwIfCanceled()
}

export interface ImageTask {
  owner: ImageOwner
  /** Also the id of its requests. */
  key: string
  token: AiTaskCancellation
  failure: string
}

/**
 * Runs `work` as an entry of the task list. A task that was stopped fails with `TASK_STOPPED`, whatever else went wrong.
 * A text from `flawOf` ends the entry as an error although there is a result.
 */
export async function runImageTask<Result>(
  { store, kind, panel, recordOf }: AssetKit,
  entry: ImageTaskEntry,
  work: (task: ImageTask) => Promise<Result>,
  flawOf?: (result: Result) => string | undefined,
): Promise<Result> {
  const { owner, label, description, failure, isStoppable = true } = entry
  const key = entry.key ?? createImageTaskKey(kind, owner.entityId)
  const token = createAiTaskCancellation(platformApi.cancelAiTask, entry.parent)
  token.throwIfCanceled()
  const subject = recordOf(owner)?.name
  const closeOrder = takeOrder(entry)
  const releasePortrait = entry.isPortrait ? holdPortrait(owner) : undefined
  const release = token.track(key)
  const onCancel = isStoppable ? token.cancel : undefined
  store.registerManualTask({
    key,
    kind: entry.taskKind ?? 'cover',
    label,
    description,
    subject,
    panel,
    projectId: owner.projectId,
    // Each request has a limit of its own. An entry that gave up earlier would call a picture lost that still comes.
    timeoutMs: 0,
    isOneOrder: true,
    onCancel,
  })
  try {
    const result = await work({ owner, key, token, failure })
    const flaw = flawOf?.(result)
    store.finalizeManualTask(key, flaw ? 'error' : 'done', flaw)
    return result
  } catch (error) {
    const text = token.canceled ? TASK_STOPPED : errorMessage(error, failure)
    // A batch orders it again by itself once the line is up.
    const isPutOff = entry.parent && isFreeToRepeat(error)
    if (text === TASK_STOPPED || isPutOff) store.finalizeManualTask(key, 'canceled')
    else {
      store.finalizeManualTask(key, 'error', text)
      store.recoverImagesSoon()
    }
    throw new Error(text, { cause: error })
  } finally {
    release()
    releasePortrait?.()
    closeOrder()
  }
}

/** A task that was stopped needs no message. */
export function tellImageFailure({ message }: AssetKit, error: unknown, fallback?: string): void {
  if (error instanceof AlreadyOrdered) message.info(error.message)
  else if (!isStopped(error)) message.error(errorMessage(error, fallback))
}

export const isStopped = (error: unknown) => errorMessage(error) === TASK_STOPPED

/** The entity's image tasks that run or have just failed, the oldest first. */
export function imageRunsOf({ store, kind }: AssetKit, entityId: string): AiTaskRun[] {
  const prefix = imageTaskKeyPrefix(kind, entityId)
  return [...store.runningAiTasks, ...store.recentAiTasks.filter(({ stage }) => stage === 'error')]
    .filter(({ key }) => key.startsWith(prefix))
    .sort((a, b) => a.startedAt - b.startedAt)
}
