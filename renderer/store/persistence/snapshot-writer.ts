import type { ExplicitCloudDelete, WorkspacePayload } from '@shared/workspace/types'
import type { HostLink } from './host-link'
import type { PersistenceDeps, SaveResult } from './types'
import type { UnsavedChanges } from './unsaved-changes'

export const SAVE_FAILED = '保存失败'
const STALE_SAVE = '工作区已更新，等待最新数据后重试保存；未保存正文仍保留在页面中'
const MAX_DELETES_PER_SAVE = 500

export type SnapshotWriter = ReturnType<typeof createSnapshotWriter>

/** Writes the whole workspace, together with the deletions that the user asked for since the last write. */
export function createSnapshotWriter(deps: PersistenceDeps, link: HostLink, unsaved: UnsavedChanges) {
  const deletes = new Map<string, ExplicitCloudDelete>()
  let savedRevision: number | null = null

  const waitingDeletes = () => [...deletes].slice(0, MAX_DELETES_PER_SAVE)

  function withRemarks(snapshot: WorkspacePayload, carried = waitingDeletes()): WorkspacePayload {
    const overwritten = unsaved.overwritten()
    return {
      ...snapshot,
      __replacedBodies: deps.bodies.replacedFingerprints(),
      ...(carried.length > 0 && { __explicitCloudDeletes: carried.map(([, entry]) => entry) }),
      ...(overwritten.length > 0 && { __overwrittenTexts: overwritten }),
      __crossedNumbers: unsaved.crossedNumbers(),
    }
  }

  async function write(): Promise<SaveResult> {
    const revision = deps.snapshotRevision()
    const snapshot = deps.serializeWorkspaceState()
    const carried = waitingDeletes()
    const payload = withRemarks(snapshot, carried)

    const received = unsaved.received()
    const noteSaved = unsaved.saving(snapshot)
    const answer = await link.ask(() => deps.host.saveWorkspace(payload))
    if (!answer.success) {
      console.error('[workspace] saveWorkspace failed:', answer.error)
      return { success: false, error: answer.error || SAVE_FAILED }
    }
    // The host's newer workspace usually arrives before this answer, and nothing else would start another save.
    if (answer.skipped && unsaved.received() > received) return write()
    if (answer.skipped) return { success: false, skipped: true, error: STALE_SAVE }

    savedRevision = revision
    noteSaved()
    for (const [key, entry] of carried) if (deletes.get(key) === entry) deletes.delete(key)
    deps.bodies.markSnapshotStored(snapshot)
    return { success: true, warning: answer.warning }
  }

  return {
    write,
    /** For a publication, which the host writes when the page does not live to save. */
    withRemarks: (snapshot: WorkspacePayload) => withRemarks(snapshot),
    hasChanges: () => deletes.size > 0 || unsaved.overwritten().length > 0 || savedRevision !== deps.snapshotRevision(),
    hasDeletes: () => deletes.size > 0,
    /** The host lacks something that was saved before. */
    outdate: () => void (savedRevision = null),
    queueDelete(entry: ExplicitCloudDelete): void {
      deletes.set([entry.projectId, entry.entityType, entry.entityId].join('\0'), entry)
    },
    reset(): void {
      deletes.clear()
      savedRevision = null
    },
  }
}
