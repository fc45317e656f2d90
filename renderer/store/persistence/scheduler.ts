import { createTimer } from '@shared/async/timer'
import type { ChapterAssetAssociationOverrides } from '@shared/images/types'
import { withMutations } from '@shared/mutations/apply'
import type { ChapterMutationPayload, WorkspaceMutation } from '@shared/mutations/types'
import { resolveAutoSaveDelayMs } from '@shared/settings/auto-save'
import { errorMessage, isRecord } from '@shared/values'
import type { PagePatch } from '@shared/workspace/patch'
import type { WorkspacePayload } from '@shared/workspace/types'
import { unlessSuperseded } from './host-link'
import { createSaveRunner } from './save-runner'
import type { PersistenceDeps, SaveResult } from './types'

const WORKSPACE_MUTATION_DELAY_MS = 800
const FAST_PERSIST_DELAY_MS = 1000
const WORKSPACE_SYNC_DELAY_MS = 400
const SETTINGS_PERSIST_DELAY_MS = 500
/** The pauses after which a failed save is tried again; the last one repeats. */
const RETRY_DELAYS_MS = [5000, 10_000, 20_000, 30_000]

const NOT_LOADED = '作品还没有读入，暂时不能保存'

export type WorkspacePersistence = ReturnType<typeof createWorkspacePersistence>

/**
 * Decides when the host hears of a change: chapter fields as mutations that stay queued until their receipt,
 * everything else as a snapshot, the settings as their own row, and the current state as a publication.
 */
