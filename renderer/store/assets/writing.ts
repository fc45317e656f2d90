import type { StoreCore } from '../core'
import type { WorkspaceUpdater } from '../core/workspaces'

export interface AssetWriteOptions {
  /** False: the change lives in memory until some later save. */
  persist?: boolean
  /** False: the waiting publication to the other windows is dropped. Goes with `persist` false. */
  syncWorkspace?: boolean
}

export function writeAssets(
  { workspaces, persistence, changeProject }: StoreCore,
  projectId: string,
  updater: WorkspaceUpdater,
  { persist = true, syncWorkspace = true }: AssetWriteOptions = {},
): void {
  if (persist) return void changeProject(projectId, updater)
  if (!workspaces.updateProjectWorkspace(projectId, updater)) return
  if (syncWorkspace) persistence.scheduleWorkspaceSync()
  else persistence.cancelPendingWorkspaceSync()
}
