// What a page asks about books that it does not hold.
import type { SqliteDatabase } from '@main/support/sqlite'
import type { LoggedBook } from '@shared/knowledge/ai-run-log'
import { uniqueTrimmedList } from '@shared/values'
import { cellText } from './rows/codec'
import { statement } from './rows/statements'
import { TABLES } from './rows/tables'
import { readWorkspaceSnapshot } from './snapshot/read'

/** The books without any run are left out, and so are the chapters that no run names. */
export function readRunLogs(db: SqliteDatabase, held: readonly string[]): Record<string, LoggedBook> {
  const owners = statement(db, 'SELECT DISTINCT project_id AS id FROM ai_runs').all()
  const books = owners.map(({ id }) => cellText(id)).filter((id) => !held.includes(id))
  const { workspaces } = readWorkspaceSnapshot(db, { tables: [TABLES.projects, TABLES.aiRuns], books })
  const chapter = statement(db, 'SELECT id, title FROM chapters WHERE project_id = ? AND id = ?')
  return Object.fromEntries(
    Object.entries(workspaces).map(([projectId, { aiRuns }]) => {
      const rows = uniqueTrimmedList(aiRuns.map(({ chapterId }) => chapterId)).flatMap((id) =>
        chapter.all(projectId, id),
      )
      return [
        projectId,
        { aiRuns, chapters: rows.map(({ id, title }) => ({ id: cellText(id), title: cellText(title) })) },
      ]
    }),
  )
}

const ASSETS = [TABLES.characters, TABLES.sceneFamilies, TABLES.sceneLocations, TABLES.propItems]

export function readAssetIds(db: SqliteDatabase): string[] {
  const sql = ASSETS.map(({ name }) => `SELECT id FROM ${name}`).join(' UNION ')
  return statement(db, sql)
    .all()
    .map(({ id }) => cellText(id))
}
