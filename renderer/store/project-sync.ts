import { getPlatformBridgeOrNull } from '@renderer/platform/api'
import { onScopeDispose, watch } from 'vue'
import type { StoreCore } from './core'

/** Reads anew what the cloud has of the open project: when that opens, and after each step of its sync. */
export function followProjectSync({ state }: Pick<StoreCore, 'state'>, read: (projectId: string) => unknown): void {
  watch(state.selectedProjectId, read, { immediate: true })
  const unsubscribe = getPlatformBridgeOrNull()?.onWorkspaceCloudSyncStatus?.(({ projectId, phase }) => {
    if (projectId === state.selectedProjectId.value && phase !== 'import-progress') read(projectId)
  })
  if (unsubscribe) onScopeDispose(unsubscribe)
}
