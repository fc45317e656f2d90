import { platformApi } from '@renderer/platform/api'
import { chapterKey } from '@shared/chapters/chapter-key'
import type { WorkspacePayload } from '@shared/workspace/types'
import { onScopeDispose, shallowRef } from 'vue'
import { createAbridgingHost } from '../persistence/abridging-host'
import { createWorkspacePersistence, type WorkspacePersistence } from '../persistence/scheduler'
import type { PersistenceStatus } from '../persistence/types'
import { createBodyCache } from './body-cache'
import { type BodyLedger, createBodyLedger } from './body-ledger'
import { createBooks } from './books'
import { createListeners } from './listeners'
import { createSnapshotRevision } from './snapshot-revision'
import { createStoreState, type StoreState } from './state'
import { createWorkspaces, type WorkspaceUpdater } from './workspaces'

/** What every module of the store is built on. */
export type StoreCore = ReturnType<typeof createStoreCore>

/** The store's own collections, not copies of them. */
const recordsOf = (state: StoreState): WorkspacePayload => ({
  theme: state.theme.value,
  selectedProjectId: state.selectedProjectId.value,
  projects: state.projects.value,
  workspaces: state.projectWorkspaces.value,
  knowledgeDocuments: state.knowledgeDocuments.value,
  referenceWorks: state.referenceWorks.value,
  appSettings: state.appSettings.value,
  coverWorkbenchHistory: state.coverWorkbenchHistory.value,
})

function serializeWorkspace(state: StoreState, ledger: BodyLedger): WorkspacePayload {
  const counts: Record<string, number> = {}
  for (const [projectId, { chapters }] of Object.entries(state.projectWorkspaces.value)) {
    for (const chapter of chapters) counts[chapterKey(projectId, chapter.id)] = ledger.wordCount(projectId, chapter)
  }
  return {
    ...recordsOf(state),
    __cloudSyncGeneration: state.cloudSyncGeneration.value,
    __patchSerial: state.patchSerial.value,
    __receipt: crypto.randomUUID(),
    __coldChapterIds: [...ledger.cold],
    __chapterWordCounts: counts,
  }
}

export function createStoreCore() {
  const state = createStoreState()
  const ledger = createBodyLedger()
  const revision = createSnapshotRevision(state)
  const workspaces = createWorkspaces(state, ledger)
  const notices = createListeners<[text: string]>()
  const editorFlushes = createListeners()
  const saveStatus = shallowRef<PersistenceStatus>({
    scheduledPersistAt: null,
    error: null,
    pending: false,
    unsavedWork: false,
  })
  const serializeWorkspaceState = () => serializeWorkspace(state, ledger)

  const abridging = createAbridgingHost(platformApi)

  const bodies = createBodyCache({
    state,
    ledger,
    workspaces,
    revision,
    hasPendingMutation: (projectId, chapterId): boolean => persistence.hasPendingChapterMutation(projectId, chapterId),
    notify: notices.call,
    flushEditor: editorFlushes.call,
  })

  const persistence: WorkspacePersistence = createWorkspacePersistence({
    host: abridging.host,
    canSave: () => state.hasLoadedWorkspace.value,
    serializeWorkspaceState,
    heldRecords: () => recordsOf(state),
    snapshotRevision: revision.current,
    getSettingsSnapshot: () => ({
      theme: state.theme.value,
      selectedProjectId: state.selectedProjectId.value,
      appSettings: state.appSettings.value,
    }),
    findChapter: workspaces.findChapter,
    bodies: bodies.stored,
    stageChapterDraft: (mutation) => void platformApi.stageChapterDraft?.(mutation).catch(() => {}),
    stageRecords: (change) => platformApi.stageRecords?.(change),
    onStatus: (status) => (saveStatus.value = status),
  })
  onScopeDispose(persistence.stop)

  const books = createBooks({ state, ledger, workspaces, revision, persistence, abridging, notify: notices.call })
  const resets = createListeners()
  resets.add(books.reset)

  /** Whether the project is still there. A result that arrives for a deleted one is dropped with a message. */
  function requireProject(projectId: string): boolean {
    if (workspaces.findProject(projectId)) return true
    if (projectId) notices.call('项目已不存在，本次结果未保存')
    return false
  }

  /**
   * The usual way to change a project: replace its workspace, repair what depends on it, and save soon. What ends in a
   * book that nobody has opened yet brings that first.
   */
  function changeProject(projectId: string, updater: WorkspaceUpdater, saving?: { isWork: boolean }): boolean {
    if (!requireProject(projectId)) return false
    books.whenHeld(projectId, () => {
      const before = workspaces.findWorkspace(projectId)
      workspaces.updateProjectWorkspace(projectId, updater)
      if (saving?.isWork !== false && workspaces.findWorkspace(projectId) !== before) workspaces.markEdited(projectId)
      workspaces.syncProjectWordCount(projectId)
      workspaces.syncSelectedChapter()
      persistence.schedulePersist('fast', saving)
    })
    return true
  }

  /** Before the open chapter changes: the editor's last words go to the store, and from there on their way. */
  function leaveChapter(): void {
    editorFlushes.call()
    void persistence.flushChapterMutations()
  }

  return {
    state,
    ledger,
    revision,
    workspaces,
    bodies,
    books,
    persistence,
    abridging,
    saveStatus,
    notices,
    editorFlushes,
    /** Called when the state of an account is dropped; a module with state of its own clears it. */
    resets,
    serializeWorkspaceState,
    requireProject,
    changeProject,
    leaveChapter,
  }
}
