// The host's side of the digests that stand in pages for versions and de-AI texts.
import { canWrite, inTransaction, type SqliteDatabase, sqliteErrorKind } from '@main/support/sqlite'
import { digestOf } from '@shared/text/digest'
import { cellText, type Row } from './rows/codec'
import { statement } from './rows/statements'
import type { Table } from './rows/tables'
import { DIGESTED_TEXTS, type DigestedTexts } from './schema/50-text-digests'

/** Reading and digesting texts takes a while, and others want to write. */
const DIGESTED_AT_ONCE = 500

/** Whether every text has its digest. One goes with its text, so counting tells, and that reads the indexes alone. */
function isComplete(db: SqliteDatabase, { table }: DigestedTexts, projectId: string): boolean {
  const sql = `SELECT (SELECT count(*) FROM ${table} WHERE project_id = ?)
    = (SELECT count(*) FROM text_digests WHERE project_id = ? AND source = ?) AS complete`
  return statement(db, sql).get(projectId, projectId, table)?.complete === 1
}

/** The digests that are still to be made, with the keys of their rows. */
function missingDigests(db: SqliteDatabase, texts: DigestedTexts, projectId: string, limit = -1): Row[] {
  const { table, column } = texts
  if (isComplete(db, texts, projectId)) return []
  const query = statement(
    db,
    `SELECT project_id, id, ${column} AS text FROM ${table} WHERE rowid IN (
      SELECT rowid FROM ${table} AS held WHERE project_id = ? AND NOT EXISTS (
        SELECT 1 FROM text_digests WHERE project_id = held.project_id AND source = ? AND id = held.id) LIMIT ?)`,
  )
  const digests: Row[] = []
  // One by one: together, the texts can be larger than the memory.
  for (const { text, ...key } of query.iterate(projectId, table, limit))
    digests.push({ ...key, digest: digestOf(cellText(text)) })
  return digests
}

/** The digests of a book's texts in one of the tables, by the ids of their rows. */
export function readTextDigests(db: SqliteDatabase, texts: DigestedTexts, projectId: string): Map<unknown, string> {
  const stored = statement(db, 'SELECT id, digest FROM text_digests WHERE project_id = ? AND source = ?')
  const digests = [...stored.all(projectId, texts.table), ...missingDigests(db, texts, projectId)]
  return new Map(digests.map(({ id, digest }) => [id, cellText(digest)]))
}

/** So that the texts of a table are read only once for their digests. What cannot be written now is, the next time. */
export function keepTextDigests(db: SqliteDatabase, { name }: Table, projectIds: readonly string[]): void {
  if (!canWrite(db)) return
  const insert = statement(db, 'INSERT INTO text_digests (project_id, source, id, digest) VALUES (?, ?, ?, ?)')
  function keepSome(texts: DigestedTexts, projectId: string): boolean {
    const digests = missingDigests(db, texts, projectId, DIGESTED_AT_ONCE)
    for (const { project_id, id, digest } of digests) insert.run(project_id, texts.table, id, digest)
    return digests.length === DIGESTED_AT_ONCE
  }
  try {
    for (const projectId of projectIds)
      for (const texts of DIGESTED_TEXTS.filter(({ table }) => table === name))
        if (!isComplete(db, texts, projectId)) while (inTransaction(db, () => keepSome(texts, projectId)));
  } catch (error) {
    if (!['full', 'busy'].includes(sqliteErrorKind(error))) throw error
  }
}
