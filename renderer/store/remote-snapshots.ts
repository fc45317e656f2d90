import { getPlatformBridgeOrNull } from '@renderer/platform/api'
import { chapterKey } from '@shared/chapters/chapter-key'
import type { ChapterRecord } from '@shared/chapters/types'
import { finiteNumber } from '@shared/values'
import { readPatchSerial } from '@shared/workspace/envelope'
import type { WorkspacePayload } from '@shared/workspace/types'
import { onScopeDispose } from 'vue'
import type { StoreCore } from './core'
import type { Hydration } from './hydration'
import type { ImageUnread } from './images/unread'
import type { ProjectLifecycle } from './projects/lifecycle'

/** Takes in the whole workspace as the host or another window has it, without disturbing the author. */
export function createRemoteSnapshots(
  core: StoreCore,
  hydration: Hydration,
  unread: ImageUnread,
  { isBeingDeleted }: Pick<ProjectLifecycle, 'isBeingDeleted'>,
) {
  const { state, ledger, workspaces, bodies, persistence } = core
  const { selectedProjectId, selectedChapterId } = state

  /** The editor goes on showing its text while the stored one is read. Being cold, that text is never saved. */
  function keepShowing(projectId: string, shown: ChapterRecord): void {
    const key = chapterKey(projectId, shown.id)
    const arrived = workspaces.findChapter(projectId, shown.id)
    if (!arrived || !ledger.cold.has(key)) return
    ledger.loadStates.set(key, 'loaded')
    workspaces.replaceChapter(projectId, { ...arrived, content: shown.content })
  }

  function applyRemoteWorkspaceState(payload: WorkspacePayload, given: WorkspacePayload): void {
    const projectId = selectedProjectId.value
    const previous = state.projectWorkspaces.value
    const openKey = chapterKey(projectId, selectedChapterId.value)
    const wasShown = !ledger.cold.has(openKey) || ledger.loadStates.get(openKey) === 'loaded'
    const shown = wasShown ? workspaces.findChapter(projectId, selectedChapterId.value) : undefined
    const open = state.currentView.value === 'projects' ? undefined : workspaces.findProject(projectId)

    hydration.applyWorkspaceState(payload, projectId)
    const generation = finiteNumber(payload.__cloudSyncGeneration) ?? 0
    if (generation > state.cloudSyncGeneration.value) hydration.noteGiven(given, payload)
    state.cloudSyncGeneration.value = Math.max(state.cloudSyncGeneration.value, generation)
    // A patch that comes later than this snapshot may be older.
    state.patchSerial.value = Math.max(state.patchSerial.value, readPatchSerial(payload))
    if (shown) keepShowing(projectId, shown)
    // Its page gives way to the shelf.
    if (open && !workspaces.findProject(open.id) && !isBeingDeleted(open.id))
      core.notices.call(`《${open.title}》已在别处删除`)
    void bodies.ensureLoaded(selectedProjectId.value, selectedChapterId.value)

    for (const [id, before] of Object.entries(previous)) {
      const after = workspaces.findWorkspace(id)
      if (after) unread.markWorkspaceImageAdditions(id, before, after)
    }
  }

  function handleRemoteWorkspaceSync(payload: WorkspacePayload): void {
    // The load under way is newer, and it alone brings the open book.
    if (!state.hasHydrated.value) return
    // That load has failed, and without one the page could show works, but save nothing.
    if (!state.hasLoadedWorkspace.value) return void hydration.initialize()
    core.editorFlushes.call()
    persistence.receiveRemoteSnapshot(payload, applyRemoteWorkspaceState)
  }

  const unsubscribe = getPlatformBridgeOrNull()?.onWorkspaceSync?.(handleRemoteWorkspaceSync)
  if (unsubscribe) onScopeDispose(unsubscribe)

  return { handleRemoteWorkspaceSync }
}
