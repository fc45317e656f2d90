// Where the chapters of a team's work were last compared with the cloud.
import { hashPayload } from '@main/support/payload-hash'
import { inTransaction, type SqliteDatabase } from '@main/support/sqlite'
import { cellText } from '@main/workspace/rows/codec'
import { statement } from '@main/workspace/rows/statements'
import { markWorkspaceCloudEntityDirty } from '@main/workspace/sync-marks'
import { payloadRecord } from '@shared/cloud-sync/entities'
import { nowIso } from '@shared/values'
import { buildWorkspaceCloudEntities } from '../entities/build'
import { semanticHashOf } from '../entities/model'
import { holdsTeamText } from '../state/binding'

const SYNC_ROW = `cloud_sync_entities AS entity
  ON entity.project_id = chapters.project_id AND entity_type = 'chapter' AND entity_id = chapters.id`

/** Never compared, or without a row at all. */
const WITHOUT_BASELINE = `SELECT id FROM chapters LEFT JOIN ${SYNC_ROW}
  WHERE chapters.project_id = ?
    AND (entity_id IS NULL OR (dirty = 1 AND last_remote_hash = '' AND last_seen_revision = 0))`

/** The next pull then reads the project from the beginning, once. */
export const hasMissingCanonicalChapterSyncBaselines = (db: SqliteDatabase, projectId: string): boolean =>
  holdsTeamText(db, projectId) && statement(db, `${WITHOUT_BASELINE} LIMIT 1`).get(projectId) !== undefined

/** After a pull from the beginning: what the cloud does not have is known to be new. */
export function completeCanonicalChapterBaselineRepair(
  db: SqliteDatabase,
  projectId: string,
  revision: number,
): string[] {
  if (!holdsTeamText(db, projectId)) return []
  return inTransaction(db, () => {
    const ids = statement(db, WITHOUT_BASELINE)
      .all(projectId)
      .map(({ id }) => cellText(id))
    const known = statement(
      db,
      `UPDATE cloud_sync_entities SET last_seen_revision = ?, updated_at = ?
        WHERE project_id = ? AND entity_type = 'chapter' AND entity_id = ?`,
    )
    for (const entityId of ids) {
      const seen = [Math.max(1, revision), nowIso(), projectId, entityId]
      if (known.run(...seen).changes > 0) continue
      markWorkspaceCloudEntityDirty(db, { projectId, entityType: 'chapter', entityId })
      known.run(...seen)
    }
    return ids
  })
}

/**
 * Other machines may leave out the rewritten text of a chapter when there is none. A chapter that differs from the cloud
 * in nothing else is no draft.
 */
export function repairCompatibleCanonicalChapterSyncState(
  db: SqliteDatabase,
  projectId: string,
  chapterId: string,
): boolean {
  if (!holdsTeamText(db, projectId)) return false
  const sql = `SELECT last_remote_hash FROM chapters JOIN ${SYNC_ROW}
    WHERE chapters.project_id = ? AND id = ? AND humanized_content = '' AND dirty = 1 AND deleted = 0
      AND last_remote_hash <> ''`
  const row = statement(db, sql).get(projectId, chapterId)
  if (!row) return false
  const [entity] = buildWorkspaceCloudEntities(db, projectId, {
    records: [{ entityType: 'chapter', entityId: chapterId }],
  })
  if (!entity) return false
  const { humanizedContent, ...payload } = payloadRecord(entity) ?? {}
  if (hashPayload(payload) !== row.last_remote_hash) return false
  statement(
    db,
    `UPDATE cloud_sync_entities SET payload_hash = ?, semantic_hash = ?, dirty = 0, updated_at = ?
      WHERE project_id = ? AND entity_type = 'chapter' AND entity_id = ?`,
  ).run(entity.payloadHash, semanticHashOf(entity), nowIso(), projectId, chapterId)
  return true
}
