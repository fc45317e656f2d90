import { hasDesktopBridge, platformApi } from '@renderer/platform/api'
import { useAppStore } from '@renderer/store'
import { payerChanges } from '@renderer/store/account-resets'
import {
  applyWorkspaceCloudSyncStatusEvent,
  loadWorkspaceCloudProjectPreviews,
  refreshCloudSyncOverview,
  sharedCloudSyncOverview,
} from '@renderer/store/cloud-projects'
import {
  cloudSessionScopeKey,
  loadSharedCloudSession,
  setSharedCloudSession,
  sharedCloudSession,
} from '@renderer/store/cloud-session'
import { isProjectVisibleForActiveTeam, type WorkspaceCloudSyncOverview } from '@shared/cloud/project-sync'
import type { PublicSession } from '@shared/cloud/types'
import { onScopeDispose, ref, watch } from 'vue'

const OVERVIEW_REFRESH_DELAY_MS = 350

const sendPendingCloudWork = () => void platformApi.scheduleWorkspaceCloudSync({ reason: 'startup-pending' })

/** Reads the cloud session at start, and keeps the open project inside the active team's scope. */
export function useCloudStartup() {
  const store = useAppStore()
  const authChecked = ref(false)
  let overviewRefreshTimer: ReturnType<typeof setTimeout> | undefined
  let shownScope: string | undefined
  let lastUserId = ''
  let lastPayer = ''
  const { officialSite } = platformApi

  function isProjectAuthorized(projectId: string): boolean {
    const bindings = sharedCloudSyncOverview.value?.projects ?? []
    return isProjectVisibleForActiveTeam(projectId, bindings, sharedCloudSession.value)
  }

  function enforceActiveTeamProjectScope() {
    if (!store.selectedProjectId || isProjectAuthorized(store.selectedProjectId)) return
    store.backToProjects(store.projects.find(({ id }) => isProjectAuthorized(id))?.id ?? '')
  }

  /** What the last session left unsent would otherwise wait for the next edit. */
  function drainPendingCloudWork({ projects }: WorkspaceCloudSyncOverview) {
    if (projects.some(({ cloudProjectId }) => cloudProjectId)) sendPendingCloudWork()
  }

  async function prepareTeamCloud() {
    void loadWorkspaceCloudProjectPreviews({ force: true, silent: true })
    const overview = await refreshCloudSyncOverview()
    if (overview) drainPendingCloudWork(overview)
  }

  /** Teammates have gone on while there was no connection. */
  function catchUp() {
    if (sharedCloudSession.value) void prepareTeamCloud()
  }

  /** A browser holds the works of one account and team at a time. */
  async function showWorksOf(session: PublicSession | null, resetNavigation = false) {
    if (hasDesktopBridge()) return
    shownScope = cloudSessionScopeKey(session)
    await store.reloadWebWorkspace(Boolean(session), resetNavigation)
  }

  async function readSession(): Promise<PublicSession | null> {
    if (!officialSite) return loadSharedCloudSession({ refresh: true, silent: true })
    setSharedCloudSession(await officialSite.readSession().catch(() => null))
    return sharedCloudSession.value
  }

  async function loadCloudSession() {
    const session = await sessionRead
    await showWorksOf(session)
    authChecked.value = true
    if (session) await prepareTeamCloud()
  }

  /** Another tab has signed out, signed in or changed the team. Nothing of this page can be saved any more. */
  async function startAnew() {
    store.putUnsavedAside()
    await showWorksOf(null)
    setSharedCloudSession(null)
    location.reload()
  }

  function handleLoggedIn(session: PublicSession) {
    // Whatever a page still holds of one author goes with it, before another one sees it.
    if (!hasDesktopBridge() && lastUserId && lastUserId !== session.user.id) return location.reload()
    setSharedCloudSession(session)
    void prepareTeamCloud()
  }

  /** Chapters report their publication one by one. */
  function scheduleCloudOverviewRefresh() {
    clearTimeout(overviewRefreshTimer)
    overviewRefreshTimer = setTimeout(() => refreshCloudSyncOverview(), OVERVIEW_REFRESH_DELAY_MS)
  }

  /** The gate takes the page's place, so what was written is saved first. A save that fails has its banner. */
  async function handleSignedOut() {
    store.flushEditorContent()
    await store.flushChapterMutations().catch(() => undefined)
    await store.persistWorkspace()
    await loadSharedCloudSession({ silent: true })
  }

  onScopeDispose(platformApi.onSignedOut(handleSignedOut))
  onScopeDispose(
    platformApi.onPayerTold((payer) => {
      if (hasDesktopBridge() && lastPayer && lastPayer !== payer) payerChanges.call()
    }),
  )
  onScopeDispose(platformApi.onWorkspaceCloudSyncStatus(applyWorkspaceCloudSyncStatusEvent))
  onScopeDispose(platformApi.onCanonicalChapterSyncStatus(scheduleCloudOverviewRefresh))
  onScopeDispose(() => clearTimeout(overviewRefreshTimer))
  window.addEventListener('online', catchUp)
  onScopeDispose(() => window.removeEventListener('online', catchUp))
  // The workspace and the overview arrive in any order.
  watch([sharedCloudSyncOverview, () => store.hasHydrated], enforceActiveTeamProjectScope)
  watch(sharedCloudSession, (session) => {
    lastUserId = session?.user.id ?? lastUserId
    lastPayer = cloudSessionScopeKey(session) || lastPayer
    if (shownScope !== undefined && shownScope !== cloudSessionScopeKey(session)) void showWorksOf(session, true)
  })
  const sessionRead = readSession()
  const stopWatching = platformApi.watchSession?.(() => sessionRead.then(() => sharedCloudSession.value), startAnew)
  if (stopWatching) onScopeDispose(stopWatching)
  const stopSaving = platformApi.saveWhenAsked?.(() => store.flushBeforeClose())
  if (stopSaving) onScopeDispose(stopSaving)
  void loadCloudSession()

  return { authChecked, officialSite, isProjectAuthorized, handleLoggedIn }
}
