import { inTransaction, type SqliteDatabase } from '@main/support/sqlite'
import { statement } from '@main/workspace/rows/statements'
import { holdsTeamText } from '../state/binding'
import { pullFromTheBeginning } from '../state/conflicts'

/**
 * An older archive knows nothing of the chapters that a team has published since. This machine forgets that it ever had
 * them, and the next pull brings them back. False when there is nothing to bring.
 */
export function letPublishedChaptersReturn(
  db: SqliteDatabase,
  projectId: string,
  chapterIds: readonly string[],
): boolean {
  if (chapterIds.length === 0 || !holdsTeamText(db, projectId)) return false
  const sql = `DELETE FROM cloud_sync_entities
    WHERE project_id = ? AND entity_type = 'chapter' AND entity_id = ? AND deleted = 1`
  inTransaction(db, () => {
    for (const chapterId of chapterIds) statement(db, sql).run(projectId, chapterId)
    pullFromTheBeginning(db, [projectId])
  })
  return true
}
