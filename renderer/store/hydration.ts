import { hasDesktopBridge, platformApi } from '@renderer/platform/api'
import { chapterKey } from '@shared/chapters/chapter-key'
import { backfillReferenceWorkFingerprintMetadata } from '@shared/knowledge/document-owners'
import { normalizeKnowledgeDocuments } from '@shared/knowledge/documents'
import { normalizeReferenceWorks } from '@shared/knowledge/reference-works'
import { findLegacyGeneratedEmptyVolumeIds } from '@shared/outline/volumes'
import { normalizeProjectSummary } from '@shared/projects/normalize'
import { normalizeAppSettings } from '@shared/settings/normalize'
import { errorMessage, finiteNumber, isSameValue } from '@shared/values'
import { booksOf } from '@shared/workspace/books'
import { DEFAULT_THEME, readChapterWordCounts, readColdChapterKeys } from '@shared/workspace/envelope'
import { buildWorkspaceMapFromLegacy } from '@shared/workspace/payload'
import type { WorkspacePayload } from '@shared/workspace/types'
import { accountResets } from './account-resets'
import type { StoreCore } from './core'

type Workspaces = WorkspacePayload['workspaces']

export type Hydration = ReturnType<typeof createHydration>

/** Fills the store from the host. */
export function createHydration(core: StoreCore) {
  const { state, ledger, workspaces, books, bodies, persistence, abridging, resets } = core

  /** Answers whether chapters were made that storage does not have yet. */
  function applyWorkspaces(stored: Workspaces, staying: Workspaces): boolean {
    const entries = Object.entries(stored).map(
      ([id, workspace]) => [id, workspaces.normalizeWorkspaceForProject(id, workspace)] as const,
    )
    state.projectWorkspaces.value = { ...staying, ...Object.fromEntries(entries) }
    return entries.some(([id, { chapters }]) => chapters.length > (stored[id]?.chapters?.length ?? 0))
  }

  /** Unsaved text was laid over chapters that arrived without a body; for them `content` is no placeholder. */
  function keepUnsavedBodies(): void {
    for (const { projectId, entityId } of persistence.getUnsavedBodyMutations()) {
      const chapter = workspaces.findChapter(projectId, entityId)
      if (chapter) bodies.putWithBody(projectId, chapter)
    }
  }

  /** A payload speaks of some books only. The others stay as they are, unless their project is gone. */
  function applyWorkspaceState(payload: Partial<WorkspacePayload> | null | undefined, keepProjectId = ''): void {
    if (!payload) return
    state.theme.value = payload.theme || DEFAULT_THEME
    const typed = persistence
      .getUnsavedBodyMutations()
      .map(({ projectId, entityId }) => chapterKey(projectId, entityId))
    const open = chapterKey(state.selectedProjectId.value, state.selectedChapterId.value)
    const cold = readColdChapterKeys(payload)
    const shown = cold.has(open) ? [...typed, open] : typed
    // The workspaces are normalized by their project's kind, and the works against their documents.
    state.projects.value = (payload.projects ?? []).map((project) => normalizeProjectSummary(project))
    const selected =
      workspaces.findProject(keepProjectId)?.id ?? payload.selectedProjectId ?? state.projects.value[0]?.id ?? ''
    const stored = payload.workspaces ?? buildWorkspaceMapFromLegacy(payload, selected)
    const held = state.projectWorkspaces.value
    const staying = booksOf(held, (id) => !(id in stored) && workspaces.findProject(id) !== undefined)
    const replaced = new Set([...Object.keys(stored), ...Object.keys(held)].filter((id) => !(id in staying)))
    ledger.restart(replaced, cold, Object.entries(readChapterWordCounts(payload)), shown)
    const madeChapters = applyWorkspaces(stored, staying)
    const isOnShelf = workspaces.findProject(selected) && !workspaces.findWorkspace(selected)
    state.selectedProjectId.value = isOnShelf ? '' : selected
    keepUnsavedBodies()
    state.appSettings.value = normalizeAppSettings(payload.appSettings)
    state.coverWorkbenchHistory.value = payload.coverWorkbenchHistory ?? []
    state.knowledgeDocuments.value = normalizeKnowledgeDocuments(payload.knowledgeDocuments)
    state.referenceWorks.value = backfillReferenceWorkFingerprintMetadata(
      normalizeReferenceWorks(payload.referenceWorks),
      state.knowledgeDocuments.value,
    )
    workspaces.syncSelectedChapter()
    // The host refuses text for an episode that exists only here.
    if (madeChapters) persistence.schedulePersist('fast')
  }

  /**
   * After a load or a replacement: the host need not be sent a project to which the page has added nothing.
   * `applied` is `given` with the page's unsaved changes.
   */
  function noteGiven(given: WorkspacePayload, applied: WorkspacePayload): void {
    const asGiven = Object.entries(state.projectWorkspaces.value).filter(
      ([projectId, { chapters }]) =>
        chapters.length === given.workspaces?.[projectId]?.chapters?.length &&
        isSameValue(applied.workspaces[projectId], given.workspaces[projectId]),
    )
    abridging.noteGiven(given.workspaces ?? {}, Object.fromEntries(asGiven))
  }

  function cleanupLegacyGeneratedEmptyVolumes(projectIds = Object.keys(state.projectWorkspaces.value)): number {
    let removed = 0
    for (const projectId of projectIds) {
      const projectKind = workspaces.getProjectKind(projectId)
      const volumeIds = findLegacyGeneratedEmptyVolumeIds({ projectKind, ...workspaces.getProjectWorkspace(projectId) })
      if (volumeIds.length === 0) continue
      for (const volumeId of volumeIds) persistence.queueExplicitCloudDelete(projectId, 'outline_volume', volumeId)
      workspaces.updateProjectWorkspace(projectId, (workspace) => ({
        ...workspace,
        outlineVolumes: workspace.outlineVolumes.filter(({ id }) => !volumeIds.includes(id)),
      }))
      removed += volumeIds.length
    }
    if (removed > 0) persistence.schedulePersist('fast')
    return removed
  }

  async function load(): Promise<void> {
    const epoch = state.webWorkspaceEpoch.value
    try {
      // Loaded again, the page goes on with the books that it holds, which must be as they are stored now.
      while (books.areComing()) await books.settled()
      const answer = await platformApi.loadWorkspace({
        books: Object.keys(state.projectWorkspaces.value),
        takesDigests: true,
      })
      if (epoch !== state.webWorkspaceEpoch.value) return
      if (!answer.success || !answer.payload) throw new Error(answer.success ? '' : answer.error)
      // A browser that is signed out is given nothing, which must never be saved as the author's works.
      if (!answer.payload.projects) {
        state.hasHydrated.value = true
        return
      }
      state.cloudSyncGeneration.value = finiteNumber(answer.cloudSyncGeneration) ?? 0
      state.patchSerial.value = answer.patchSerial ?? 0
      abridging.allow(answer.takesAbridged === true)
      persistence.receiveRemoteSnapshot(answer.payload, applyLoaded)
      persistence.setLoadError(null)
      if (answer.notice) core.notices.call(answer.notice)
    } catch (error) {
      if (epoch !== state.webWorkspaceEpoch.value) return
      console.error('[workspace] loadWorkspace failed:', error)
      // Nothing will be saved from here on, so the author must always be told.
      persistence.setLoadError(errorMessage(error, '读取工作区失败'))
    }
    state.hasHydrated.value = true
  }

  function applyLoaded(payload: WorkspacePayload, given: WorkspacePayload): void {
    state.hasLoadedWorkspace.value = true
    try {
      applyWorkspaceState(payload)
    } catch (error) {
      // Half a workspace must never be saved over the whole one.
      state.hasLoadedWorkspace.value = false
      throw error
    }
    noteGiven(given, payload)
  }

  books.onArrival((projectId) => cleanupLegacyGeneratedEmptyVolumes([projectId]))

  async function initialize(): Promise<void> {
    await load()
    if (!state.hasLoadedWorkspace.value) return
    cleanupLegacyGeneratedEmptyVolumes()
    void bodies.ensureLoaded(state.selectedProjectId.value, state.selectedChapterId.value)
  }

  /** Web edition: drops all that belongs to the previous account, unsent changes included, and loads again. */
  async function reloadWebWorkspace(authenticated: boolean, resetNavigation: boolean): Promise<void> {
    if (hasDesktopBridge()) return
    state.webWorkspaceEpoch.value += 1
    state.hasHydrated.value = false
    state.hasLoadedWorkspace.value = false
    persistence.resetWorkspacePersistence()
    state.cloudSyncGeneration.value = 0
    state.pendingChapterInsertion.value = null
    state.currentChapterSelection.value = null
    state.assistantFocusTarget.value = null
    state.adaptationReferenceWorkId.value = ''
    resets.call()
    accountResets.call()
    if (resetNavigation) state.currentView.value = 'projects'
    applyWorkspaceState({})
    if (authenticated) await initialize()
    else state.hasHydrated.value = true
  }

  return { initialize, reloadWebWorkspace, applyWorkspaceState, noteGiven, cleanupLegacyGeneratedEmptyVolumes }
}
