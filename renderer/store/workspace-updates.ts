import type { StoreCore } from './core'
import type { WorkspaceUpdater } from './core/workspaces'

/** General ways to change a workspace. They publish the change; saving it is the caller's business. */
export function createWorkspaceUpdates({ state, workspaces, books, persistence }: StoreCore) {
  const { updateProjectWorkspace, syncProjectWordCount, syncSelectedChapter } = workspaces

  function updateCurrentWorkspace(updater: WorkspaceUpdater, { syncWorkspace = true } = {}): void {
    updateProjectWorkspace(state.selectedProjectId.value, updater)
    syncProjectWordCount(state.selectedProjectId.value)
    syncSelectedChapter()
    if (syncWorkspace) persistence.scheduleWorkspaceSync()
    else persistence.cancelPendingWorkspaceSync()
  }

  function updateCurrentWorkspaceShallow(
    updater: WorkspaceUpdater,
    { syncWordCount = true, syncSelection = true, syncWorkspace = true } = {},
  ): void {
    const projectId = state.selectedProjectId.value
    const before = workspaces.findWorkspace(projectId)
    updateProjectWorkspace(projectId, updater)
    if (workspaces.findWorkspace(projectId) === before) return
    if (syncWordCount) syncProjectWordCount(projectId)
    if (syncSelection) syncSelectedChapter()
    if (syncWorkspace) persistence.scheduleWorkspaceSync()
  }

  function updateWorkspaceAssistantSession(
    projectId: string,
    updater: WorkspaceUpdater,
    { syncWorkspace = false } = {},
  ) {
    books.whenHeld(projectId, () => {
      if (updateProjectWorkspace(projectId, updater) && syncWorkspace) persistence.scheduleWorkspaceSync()
    })
  }

  return {
    getProjectWorkspace: workspaces.getProjectWorkspace,
    getChapterContext: workspaces.getChapterContext,
    normalizeWorkspaceForProject: workspaces.normalizeWorkspaceForProject,
    ensureProjectWorkspace: books.ensureProjectWorkspace,
    updateProjectWorkspace,
    syncProjectWordCount,
    syncSelectedChapter,
    updateCurrentWorkspace,
    updateCurrentWorkspaceShallow,
    updateWorkspaceAssistantSession,
  }
}
