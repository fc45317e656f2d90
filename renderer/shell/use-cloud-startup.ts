import { useAppStore } from '@renderer/store'
import { sharedCloudSyncOverview } from '@renderer/store/cloud-projects'
import { loadSharedCloudSession, setSharedCloudSession, sharedCloudSession } from '@renderer/store/cloud-session'
import { isProjectVisibleForActiveTeam } from '@shared/cloud/project-sync'
import { ref, watch } from 'vue'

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

  watch(sharedCloudSyncOverview, enforceActiveTeamProjectScope)
  void loadCloudSession()

  return { authChecked, isProjectAuthorized, handleLoggedIn: setSharedCloudSession }
}
