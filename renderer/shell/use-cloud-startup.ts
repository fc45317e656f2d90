import { platformApi } from '@renderer/platform/api'
import { useAppStore } from '@renderer/store'
import { sharedCloudSyncOverview } from '@renderer/store/cloud-projects'
import { loadSharedCloudSession, setSharedCloudSession, sharedCloudSession } from '@renderer/store/cloud-session'
import { isProjectVisibleForActiveTeam } from '@shared/cloud/project-sync'
import { onScopeDispose, ref, watch } from 'vue'

/** Reads the cloud session at start, and keeps the open project inside the active team's scope. */
export function useCloudStartup() {
  const store = useAppStore()
  const authChecked = ref(false)

  function isProjectAuthorized(projectId: string): boolean {
    const bindings = sharedCloudSyncOverview.value?.projects ?? []
    return isProjectVisibleForActiveTeam(projectId, bindings, sharedCloudSession.value?.activeTeamId)
  }

  function enforceActiveTeamProjectScope() {
    if (!store.selectedProjectId || isProjectAuthorized(store.selectedProjectId)) return
    store.backToProjects(store.projects.find(({ id }) => isProjectAuthorized(id))?.id ?? '')
  }

  async function loadCloudSession() {
    await loadSharedCloudSession({ refresh: true, silent: true })
    authChecked.value = true
  }

  /** The gate takes the page's place, so what was written is saved first. A save that fails has its banner. */
  async function handleSignedOut() {
    store.flushEditorContent()
    await store.flushChapterMutations().catch(() => undefined)
    await store.persistWorkspace()
    await loadSharedCloudSession({ silent: true })
  }

  onScopeDispose(platformApi.onSignedOut(handleSignedOut))
  watch(sharedCloudSyncOverview, enforceActiveTeamProjectScope)
  void loadCloudSession()

  return { authChecked, isProjectAuthorized, handleLoggedIn: setSharedCloudSession }
}
