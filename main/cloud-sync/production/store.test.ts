/*
 * Checks the local production store against a real in-memory database: leases, the merging of
 * cloud and local work items, and the items derived from a project's contents. Times are passed in
 * as fixed values, so expiry is tested to the millisecond without waiting. A test opens its own
 * store, in which project p1 already has its work items, while p2 starts with none and serves to
 * show what is kept apart between projects.
 */
import { openDatabase } from '@main/support/sqlite'
import { ensureTeamProductionSchema } from '@main/workspace/schema/32-team-production'
import { expect, it, onTestFinished } from 'vitest'
import { cacheTeamProductionBoardSnapshot, readTeamProductionBoard } from './board'
import {
  acquireLocalTeamProductionLease,
  cacheCloudTeamProductionLease,
  heartbeatLocalTeamProductionLease,
  readActiveTeamProductionLease,
  readTeamProductionLeases,
  releaseLocalTeamProductionLease,
  TEAM_PRODUCTION_LEASE_TTL_MS,
} from './leases'
import { readTeamProductionDrafts, saveTeamProductionDraft } from './revisions'
import { readWorkItems, synchronizeTeamProductionWorkItems } from './work-items'

const NOW = Date.parse('2025-03-01T08:00:00.000Z')
/**
 * The exact moment at which a lease granted at `NOW` runs out.
 */
const LATER = NOW + TEAM_PRODUCTION_LEASE_TTL_MS
const iso = (ms: number) => new Date(ms).toISOString()

const resourceKey = 'chapter:c1:main'
/**
 * The same user on two devices makes two different requesters, which is why `deviceId` can be
 * varied by itself.
 */
const request = (holderUserId: string, deviceId = 'd1') => ({
  projectId: 'p1',
  resourceKey,
  holderUserId,
  holderName: holderUserId,
  deviceId,
})
/**
 * The chapter has no title, so its items show the fallback 未命名分集 until a test supplies one.
 */
const TARGETS = {
  projectKind: 'short-drama',
  chapters: [{ id: 'c1', title: '' }],
  characters: [{ id: 'hero', name: '林晚' }],
  sceneLocations: [],
  propItems: [],
}

/**
 * The schema must exist before items are synchronized into it. The database is closed when the
 * test finishes, whether it passes or fails.
 */
function openStore() {
  const db = openDatabase(':memory:')
  onTestFinished(() => void db.close())
  ensureTeamProductionSchema(db)
  synchronizeTeamProductionWorkItems(db, 'p1', TARGETS)
  return db
}

it('a resource is one device at a time, and every grant outranks those before it', () => {
  const db = openStore()
  const first = acquireLocalTeamProductionLease(db, request('甲'), NOW)
  expect(first).toMatchObject({ acquired: true, lease: { fencingToken: 1 }, workItem: { assigneeUserId: '甲' } })
  const { lease } = first
  // The same person on a second device is refused, and the answer carries the lease that stands in
  // the way.
  expect(acquireLocalTeamProductionLease(db, request('甲', 'd2'), NOW)).toMatchObject({
    acquired: false,
    reason: 'held-by-other',
    lease,
  })
  // Asking again from the same device renews: id and token stay, and only the heartbeat and expiry
  // move, here by 1000 ms.
  const renewed = acquireLocalTeamProductionLease(db, request('甲'), NOW + 1000).lease
  expect(renewed).toEqual({ ...lease, heartbeatAt: iso(NOW + 1000), expiresAt: iso(LATER + 1000) })
  // Expiry is exclusive. At exactly `LATER + 1000` the renewed lease is already over and a
  // heartbeat cannot revive it.
  expect(() => heartbeatLocalTeamProductionLease(db, lease, LATER + 1000)).toThrow('编辑租约已失效')

  const next = acquireLocalTeamProductionLease(db, request('乙'), LATER + 1000)
  expect(next.lease.fencingToken).toBe(2)
  expect(() => heartbeatLocalTeamProductionLease(db, lease, LATER + 1000)).toThrow('编辑租约已失效')
  // An outdated lease cannot release its successor's; the call reports false and leaves the new
  // one in force.
  expect(releaseLocalTeamProductionLease(db, lease)).toBe(false)
  expect(releaseLocalTeamProductionLease(db, next.lease)).toBe(true)
  // The count goes on after a release. Tokens 1 and 2 were used, so this grant gets 3, although
  // the clock passed in is earlier than the one before.
  expect(acquireLocalTeamProductionLease(db, request('甲'), LATER).lease.fencingToken).toBe(3)
})

