/*
 * Drives a seeded workspace through page saves, a worker batch, direct SQL and a project deletion,
 * and checks which rows appear in `cloud_sync_marks`. `openBound` seeds project `p1`, ties it to a
 * cloud project under the given owner type, and hands back readers for the marks and for the
 * number of reports. The table of edits expects different marks for personal and team owners,
 * while the last test follows one team database through successive writes, so its steps depend on
 * their order.
 */
import { deleteProjectLocalRecords } from '@main/projects/purge-records'
import { aChapter, aCharacter, aParallelDocument, aPayload } from '@shared/testing/builders'
import type { WorkspacePayload } from '@shared/workspace/types'
import { expect, it } from 'vitest'
import { aMutation, openSeededWorkspace } from './testing'

async function openBound(ownerType: string) {
  const chapters = [aChapter(), aChapter({ id: 'c2' })]
  const workspace = await openSeededWorkspace(
    aPayload({
      chapters,
      characters: [aCharacter({ id: 'hero' })],
      chapterParallelDocuments: [aParallelDocument({ id: 'split' })],
    }),
  )
  const db = await workspace.store.ensureWorkspaceDb()
  // A deleted chapter reads as `chapter:c1 gone`. Sorting makes the result independent of row
  // order, so expected lists must be alphabetical.
  const sql = "SELECT entity_type || ':' || entity_id || iif(deleted, ' gone', '') FROM cloud_sync_marks"
  const marks = () => db.prepare<[], string>(sql).pluck().all().sort()
  // Seeding came before the binding and has left no marks, so whatever shows up later stems from
  // the test's own writes.
  expect(marks()).toEqual([])
  db.prepare(
    `INSERT INTO cloud_sync_projects (local_project_id, cloud_project_id, owner_type, cloud_revision, created_at, updated_at)
    VALUES ('p1', 'cloud', ?, 7, '', '')`,
  ).run(ownerType)
  let reports = 0
  workspace.store.steps.add('test', { afterSyncMarks: ([projectId]) => projectId === 'p1' && reports++ })
  return { ...workspace, db, marks, reports: () => reports }
}

type Edit = (page: WorkspacePayload) => void
const workspaceOf = (page: WorkspacePayload) => page.workspaces.p1!

// Each row holds a title, the edit, then the marks for a personal and for a team owner.
it.each<[string, Edit, string[], string[]]>([
  ['an edit', (page) => (workspaceOf(page).characters[0]!.name = '周岚'), ['character:hero'], ['character:hero']],
  [
    'a deletion, with what goes by a foreign key',
    (page) => workspaceOf(page).chapters.shift(),
    ['chapter:c1 gone', 'chapter_asset_association:c1 gone', 'chapter_parallel_document:split gone', 'project:p1'],
    ['chapter:c1 gone', 'chapter_asset_association:c1 gone'],
  ],
  ['another order', (page) => workspaceOf(page).chapters.reverse(), ['project:p1'], []],
  ['a time stamp', (page) => (page.projects[0]!.lastEdited = '2025-03-02T00:00:00.000Z'), [], []],
  [
    'the choice of a work of the library',
    (page) => (page.projects[0]!.selectedReferenceWorkIds = ['work']),
    ['project:p1', 'reference_work:work'],
    [],
  ],
])('%s leaves its marks', async (_, edit, ofPersonal, ofTeam) => {
  for (const [ownerType, expected] of [
    ['personal', ofPersonal],
    ['team', ofTeam],
  ] as const) {
    // Opened anew for each owner type, so marks of the personal run can't show up in the team run.
    const { load, save, marks } = await openBound(ownerType)
    const page = await load()
    edit(page)
    await save(page)
    expect(marks()).toEqual(expected)
  }
})

it('the worker marks too, every writer is reported, and a deleted project leaves nothing', async () => {
  const { channels, marks, db, reports } = await openBound('team')
  await channels.invoke('mutateWorkspaceBatch', { mutations: [aMutation('c2', { content: '<p>新</p>' })] })
  expect(marks()).toEqual(['chapter:c2'])
  expect(reports()).toBe(1)
  db.exec("UPDATE characters SET role = '主角'; UPDATE characters SET role = '配角'")
  // Two updates raise the count by only one, from 1 to 2, and it is read after a turn of the event
  // loop.
  await new Promise(setImmediate)
  expect(reports()).toBe(2)
  // 7 is the revision that `openBound` put into the binding.
  expect(db.prepare('SELECT DISTINCT cloud_revision FROM cloud_sync_entities').pluck().all()).toEqual([7])
  deleteProjectLocalRecords(db, 'p1')
  expect(marks()).toEqual([])
})