export function createWorkspacePersistence(deps: PersistenceDeps) {
  const saveTimer = createTimer(persistWorkspace)
  const mutationTimer = createTimer(flushChapterMutations)
  const settingsTimer = createTimer(persistAppSettings)
  const syncTimer = createTimer(flushWorkspaceSync)
  const retryTimer = createTimer(retryFailedSave)
  const timers = [saveTimer, mutationTimer, settingsTimer, syncTimer, retryTimer]
  const runner = createSaveRunner(deps, {
    beforeSave: saveTimer.cancel,
    beforeFlush: mutationTimer.cancel,
    changed: reportStatus,
  })
  const { queue, snapshots, sender, unsaved } = runner
  let loadError: string | null = null
  let applyingRemote = false
  let snapshotHoldsWork = false
  let retries = 0

  const isSaveDue = () => saveTimer.dueAt !== null || runner.runningSave() !== null
  const isPending = () =>
    isSaveDue() || !queue.isEmpty() || runner.runningFlush() !== null || settingsTimer.dueAt !== null
  const currentError = () =>
    loadError ?? runner.snapshotFailure()?.error ?? sender.currentError() ?? runner.settingsError()

  /** A disk that has room again tells nobody, and the author may have stopped typing. */
  function planRetry(): void {
    // Until a save under way is answered, the last failure is not known to be over.
    if (!currentError() && (runner.runningSave() || runner.runningFlush())) return
    if (!currentError() || !deps.canSave()) {
      retries = 0
      retryTimer.cancel()
    } else if (retryTimer.dueAt === null) {
      retryTimer.restart(RETRY_DELAYS_MS[Math.min(retries++, RETRY_DELAYS_MS.length - 1)]!)
    }
  }

  async function retryFailedSave(): Promise<void> {
    if (runner.settingsError()) await persistAppSettings()
    await flushChapterMutations()
    if (runner.snapshotFailure() && !isSaveDue()) await persistWorkspace()
    planRetry()
  }

  function reportStatus(): void {
    planRetry()
    // Other windows have been told of what is saved. Published later, it could be older than what they have made of it.
    if (!isPending() && !snapshots.hasChanges()) syncTimer.cancel()
    const dueTimes = [saveTimer.dueAt, mutationTimer.dueAt].filter((time) => time !== null)
    const scheduledPersistAt = dueTimes.length > 0 ? Math.min(...dueTimes) : null
    snapshotHoldsWork &&= isSaveDue()
    const unsavedWork = snapshotHoldsWork || !queue.isEmpty()
    deps.onStatus({ scheduledPersistAt, error: currentError(), pending: isPending(), unsavedWork })
  }

  function setLoadError(error: string | null): void {
    loadError = error
    reportStatus()
  }

  // Publication

  function scheduleWorkspaceSync(): void {
    if (deps.canSave() && !applyingRemote) syncTimer.restart(WORKSPACE_SYNC_DELAY_MS)
  }

  function flushWorkspaceSync(): void {
    if (!deps.canSave() || applyingRemote) return
    syncTimer.cancel()
    const snapshot = deps.serializeWorkspaceState()
    const notePublished = unsaved.publishing(snapshot)
    deps.host
      .publishWorkspaceSync(snapshots.withRemarks(snapshot))
      .then((answer) => answer.success && !answer.skipped && notePublished())
      .catch((error) => console.warn('[workspace] publishWorkspaceSync failed:', errorMessage(error)))
  }

  function withUnsavedChanges(remote: WorkspacePayload): WorkspacePayload {
    const payload = unsaved.receive(remote)
    // Associations are merged with the rest: what has arrived beside them would be lost under the queued ones.
    const ofFields = queue.all().filter(({ entityType }) => entityType === 'chapter')
    return { ...payload, workspaces: withMutations(payload.workspaces, ofFields) }
  }

  /**
   * What others have deleted. Of a project nothing is left to save. A chapter that is being written stays, and the host
   * must have it back before its text.
   */
  function followDeletions(): void {
    if (queue.isEmpty()) return
    const listed = new Set(deps.heldRecords().projects.map(({ id }) => id))
    queue.drop(({ projectId }) => !listed.has(projectId))
    const isKept = ({ projectId, entityId }: WorkspaceMutation) =>
      deps.findChapter(projectId, entityId) && !unsaved.agreedChapter(projectId, entityId)
    if (!queue.all().some(isKept)) return
    snapshots.outdate()
    schedulePersist('fast')
  }

  /** A chapter's fields are saved without a snapshot, which alone can tell what they have written over. */
  function keepOverwrittenTexts(): void {
    if (unsaved.overwritten().length > 0) schedulePersist('fast')
  }

  /** Unsaved changes are laid over what arrives, and are still saved. */
  function receiveRemoteSnapshot(
    payload: WorkspacePayload,
    apply: (applied: WorkspacePayload, given: WorkspacePayload) => void,
  ): void {
    if (!isRecord(payload)) return
    applyingRemote = true
    try {
      apply(payload.workspaces ? withUnsavedChanges(payload) : payload, payload)
      if (runner.snapshotFailure()?.skipped) schedulePersist('fast')
      followDeletions()
      keepOverwrittenTexts()
    } finally {
      applyingRemote = false
    }
  }

  /** The page's unsaved changes stay on top, and are still saved. */
  function receivePatch(patch: PagePatch, apply: (patched: WorkspacePayload) => void): void {
    applyingRemote = true
    try {
      apply(unsaved.receivePatch(patch))
      followDeletions()
      keepOverwrittenTexts()
    } finally {
      applyingRemote = false
    }
  }

  // Snapshot and settings

  /** `isWork` is false for a mere preference, such as a setting or the open project. */
  function schedulePersist(mode: 'autosave' | 'fast' = 'autosave', { syncWorkspace = true, isWork = true } = {}): void {
    if (!deps.canSave()) return
    snapshotHoldsWork ||= isWork
    if (syncWorkspace) scheduleWorkspaceSync()
    const { autoSaveInterval } = deps.getSettingsSnapshot().appSettings
    saveTimer.startWithin(mode === 'fast' ? FAST_PERSIST_DELAY_MS : resolveAutoSaveDelayMs(autoSaveInterval))
    reportStatus()
  }

  function cancelPendingWorkspaceSave(): void {
    saveTimer.cancel()
    reportStatus()
  }

  async function persistWorkspace(): Promise<SaveResult> {
    if (!deps.canSave()) return { success: false, error: loadError ?? NOT_LOADED }
    loadError = null
    return runner.save()
  }

  function scheduleSettingsPersist(): void {
    if (!deps.canSave()) return
    settingsTimer.restart(SETTINGS_PERSIST_DELAY_MS)
    schedulePersist('fast', { isWork: false })
  }

  async function persistAppSettings(): Promise<void> {
    settingsTimer.cancel()
    if (deps.canSave()) await unlessSuperseded(runner.saveSettings(), undefined)
  }

  function queueExplicitCloudDelete(projectId: string, entityType: string, entityId: string): void {
    const entry = { projectId: projectId.trim(), entityType: entityType.trim(), entityId: entityId.trim() }
    if (!deps.canSave() || !Object.values(entry).every(Boolean)) return
    snapshots.queueDelete(entry)
    if (entry.entityType === 'chapter') dropChapterMutations(entry.projectId, entry.entityId)
  }

  // Mutations

  /** Of one deleted chapter, or of all chapters of a deleted project. */
  function dropChapterMutations(projectId: string, chapterId?: string): void {
    queue.drop((mutation) => mutation.projectId === projectId && (!chapterId || mutation.entityId === chapterId))
    reportStatus()
  }

  function scheduleMutationFlush(): void {
    mutationTimer.startWithin(WORKSPACE_MUTATION_DELAY_MS)
    reportStatus()
  }

  function queueChapterMutation(projectId: string, chapterId: string, fields: ChapterMutationPayload): void {
    if (!deps.canSave() || !projectId || !chapterId) return
    const mutation = queue.setFields(projectId, chapterId, { ...queue.fieldsOf(projectId, chapterId), ...fields })
    if (mutation) deps.stageChapterDraft(mutation)
    scheduleMutationFlush()
  }

  function queueAssociations(projectId: string, chapterId: string, overrides: ChapterAssetAssociationOverrides) {
    if (!deps.canSave() || !projectId || !chapterId) return undefined
    const mutation = queue.setAssociations(projectId, chapterId, overrides)
    scheduleMutationFlush()
    return mutation
  }

  async function queueAndConfirmChapterAssetAssociationMutation(...change: Parameters<typeof queueAssociations>) {
    const mutation = queueAssociations(...change)
    if (!mutation) throw new Error('本集选图尚未加入保存队列')
    await flushChapterMutations()
    if (queue.wasAcknowledged(mutation)) return
    throw new Error(sender.currentError(mutation.projectId) ?? '本集选图尚未收到持久化回执')
  }

  async function sendMutations(): Promise<void> {
    do {
      // A due snapshot goes first, because it may hold the chapter that a mutation changes.
      if (isSaveDue()) {
        const saved = await persistWorkspace()
        // Text must not wait for another keystroke because the snapshot failed.
        if (!saved.success && !saved.skipped && sender.hasUntried()) scheduleMutationFlush()
        if (!saved.success) return
      } else await (runner.runningFlush() ?? runner.flush())
    } while (sender.hasUntried())
  }

  /** Settles when every queued mutation has been tried; `persistenceError` tells whether one stayed queued. */
  async function flushChapterMutations(): Promise<void> {
    if (!deps.canSave()) return
    await unlessSuperseded(sendMutations(), undefined)
    // The text has had its turn; a snapshot that failed earlier gets another one.
    const failure = runner.snapshotFailure()
    if (!failure || failure.skipped || sender.hasUntried() || isSaveDue()) return
    schedulePersist('fast', { syncWorkspace: false })
  }

  /** Sends all that is outstanding. After a failed load nothing may be sent, and nothing keeps the window open. */
  async function flushAll(): Promise<SaveResult> {
    if (!deps.canSave()) return { success: true }
    // A page that is unloading gets no further turn: the publication leaves now, and the host writes what it holds.
    if (isPending() || snapshots.hasChanges()) flushWorkspaceSync()
    const settings = settingsTimer.dueAt !== null || runner.settingsError() ? persistAppSettings() : undefined
    await flushChapterMutations()
    const saved = await persistWorkspace()
    if (sender.hasUntried()) await flushChapterMutations()
    await settings
    const error = saved.error ?? currentError()
    return error ? { success: false, error } : saved
  }

  function resetWorkspacePersistence(): void {
    for (const timer of timers) timer.cancel()
    runner.reset()
    setLoadError(null)
  }

  return {
    /** Nothing that is planned runs any more. */
    stop() {
      for (const timer of timers) timer.cancel()
    },
    schedulePersist,
    scheduleSettingsPersist,
    persistWorkspace,
    persistAppSettings,
    cancelPendingWorkspaceSave,
    scheduleWorkspaceSync,
    flushWorkspaceSync,
    cancelPendingWorkspaceSync: syncTimer.cancel,
    queueChapterMutation,
    queueChapterAssetAssociationMutation: (...change: Parameters<typeof queueAssociations>) =>
      queueAssociations(...change)?.mutationId,
    queueAndConfirmChapterAssetAssociationMutation,
    queueExplicitCloudDelete,
    dropChapterMutations,
    getUnsavedBodyMutations: () => queue.all().filter((mutation) => 'content' in mutation.payload),
    hasPendingChapterMutation: (projectId: string, chapterId: string) => !!queue.fieldsOf(projectId, chapterId),
    /** Whether the page may hold changes that only a snapshot save will store. */
    isSnapshotOutstanding: () => isSaveDue() || runner.snapshotFailure() !== null,
    flushChapterMutations,
    flushAll,
    receiveRemoteSnapshot,
    receivePatch,
    overtakenDocuments: unsaved.overtakenDocuments,
    receiveProject: unsaved.receiveProject,
    agreedChapter: unsaved.agreedChapter,
    agreedWorkspace: unsaved.agreedWorkspace,
    /** For a page that will not be able to save any more. */
    stageUnsavedRecords: () => deps.stageRecords(unsaved.change()),
    resetWorkspacePersistence,
    setLoadError,
  }
}
