/*
 * Coordinates two kinds of writes to the host, whole snapshots and queued chapter mutations, over
 * one shared link and queue. A save first waits for a registered flush and passes the sender's
 * barrier, then writes the snapshot if needed and flushes what is queued. It repeats while further
 * work has turned up. The last snapshot and settings errors stay here until a later attempt
 * replaces them or a reset clears them.
 */
import { createHostLink, unlessSuperseded } from './host-link'
import { createMutationQueue } from './mutation-queue'
import { createMutationSender } from './mutation-sender'
import { createSnapshotWriter, SAVE_FAILED } from './snapshot-writer'
import type { PersistenceDeps, SaveResult } from './types'
import { createUnsavedChanges } from './unsaved-changes'

interface SaveRunnerHooks {
  beforeSave(): void
  beforeFlush(): void
  changed(): void
}

/** Runs at most one snapshot save and one mutation flush, and never lets their writes overlap. */
export function createSaveRunner(deps: PersistenceDeps, hooks: SaveRunnerHooks) {
  const link = createHostLink()
  const queue = createMutationQueue()
  const unsaved = createUnsavedChanges(
    deps,
    (projectId, chapterId) => queue.fieldsOf(projectId, chapterId)?.content !== undefined,
  )
  const snapshots = createSnapshotWriter(deps, link, unsaved)
  const sender = createMutationSender(deps, link, queue, snapshots, unsaved)

  let runningSave: Promise<SaveResult> | null = null
  let saveAgain = false
  // Only the bare pass is registered here. A save waits for it, so it must never wait for a save.
  let runningFlush: Promise<unknown> | null = null
  // While this is set, the next save writes a snapshot even if nothing has changed since.
  let snapshotFailure: Extract<SaveResult, { success: false }> | null = null
  let settingsError: string | null = null

  function flush(): Promise<unknown> {
    hooks.beforeFlush()
    const pass: Promise<unknown> = (queue.isEmpty() ? sender.passBarrier() : sender.sendQueued()).finally(() => {
      // After a reset or a newer flush this pass is no longer the registered one, and must not
      // clear its successor.
      if (runningFlush === pass) runningFlush = null
      hooks.changed()
    })
    runningFlush = pass
    hooks.changed()
    return pass
  }

  async function saveOnce(): Promise<SaveResult> {
    hooks.beforeSave()
    if (runningFlush) await runningFlush
    const barrierError = await sender.passBarrier()
    const needed = snapshots.hasChanges() || snapshotFailure !== null
    if (barrierError) {
      // Without a snapshot to write, a failed barrier fails the save but records no snapshot
      // failure.
      if (needed) {
        snapshotFailure = { success: false, error: barrierError }
        deps.stageRecords(unsaved.change())
      }
      return { success: false, error: barrierError }
    }

    const saved: SaveResult = needed ? await snapshots.write() : { success: true }
    snapshotFailure = saved.success ? null : saved
    deps.stageRecords(saved.success ? undefined : unsaved.change())
    if (!saved.success) return saved

    if (!queue.isEmpty()) await flush()
    // Deletions beyond the limit of one write need more passes: 1200 at 500 each take three. The
    // `||=` keeps a request that came in during this pass.
    saveAgain ||= snapshots.hasDeletes() || sender.hasUntried()
    const error = sender.currentError()
    return error ? { success: false, error } : saved
  }

  async function saveUntilSettled(): Promise<SaveResult> {
    let result: SaveResult
    do {
      saveAgain = false
      result = await saveOnce()
    } while (saveAgain)
    // Cleared in the same turn as the last check of `saveAgain`, so a later caller starts a new
    // loop instead of setting a flag that nobody reads.
    runningSave = null
    return result
  }

  /** Who asks during a save gets the answer of one more pass. */
  function save(): Promise<SaveResult> {
    if (runningSave) {
      saveAgain = true
      return runningSave
    }
    const loop: Promise<SaveResult> = unlessSuperseded(saveUntilSettled(), {
      success: false,
      error: SAVE_FAILED,
    }).finally(() => {
      if (runningSave === loop) runningSave = null
      hooks.changed()
    })
    runningSave = loop
    hooks.changed()
    return loop
  }

  async function saveSettings(): Promise<void> {
    const answer = await link.ask(() => deps.host.saveAppSettings(deps.getSettingsSnapshot()))
    if (!answer.success) console.error('[workspace] saveAppSettings failed:', answer.error)
    settingsError = answer.success ? null : answer.error || SAVE_FAILED
    hooks.changed()
  }

  // Does not call `changed`, so the caller has to report the status itself.
  function reset(): void {
    link.reset()
    queue.drop(() => true)
    snapshots.reset()
    sender.reset()
    unsaved.reset()
    runningSave = runningFlush = snapshotFailure = settingsError = null
  }

  return {
    queue,
    snapshots,
    sender,
    unsaved,
    flush,
    save,
    saveSettings,
    reset,
    // Functions, because plain properties would keep the values from creation.
    runningSave: () => runningSave,
    runningFlush: () => runningFlush,
    snapshotFailure: () => snapshotFailure,
    settingsError: () => settingsError,
  }
}
