/*
 * Answers the ids of the records that hang on a chapter: first the rows of two tables that name it
 * in `chapter_id`, then its asset association. It only reads; deleting is left to the caller.
 */
import type { SqliteDatabase } from '@main/support/sqlite'
import { cellText } from '@main/workspace/rows/codec'
import { statement } from '@main/workspace/rows/statements'
import { TABLES } from '@main/workspace/rows/tables'
import type { WorkspaceCloudEntity } from '@shared/cloud-sync/entities'

/** What goes with a chapter that is deleted. */
const BELONGINGS = [
  { table: TABLES.chapterVersions, entityType: 'chapter_version' },
  { table: TABLES.chapterParallelDocuments, entityType: 'chapter_parallel_document' },
]

type EntityId = Pick<WorkspaceCloudEntity, 'entityType' | 'entityId'>

export function readChapterBelongings(db: SqliteDatabase, projectId: string, chapterId: string): EntityId[] {
  const records = BELONGINGS.flatMap(({ table, entityType }) => {
    const sql = `SELECT id FROM ${table.name} WHERE project_id = ? AND chapter_id = ?`
    const rows = statement(db, sql).all(projectId, chapterId)
    return rows.map(({ id }) => ({ entityType, entityId: cellText(id) }))
  })
  // The association bears the id of the chapter itself, so it is named without a query, even if
  // none is stored.
  return [...records, { entityType: 'chapter_asset_association', entityId: chapterId }]
}
