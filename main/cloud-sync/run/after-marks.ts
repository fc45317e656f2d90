import type { SqliteDatabase } from '@main/support/sqlite'
import { statement } from '@main/workspace/rows/statements'
import { readWorkspaceCloudProjectBinding } from '../state/binding'
import type { SyncRequest } from './coordinator'

/** Without the chapters, the newest mark that no run has looked at: what it stands for is not built yet, or was deleted. */
const NEWEST_MARK = `SELECT max(updated_at) AS time FROM cloud_sync_entities
  WHERE project_id = ? AND dirty = 1 AND entity_type <> 'chapter' AND (payload_hash = '' OR deleted = 1)`

/**
 * The run that a write to a project calls for. One's own typing can gather. In a team's project the text of the chapters
 * waits to be published, while teammates wait for everything else, also for what was written together with a chapter.
 */
export function createRequestsAfterMarks() {
  /** By project, the mark for which a run was asked last. Whoever types on asks for no other. */
  const answered = new Map<string, unknown>()

  return (db: SqliteDatabase, projectId: string): SyncRequest | undefined => {
    if (readWorkspaceCloudProjectBinding(db, projectId)?.ownerType !== 'team') {
      return { reason: 'workspace-mutation', projectId }
    }
    const newest = statement(db, NEWEST_MARK).get(projectId)?.time
    if (!newest || newest === answered.get(projectId)) return undefined
    answered.set(projectId, newest)
    return { reason: 'graph-entity-change', projectId, immediate: true }
  }
}
