import type { SqliteDatabase } from '@main/support/sqlite'
import { statement } from '@main/workspace/rows/statements'
import { readWorkspaceCloudProjectBinding } from '../state/binding'
import type { SyncRequest } from './coordinator'

/**
 * The run that a write to a project calls for. One's own typing can gather. In a team's project the text of the chapters
 * waits to be published, while teammates wait for everything else.
 */
export function requestAfterMarks(db: SqliteDatabase, projectId: string): SyncRequest | undefined {
  if (readWorkspaceCloudProjectBinding(db, projectId)?.ownerType !== 'team') {
    return { reason: 'workspace-mutation', projectId }
  }
  const newest = statement(
    db,
    `SELECT entity_type FROM cloud_sync_entities WHERE project_id = ? AND dirty = 1
      ORDER BY updated_at DESC, entity_type = 'chapter' LIMIT 1`,
  ).get(projectId)
  if (newest?.entity_type === 'chapter') return undefined
  return { reason: 'graph-entity-change', projectId, immediate: true }
}
