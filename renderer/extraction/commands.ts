import { platformApi } from '@renderer/platform/api'
import type { AppStore } from '@renderer/store'
import { deferred, delay } from '@shared/async/waits'
import {
  ASSET_EXTRACTION_LABELS,
  type AssetExtractionCommand,
  type AssetExtractionKey,
  type AssetExtractionView,
} from '@shared/extraction/view'
import { extractionProgressText } from './progress'

const POLL_MS = 750

export async function sendCommand(store: AppStore, command: AssetExtractionCommand, failure = '提取任务操作失败') {
  const settings = command.operation === 'get' ? undefined : { ...store.appSettings }
  const answer = await platformApi.assetExtraction({ command, settings })
  if (!answer.success) throw new Error(answer.error || failure)
  return answer.result ?? undefined
}

/**
 * Shows the run among the AI tasks until it stops, also when its panel has gone.
 * Resolves as soon as `begin` has set it going; `poll` reads its view.
 */
export function trackRun(
  store: AppStore,
  run: AssetExtractionKey,
  begin: () => Promise<AssetExtractionView | undefined>,
  poll: () => Promise<AssetExtractionView | undefined>,
): Promise<void> {
  const key = `resumable-extraction-${run.assetType}:${run.projectId}`
  const begun = deferred()

  async function follow(): Promise<void> {
    let view = await begin()
    begun.resolve()
    while (view?.status === 'running') {
      store.updateAiTaskProgress(key, { completed: view.success, total: view.total })
      store.updateAiTaskDescription(key, `${view.description} · ${extractionProgressText(view)}`)
      await delay(POLL_MS)
      view = await poll()
    }
    if (view?.error) throw new Error(view.error)
  }

  // The task of a run that has just stopped lasts until its next poll, and follows the new run if that comes first.
  if (store.isAiTaskRunning(key)) return begin().then(() => undefined)
  const task = {
    key,
    kind: 'other',
    label: `${ASSET_EXTRACTION_LABELS[run.assetType]}提取`,
    panel: run.assetType,
    projectId: run.projectId,
    timeoutMs: 0,
    progress: { completed: 0, total: 0 },
    onCancel: () => sendCommand(store, { operation: 'pause', ...run }),
  }
  store.runTrackedAiTask(task, follow).catch(begun.reject)
  return begun.promise
}
