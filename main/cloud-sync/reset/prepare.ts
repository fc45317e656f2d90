/*
 * Clears a bound project's sync bookkeeping in one transaction and returns how much was retired,
 * cleared or kept. Open outbox operations and conflicts are closed with a reason, records of the
 * automatic graph types are deleted, and unsent drafts are only counted. Revision and cursor go
 * back to their starting values last. The project's own content is not touched here.
 */
import { inTransaction, type SqliteDatabase } from '@main/support/sqlite'
import { statement } from '@main/workspace/rows/statements'
import { AUTOMATIC_TEAM_GRAPH_TYPES } from '@shared/cloud-sync/entity-types'
import type { CloudAuthoritativePullPreparation } from '@shared/cloud-sync/outcomes'
import { nowIso } from '@shared/values'
import { readWorkspaceCloudProjectBinding } from '../state/binding'

/**
 * The names go into the SQL text unescaped, so only constant type names from the code belong here.
 */
const inList = (types: readonly string[]) => types.map((type) => `'${type}'`).join(', ')
const GRAPH_TYPES = inList(AUTOMATIC_TEAM_GRAPH_TYPES)
const DRAFT_TYPES = inList(['chapter', 'chapter_version', 'chapter_parallel_document'])

/** Forgets what the project knows of the cloud, so that the pull that follows takes the cloud's word for everything. */
export function prepareWorkspaceCloudAuthoritativePull(
  db: SqliteDatabase,
  localProjectId: string,
): CloudAuthoritativePullPreparation {
  // Checked before the transaction, so an unbound project fails with nothing changed.
  const binding = readWorkspaceCloudProjectBinding(db, localProjectId)
  if (!binding) throw new Error('该作品尚未绑定团队云')
  const { cloudProjectId, ownerType } = binding
  const now = nowIso()
  // The project id is bound last, so the project's placeholder must be the final one in each
  // statement passed here.
  const change = (sql: string, ...values: unknown[]) => statement(db, sql).run(...values, localProjectId).changes
  return inTransaction(db, () => {
    change('DELETE FROM cloud_sync_orphans WHERE project_id = ?')
    change('DELETE FROM cloud_sync_agreed WHERE project_id = ?')
    const preparation = {
      cloudProjectId,
      ownerType,
      retiredOutboxOperations: change(
        `UPDATE cloud_sync_outbox SET status = 'done', next_attempt_at = '', updated_at = ?,
          last_error = 'superseded-by-cloud-authoritative-pull'
          WHERE status IN ('pending', 'in_flight', 'retry', 'blocked') AND project_id = ?`,
        now,
      ),
      clearedAutomaticEntities: change(
        `DELETE FROM cloud_sync_entities WHERE entity_type IN (${GRAPH_TYPES}) AND project_id = ?`,
      ),
      resolvedConflicts: change(
        `UPDATE cloud_sync_conflicts SET status = 'resolved', resolution = 'cloud-authoritative-reset', resolved_at = ?
          WHERE status = 'open' AND project_id = ?`,
        now,
      ),
      clearedImagePublications: change('DELETE FROM cloud_sync_image_publications WHERE project_id = ?'),
      preservedDraftEntities: Number(
        statement(
          db,
          `SELECT count(*) AS count FROM cloud_sync_entities
            WHERE dirty = 1 AND entity_type IN (${DRAFT_TYPES}) AND project_id = ?`,
        ).get(localProjectId)?.count,
      ),
    }
    change(
      `UPDATE cloud_sync_projects SET sync_status = 'syncing', cloud_revision = 0, last_pulled_cursor = '',
        last_error = '', updated_at = ? WHERE local_project_id = ?`,
      now,
    )
    return preparation
  })
}
