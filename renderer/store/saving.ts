import { hasDesktopBridge, platformApi } from '@renderer/platform/api'
import { computed } from 'vue'
import { accountDepartures } from './account-resets'
import type { StoreCore } from './core'
import type { SaveResult } from './persistence/types'

/** The saving as pages see and steer it. */
export function createSaving(core: StoreCore) {
  const { books, persistence, saveStatus, editorFlushes, notices, serializeWorkspaceState } = core

  /** Saves all that the page still holds: the editor's text, chapter changes, the workspace and the settings. */
  async function flushBeforeClose(): Promise<SaveResult> {
    editorFlushes.call()
    // Something may be waiting to be written into them.
    if (books.areComing()) await books.settled()
    return persistence.flushAll()
  }

  /**
   * A browser drops the works of an account or team with it. Rejects when something would be lost by that: text is not,
   * as it waits in the browser until the account returns.
   */
  async function saveBeforeAccountChange(): Promise<void> {
    accountDepartures.call()
    if (hasDesktopBridge()) return
    const { error } = await flushBeforeClose()
    if (error && persistence.isSnapshotOutstanding()) throw new Error(error)
    await platformApi.saveAllTabs?.()
  }

  /** The account has gone already: what is unsaved waits in the browser until it returns. */
  function putUnsavedAside(): void {
    editorFlushes.call()
    persistence.stageUnsavedRecords()
  }

  return {
    scheduledPersistAt: computed(() => saveStatus.value.scheduledPersistAt),
    persistenceError: computed(() => saveStatus.value.error),
    isPersistencePending: computed(() => saveStatus.value.pending),
    hasUnsavedWork: computed(() => saveStatus.value.unsavedWork),
    serializeWorkspaceState,
    schedulePersist: persistence.schedulePersist,
    persistWorkspace: persistence.persistWorkspace,
    cancelPendingWorkspaceSave: persistence.cancelPendingWorkspaceSave,
    scheduleSettingsPersist: persistence.scheduleSettingsPersist,
    persistAppSettings: persistence.persistAppSettings,
    scheduleWorkspaceSync: persistence.scheduleWorkspaceSync,
    flushWorkspaceSync: persistence.flushWorkspaceSync,
    cancelPendingWorkspaceSync: persistence.cancelPendingWorkspaceSync,
    flushChapterMutations: persistence.flushChapterMutations,
    hasPendingChapterMutation: persistence.hasPendingChapterMutation,
    queueAndConfirmChapterAssetAssociationMutation: persistence.queueAndConfirmChapterAssetAssociationMutation,
    queueExplicitCloudDelete: persistence.queueExplicitCloudDelete,
    flushBeforeClose,
    saveBeforeAccountChange,
    putUnsavedAside,
    /** An open editor hands in the function that reports its unsent text at once. */
    registerEditorFlush: editorFlushes.add,
    flushEditorContent: editorFlushes.call,
    /** Things to tell the author once; they are no saving errors. */
    onNotice: notices.add,
    /** For work that outlives the page which could show a message of its own. */
    notifyAuthor: notices.call,
  }
}