it("the cloud's leases lapse on time, however it writes its times", () => {
  const db = openStore()
  const { lease } = acquireLocalTeamProductionLease(db, request('甲'), NOW)
  // 16:01 at +08:00 is 08:01 UTC, 60,000 ms after `NOW`. Compared as plain text, it would seem to
  // be eight hours later.
  cacheCloudTeamProductionLease(db, { ...lease, expiresAt: '2025-03-01T16:01:00+08:00' })
  const at = (ms: number) => readActiveTeamProductionLease(db, 'p1', resourceKey, iso(ms))
  expect(at(NOW + 59_999)).toMatchObject({ scope: 'cloud' })
  expect(at(NOW + 60_000)).toBeUndefined()
  expect(readTeamProductionLeases(db, 'p2', iso(NOW + 60_000))).toEqual([])
  // The lapsed row has been deleted, not merely left out of the results.
  expect(db.prepare('SELECT count(*) FROM team_production_leases').pluck().get()).toBe(0)
})

it('an item made here takes the id that the cloud gave it, and its drafts follow', () => {
  const db = openStore()
  const board = (...workItems: ReturnType<typeof readWorkItems>) => ({ workItems, leases: [], revisions: [] })
  const local = readWorkItems(db, 'p1').find(({ stage }) => stage === 'script')!
  const draft = { projectId: 'p1', resourceKey, baseRevision: 0, author: { id: '甲', name: '甲' } }
  saveTeamProductionDraft(db, { ...draft, workItemId: local.id, content: '一稿' })
  // The cloud's copy names another project, yet it is stored under p1, the project passed to the
  // caching call.
  const cloud = { ...local, id: 'cloud-1', projectId: 'elsewhere', title: '剧本', status: 'assigned' }
  cacheTeamProductionBoardSnapshot(db, board(cloud), 'p1')
  // Synchronizing after the cloud's id has been adopted must update that same item. The title
  // follows the chapter's new name, while the cloud's status and the local creation time stay.
  synchronizeTeamProductionWorkItems(db, 'p1', { ...TARGETS, chapters: [{ id: 'c1', title: '雨夜' }] })
  expect(readWorkItems(db, 'p1')).toContainEqual(
    expect.objectContaining({
      id: 'cloud-1',
      title: '雨夜 · 剧本编辑',
      status: 'assigned',
      createdAt: local.createdAt,
    }),
  )
  expect(readTeamProductionDrafts(db, 'p1')).toMatchObject([{ workItemId: 'cloud-1', content: '一稿' }])

  // Neither of an author's two drafts may be lost, and another project's item keeps its id.
  saveTeamProductionDraft(db, { ...draft, workItemId: 'cloud-2', content: '二稿' })
  const before = readWorkItems(db, 'p1')
  const renamed = { ...cloud, id: 'cloud-2' }
  expect(() => cacheTeamProductionBoardSnapshot(db, board(renamed), 'p1')).toThrow('存在重复本机草稿')
  expect(() => cacheTeamProductionBoardSnapshot(db, board(cloud), 'p2')).toThrow('与另一条本机工作单冲突：剧本')
  // The refused snapshots left no partial change: items and both drafts are as before.
  expect(readWorkItems(db, 'p1')).toEqual(before)
  expect(readTeamProductionDrafts(db, 'p1')).toHaveLength(2)
})

it('the items of a project follow what it holds, and a novel has none', () => {
  const db = openStore()
  const user = { id: '甲', name: '甲', role: 'editor', disciplines: [], deviceId: 'd1' } as const
  // Nothing was synchronized for p2, so the items it returns come from reading the board itself.
  const titles = (projectId: string, projectKind: string) =>
    readTeamProductionBoard(db, projectId, { ...TARGETS, projectKind }, user).workItems.map(({ title }) => title)
  expect(titles('p2', 'novel')).toEqual([])
  // One character gives one item and one chapter gives four, which makes five.
  expect(titles('p2', 'short-drama')).toEqual([
    '角色资产 · 林晚',
    '未命名分集 · 画布视频',
    '未命名分集 · 最终审片',
    '未命名分集 · 剧本编辑',
    '未命名分集 · 剧本拆解',
  ])
})
