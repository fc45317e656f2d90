import type { SqliteDatabase } from '@main/support/sqlite'
import { aChapter, aCharacter, aPayload } from '@shared/testing/builders'
import { expect, it } from 'vitest'
import { openBoundWorkspace } from '../testing'
import { readWorkspaceCloudProjectBinding } from './binding'
import {
  markCloudWorkspaceConflictsResolved,
  readConflictsToDecide,
  readOpenCloudWorkspaceConflicts,
  recordCloudWorkspaceConflicts,
  recordOpenChapterConflict,
  resolveNonActionableWorkspaceCloudConflicts,
} from './conflicts'
import { readSyncRow } from './dirty'
import { readWorkspaceCloudSyncProject } from './overview'
import {
  markProjectCloudArchived,
  markProjectCloudRestored,
  markProjectSyncError,
  pauseWorkspaceCloudSync,
} from './project-marks'

const book = () =>
  aPayload({ chapters: [aChapter({ content: '<p>雾</p>' })], characters: [aCharacter({ id: 'hero' })] })
const CHAPTER = { entityType: 'chapter', entityId: 'c1' }
const conflict = {
  projectId: 'p1',
  ...CHAPTER,
  baseRevision: 1,
  localPayload: { content: '<p>雾</p>' },
  remotePayload: { content: '<p>灯</p>' },
  localDeleted: false,
  remoteDeleted: false,
}
const stored = (db: SqliteDatabase) =>
  db.prepare('SELECT id, status, resolution FROM cloud_sync_conflicts ORDER BY rowid').raw().all()

it.each([
  ['team', 'auto-local-draft-preserved'],
  ['personal', 'auto-cloud-latest'],
] as const)(
  'a conflict from the cloud of a %s project is settled, and no edit is forgotten',
  async (ownerType, word) => {
    const { db } = await openBoundWorkspace(ownerType, book())
    db.exec("UPDATE chapters SET content = '<p>新</p>'")
    recordOpenChapterConflict(db, { ...conflict, remotePayloadHash: 'x' })
    recordCloudWorkspaceConflicts(db, [{ ...conflict, conflictId: 'theirs' }])
    expect(stored(db)).toMatchObject([
      [expect.stringMatching(/^local-/), 'superseded', 'deduped'],
      ['theirs', 'resolved', word],
    ])
    expect(readSyncRow(db, 'p1', CHAPTER)).toMatchObject({ dirty: true })
    expect(readWorkspaceCloudProjectBinding(db, 'p1')).toMatchObject({ cloudRevision: 0, lastPulledCursor: '' })
  },
)

it('an open conflict waits for the user, always about the newest version, and closes when both sides agree', async () => {
  const { db } = await openBoundWorkspace('team', book())
  const record = (remotePayloadHash: string) => recordOpenChapterConflict(db, { ...conflict, remotePayloadHash })
  expect([record('v1'), record('v1'), record('v2'), record('v1')]).toEqual([true, false, true, true])
  const [open, ...others] = readOpenCloudWorkspaceConflicts(db, 'p1')
  expect(others).toEqual([])
  db.exec("UPDATE chapters SET content = '<p>雾，还有</p>'")
  expect(readConflictsToDecide(db, 'p1')).toMatchObject([
    { localPayload: { content: '<p>雾，还有</p>' }, remotePayload: { content: '<p>灯</p>' }, localDeleted: false },
  ])
  resolveNonActionableWorkspaceCloudConflicts(db, 'p1')
  expect(readOpenCloudWorkspaceConflicts(db, 'p1')).toEqual([open])
  markCloudWorkspaceConflictsResolved(db, [open!.id], 'local')
  expect(record('v2')).toBe(true)

  db.exec('DELETE FROM chapters')
  recordOpenChapterConflict(db, { ...conflict, remotePayload: null, remoteDeleted: true, remotePayloadHash: 'gone' })
  resolveNonActionableWorkspaceCloudConflicts(db, 'p1')
  expect(readOpenCloudWorkspaceConflicts(db, 'p1')).toEqual([])
})

it('the overview says what matters most of a project', async () => {
  const { db } = await openBoundWorkspace('team', book())
  const overview = () => {
    const { status, pendingEntities, lastError } = readWorkspaceCloudSyncProject(db, { id: 'p1', title: '' })
    return [status, pendingEntities, lastError]
  }
  const seen = [overview()]
  const after = (change: () => unknown) => {
    change()
    seen.push(overview())
  }
  after(() => db.exec("UPDATE chapters SET content = '<p>新</p>'"))
  after(() => db.exec("UPDATE characters SET role = '主角'"))
  after(() => markProjectSyncError(db, 'p1', '断网'))
  after(() => recordOpenChapterConflict(db, { ...conflict, remotePayloadHash: 'v1' }))
  after(() => markProjectCloudArchived(db, 'p1'))
  after(() => expect(markProjectCloudRestored(db, 'cloud-1')).toEqual(['p1']))
  after(() => expect(pauseWorkspaceCloudSync(db, 'p1')).toBe(true))
  expect(seen).toEqual([
    ['synced', 0, ''],
    ['synced', 0, ''],
    ['pending', 1, ''],
    ['error', 1, '断网'],
    ['conflict', 1, '断网'],
    ['archived', 1, ''],
    ['conflict', 1, ''],
    ['local', 2, ''],
  ])
  expect(pauseWorkspaceCloudSync(db, 'another')).toBe(false)
})
