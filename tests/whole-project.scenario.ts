import { cpSync, existsSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { aFullBook, BOOK_FILES } from '@main/archives/testing'
import { mirrorOf } from '@main/backups/layout'
import { jimengOutputRoot, jimengTaskDatabasePath } from '@main/projects/jimeng-tasks'
import { readTableCatalog } from '@main/projects/table-catalog'
import { dumpRows, filesUnder } from '@main/projects/testing'
import { writeFiles } from '@main/skills/testing'
import { openDatabase } from '@main/support/sqlite'
import { getWorkspaceDbPath } from '@main/workspace/paths'
import { aChapter, aProject, aVolume, aWorkspace } from '@shared/testing/builders'
import { expect, test } from 'vitest'
import { openStudio, type Studio } from './harness'
import { openChapter } from './harness/chapter-studio'
import { command, jobInput } from './harness/decomposition'
import { APP_STORE } from './harness/interface'
import { askLongText, jobAtRest, startAssetJob } from './harness/long-text'
import { anEpisode } from './harness/review'

const SECRET = '不可告人的暗号'
const dataOf = (studio: Studio) => join(studio.userDataDir, 'data')

/** A drama with something of every kind, and a novel beside it. */
function library() {
  const full = aFullBook(2)
  const chapters = [anEpisode(1, `△${SECRET}。`), anEpisode(2)]
  const novel = { outlineVolumes: [aVolume({ id: 'v2' })], chapters: [aChapter({ id: 'c3', volumeId: 'v2' })] }
  return {
    ...full,
    // The next load files the texts of a reference work under some project.
    knowledgeDocuments: full.knowledgeDocuments?.filter(({ id }) => id !== 'chunk'),
    projects: [{ ...full.projects[0]!, projectKind: 'short-drama' as const }, aProject({ id: 'p2', title: '长夜' })],
    workspaces: { p1: { ...full.workspaces.p1!, chapters }, p2: aWorkspace(novel) },
  }
}

/** What keeps something of its own beside the workspace's database. */
async function useSubjects(studio: Studio): Promise<void> {
  const { access } = await startAssetJob(studio, [SECRET])
  const [model] = await command(studio, { operation: 'models' })
  await command(studio, { operation: 'create', input: jobInput([SECRET], model!) })
  expect(await studio.call('openVqCanvas', { projectId: 'p1', chapterId: 'c1' })).toMatchObject({ success: true })
  expect(await studio.call('closeVqCanvas', undefined)).toMatchObject({ success: true })
  await jobAtRest(studio, access)
}

/** The studio makes one before it puts a work into the cloud. */
async function backUp(studio: Studio): Promise<string> {
  const shared = await studio.call('importLocalCloudProject', { projectId: 'p1', userConfirmed: true })
  expect(shared).toMatchObject({ success: true })
  const folder = join(studio.userDataDir, 'backups')
  const name = readdirSync(folder).find((one) => one.endsWith('before-cloud-sync')) ?? ''
  return mirrorOf(join(folder, name))
}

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
    .filter((entry) => entry.isFile())
    .map((entry) => join(entry.parentPath, entry.name))
  return [...databases.flatMap(rowsOf).filter(isTrace), ...files.filter((file) => isTrace(file) || holdsTrace(file))]
}

test('a project that has used every subject is whole in a backup, and its deletion leaves nothing of it', async () => {
  const studio = await openStudio({
    workspace: library(),
    prepare(root) {
      writeFiles(join(root, 'data'), BOOK_FILES)
      writeFiles(root, { 'project-skills/p1/tone/SKILL.md': `---\nname: tone\ndescription: 语气\n---\n${SECRET}` })
    },
  })
  await useSubjects(studio)
  const ownRows = (at: Studio) =>
    rowsOf(getWorkspaceDbPath(dataOf(at))).filter((row) => !/^(?:performance_events|cloud_sync_\w+) /.test(row))
  const [rows, files] = [ownRows(studio), filesUnder(dataOf(studio))]
  const backup = await backUp(studio)
  const restored = await openStudio({
    cloud: { shared: true, url: studio.cloud.url },
    prepare: (to) => cpSync(backup, to, { recursive: true }),
  })
  expect(ownRows(restored)).toEqual(rows)
  expect(filesUnder(dataOf(restored))).toMatchObject(files)
  expect((await askLongText(restored, { operation: 'list', projectId: 'p1' })).items).toHaveLength(1)
  expect(await command(restored, { operation: 'list', projectId: 'p1' })).toHaveLength(1)
  await openChapter(restored, 'c1')
  await restored.page.getByText(SECRET).first().waitFor()
  await restored.dispose()

  fillOtherTables(getWorkspaceDbPath(dataOf(studio)))
  keepVideoOfOwnAccount(studio)
  const kept = ['long-text-decomposition', 'asset-decomposition', 'project-scopes', 'project-skills', 'video/p1.mp4']
  expect(tracesOf(studio)).toEqual(expect.arrayContaining(kept.map((name) => expect.stringContaining(name))))
  await studio.page.evaluate(`${APP_STORE}.deleteProject('p1')`)
  await studio.restart()
  const tombstone = expect.stringMatching(/^deleted_local_projects /)
  expect(tracesOf(studio)).toEqual([tombstone, tombstone])
  expect([...studio.pageErrors, ...restored.pageErrors]).toEqual([])
})
