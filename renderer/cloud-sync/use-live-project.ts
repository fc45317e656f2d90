import { hasDesktopBridge, platformApi } from '@renderer/platform/api'
import { useAppStore } from '@renderer/store'
import { findSyncOverview } from '@renderer/store/cloud-projects'
import { sharedCloudSession } from '@renderer/store/cloud-session'
import { LIBRARY_PROJECT_ID } from '@shared/projects/id'
import { computed, onScopeDispose, watch } from 'vue'

/** The open work follows its team live: what teammates change in it arrives at once. */
export function useLiveProject(): void {
  const store = useAppStore()

  const liveProjectId = computed(() => {
    // In a browser every event of the host comes over the open work's stream, a team's or not. What is ordered without
    // a work, such as a cover, belongs to the library.
    if (!hasDesktopBridge()) return sharedCloudSession.value ? store.selectedProjectId || LIBRARY_PROJECT_ID : ''
    const entry = findSyncOverview(store.selectedProjectId)
    if (!entry?.cloudProjectId || entry.ownerType !== 'team') return ''
    const isOurs = entry.ownerId === sharedCloudSession.value?.activeTeamId
    return isOurs && entry.syncMode === 'active' && entry.status !== 'archived' ? entry.localProjectId : ''
  })

  /** A start brings the cloud's changes along, so what was typed is stored first. */
  async function follow(): Promise<void> {
    const projectId = liveProjectId.value
    if (!projectId) return
    await store.flushChapterMutations().catch(() => undefined)
    if (store.persistenceError || projectId !== liveProjectId.value) return
    await platformApi.startWorkspaceCloudRealtime({ projectId })
  }

  watch(
    liveProjectId,
    (_, previous) => {
      if (previous) void platformApi.stopWorkspaceCloudRealtime({ projectId: previous })
      void follow()
    },
    { immediate: true },
  )
  // A start without a connection may have been refused. A tab has given its stream up if the studio was closed overnight.
  const chances = hasDesktopBridge() ? ['online'] : ['online', 'focus']
  for (const chance of chances) window.addEventListener(chance, follow)
  onScopeDispose(() => {
    for (const chance of chances) window.removeEventListener(chance, follow)
  })
}
