import { inTransaction, quoteIdentifier as quoted, type SqliteDatabase } from '@main/support/sqlite'
import { readOwnedDocuments } from '@main/workspace/rows/owned-documents'
import { ensureDeletedLocalProjectsSchema } from '@main/workspace/tombstones'
import { isProjectId } from '@shared/projects/id'
import { nowIso } from '@shared/values'
import { type CatalogTable, readTableCatalog } from './table-catalog'

interface PurgedTable extends CatalogTable {
  /** The temporary table with the row ids that go. */
  selection: string
}

function selectOwnedRows(db: SqliteDatabase, table: PurgedTable, projectId: string): void {
  db.exec(`CREATE TABLE ${table.selection} (id INTEGER PRIMARY KEY)`)
  if (table.ownerColumns.length === 0) return
  const owners = table.ownerColumns.map(quoted).join(', ')
  db.prepare(`INSERT INTO ${table.selection} SELECT rowid FROM ${quoted(table.name)} WHERE ? IN (${owners})`).run(
    projectId,
  )
}

/** Adds whatever refers to a selected row, until nothing is left that does. */
function selectReferringRows(db: SqliteDatabase, tables: PurgedTable[]): void {
  const steps = tables.flatMap((table) =>
    table.foreignKeys.flatMap((key) => {
      const parent = tables.find(({ name }) => name === key.parent)
      if (!parent) return []
      const matches = key.columns.map(({ from, to }) => `parent.${quoted(to)} = child.${quoted(from)}`).join(' AND ')
      return db.prepare(`INSERT OR IGNORE INTO ${table.selection}
        SELECT child.rowid FROM ${quoted(table.name)} AS child JOIN ${quoted(parent.name)} AS parent ON ${matches}
        WHERE parent.rowid IN (SELECT id FROM ${parent.selection})`)
    }),
  )
  let added: number
  do added = steps.reduce((sum, step) => sum + step.run().changes, 0)
  while (added > 0)
}

/** Removes the project's rows and writes its tombstone, in one transaction. Answers how many rows it deleted. */
export function deleteProjectLocalRecords(db: SqliteDatabase, projectId: string): number {
  if (!isProjectId(projectId)) throw new Error('项目 ID 无效')
  ensureDeletedLocalProjectsSchema(db)
  // The selections are made inside the transaction, so a rollback takes them along.
  return inTransaction(db, () => {
    db.pragma('defer_foreign_keys = ON')
    const tables = readTableCatalog(db)
      .filter(({ name }) => name !== 'deleted_local_projects')
      // First the project's tie to the cloud, or the rows that go would be marked as deletions to send.
      .sort((a, b) => Number(b.name === 'cloud_sync_projects') - Number(a.name === 'cloud_sync_projects'))
      .map((table, index) => ({ ...table, selection: `temp.vq_project_delete_${index}` }))
    for (const table of tables) selectOwnedRows(db, table, projectId)
    selectReferringRows(db, tables)

    let count = 0
    for (const { name, selection } of tables) {
      count += db.prepare(`DELETE FROM ${quoted(name)} WHERE rowid IN (SELECT id FROM ${selection})`).run().changes
      db.exec(`DROP TABLE ${selection}`)
    }
    if (tables.some(({ name }) => name === 'app_settings')) {
      db.prepare(
        `UPDATE app_settings SET selected_project_id = coalesce((SELECT id FROM projects ORDER BY rowid LIMIT 1), '')
          WHERE selected_project_id = ?`,
      ).run(projectId)
    }
    db.prepare('INSERT OR IGNORE INTO deleted_local_projects (id, deleted_at) VALUES (?, ?)').run(projectId, nowIso())
    return count
  })
}

/** The adaptation run that only this project's fusion board still needed, since its book is gone from the library. */
export function deleteAbandonedAdaptationRun(db: SqliteDatabase, projectId: string): void {
  const named = "iif(json_valid(fusion_workspace_json), fusion_workspace_json ->> '$.adaptationRunId', NULL)"
  db.prepare(
    `DELETE FROM adaptation_deconstruction_runs
      WHERE id IN (SELECT ${named} FROM project_workspace_settings WHERE id = @projectId)
        AND id NOT IN (SELECT coalesce(${named}, '') FROM project_workspace_settings WHERE id <> @projectId)
        AND reference_work_id NOT IN (SELECT id FROM reference_works)`,
  ).run({ projectId })
}

/** The documents of a book in the library outlive the project that they happened to be filed under. */
export function releaseLibraryDocuments(db: SqliteDatabase, projectId: string): void {
  const ofLibrary = readOwnedDocuments(db).filter((each) => each.projectId === projectId && each.owners.size > 0)
  db.prepare(
    `UPDATE knowledge_documents SET project_id = '', metadata_json = json_remove(metadata_json, '$.projectId')
      WHERE json_valid(metadata_json) AND id IN (SELECT value FROM json_each(?))`,
  ).run(JSON.stringify(ofLibrary.map(({ id }) => id)))
}
