import type { VqDesktopBridge } from '@shared/external-jobs/desktop-bridge'
import { isActiveOutboxEntry, type PlanAPublicOutboxEntry } from '@shared/external-jobs/types'
import { errorMessage } from '@shared/values'
import { onScopeDispose, ref, shallowRef } from 'vue'
import { explainFailure } from './failure-texts'

/** What this machine has made for a project, and whatever the backend does not have yet. The newest first. */
export function useOutbox(projectId: string, desktop: VqDesktopBridge) {
  const entries = shallowRef<PlanAPublicOutboxEntry[]>([])
  const failure = ref('')
  const retrying = ref('')

  async function read(): Promise<void> {
    try {
      const all = await desktop.listUploadOutbox()
      entries.value = all
        .filter((entry) => !entry.cancelled && (entry.projectId === projectId || isActiveOutboxEntry(entry)))
        .reverse()
      failure.value = ''
    } catch (error) {
      failure.value = explainFailure(errorMessage(error))
    }
  }

  async function retry(entryId: string): Promise<void> {
    retrying.value = entryId
    // What goes wrong stands in the entry.
    await desktop.retryUploadOutbox(entryId).catch(() => {})
    retrying.value = ''
    await read()
  }

  const stopHearing = desktop.onExternalJobEvent(({ type }) => {
    if (type === 'outbox' || type === 'external-job') void read()
  })
  onScopeDispose(stopHearing)
  void read()

  return { entries, failure, retrying, retry }
}
