import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { jimengOutputRoot, jimengTaskDatabasePath } from '@main/projects/jimeng-tasks'
import { readTableCatalog } from '@main/projects/table-catalog'
import { dumpRows } from '@main/projects/testing'
import { writeFiles } from '@main/skills/testing'
import { openDatabase } from '@main/support/sqlite'
import { getWorkspaceDbPath } from '@main/workspace/paths'
import { expect, test } from 'vitest'
import type { Studio } from './harness'
import { APP_STORE } from './harness/interface'
import { openWholeProject, SECRET } from './harness/whole-project'

/** A row of the project in each of its tables that has none yet. */
function fillOtherTables(file: string): void {
  const db = openDatabase(file)
  db.pragma('foreign_keys = OFF')
  db.pragma('ignore_check_constraints = ON')
  for (const { name, ownerColumns } of readTableCatalog(db)) {
    if (ownerColumns.length === 0) continue
    if (db.prepare(`SELECT 1 FROM ${name} WHERE 'p1' IN (${ownerColumns})`).get()) continue
    const needed = db
      .prepare<[string], { name: string; type: string }>(
        'SELECT name, type FROM pragma_table_info(?) WHERE pk OR ("notnull" AND dflt_value IS NULL)',
      )
      .all(name)
      .filter((column) => !ownerColumns.includes(column.name))
    const columns = [...ownerColumns, ...needed.map((column) => column.name)]
    const sampleOf = (column: (typeof needed)[number]) => {
      // The only one that every save reads.
      if (column.name === 'entity_type') return 'character'
      if (column.type === 'BLOB') return Buffer.from(name)
      return /INT|REAL/.test(column.type) ? 1 : name
    }
    const values = [...ownerColumns.map(() => 'p1'), ...needed.map(sampleOf)]
    db.prepare(`INSERT INTO ${name} (${columns}) VALUES (${columns.map(() => '?')})`).run(...values)
  }
  db.close()
}

/** As it is when a video has come. */
function keepVideoOfOwnAccount({ userDataDir }: Studio): void {
  const folder = join(jimengOutputRoot(userDataDir), 'video')
  writeFiles(folder, { 'p1.mp4': SECRET })
  const db = openDatabase(jimengTaskDatabasePath(userDataDir))
  db.prepare(
    "INSERT INTO jimeng_local_tasks (submit_id, project_id, status, output_dir) VALUES ('video', 'p1', 'succeeded', ?)",
  ).run(folder)
  db.close()
}

const rowsOf = (file: string) => {
  const db = openDatabase(file, { readonly: true })
  const rows = dumpRows((sql) => db.prepare(sql).all())
  db.close()
  return rows
}

/** Whatever still names the project or quotes it. */
function tracesOf({ userDataDir }: Studio): string[] {
  const isTrace = (text: string) => /"p1"|\/p1\/|不可告人/.test(text)
  const holdsTrace = (file: string) => [SECRET, '"p1"'].some((text) => readFileSync(file).includes(text))
  const databases = [getWorkspaceDbPath(join(userDataDir, 'data')), jimengTaskDatabasePath(userDataDir)]
  const files = ['data', 'project-skills', 'jimeng-local', 'Partitions', 'project-session-cleanup-v1']
    .map((folder) => join(userDataDir, folder))
    .filter(existsSync)
    .flatMap((folder) => readdirSync(folder, { recursive: true, withFileTypes: true }))
    // In the noise of the spare room, any four letters may stand.
    .filter((entry) => entry.isFile() && entry.name !== 'spare-room.tmp')
    .map((entry) => join(entry.parentPath, entry.name))
  return [...databases.flatMap(rowsOf).filter(isTrace), ...files.filter((file) => isTrace(file) || holdsTrace(file))]
}

test('the deletion of a project that has used every subject leaves nothing of it', async () => {
  const studio = await openWholeProject()
  fillOtherTables(getWorkspaceDbPath(join(studio.userDataDir, 'data')))
  keepVideoOfOwnAccount(studio)
  const kept = ['long-text-decomposition', 'asset-decomposition', 'project-scopes', 'project-skills', 'video/p1.mp4']
  expect(tracesOf(studio)).toEqual(expect.arrayContaining(kept.map((name) => expect.stringContaining(name))))
  await studio.page.evaluate(`${APP_STORE}.deleteProject('p1')`)
  await studio.restart()
  const tombstone = expect.stringMatching(/^deleted_local_projects /)
  expect(tracesOf(studio)).toEqual([tombstone, tombstone])
  expect(studio.pageErrors).toEqual([])
})
