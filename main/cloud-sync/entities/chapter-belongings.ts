import type { SqliteDatabase } from '@main/support/sqlite'
import { CHAPTER_ASSOCIATIONS } from '@main/workspace/chapters'
import { cellText } from '@main/workspace/rows/codec'
import { selectRow, statement, upsertRow } from '@main/workspace/rows/statements'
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
  return [...records, { entityType: 'chapter_asset_association', entityId: chapterId }]
}

/** Answers them as they stand in their new chapter. */
export function moveChapterBelongings(db: SqliteDatabase, projectId: string, from: string, to: string): EntityId[] {
  const associations = selectRow(db, CHAPTER_ASSOCIATIONS, { project_id: projectId, chapter_id: from })
  if (associations) upsertRow(db, CHAPTER_ASSOCIATIONS, { ...associations, chapter_id: to })
  for (const { table } of BELONGINGS) {
    const sql = `UPDATE ${table.name} SET chapter_id = ? WHERE project_id = ? AND chapter_id = ?`
    statement(db, sql).run(to, projectId, from)
  }
  return readChapterBelongings(db, projectId, to)
}
