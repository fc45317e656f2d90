/*
 * Tests the outbox of pushes and the history that is read from it and the logs, on a workspace
 * bound to a cloud project. One case follows an operation through retries, blocking and its
 * successor's success, and a table sorts errors into permanent ones and those worth a retry. The
 * last two check how many log rows are kept and what a limit may leave out.
 */
import { expect, it } from 'vitest'
import { cloudEntityToPatch, toEntity } from '../entities/model'
import { openBoundWorkspace } from '../testing'
import { readWorkspaceCloudSyncLogs, recordPatchLog, recordWorkspaceSyncRunLog } from './logs'
import {
  createCloudWorkspaceOutboxOperation,
  isPermanentCloudWorkspaceOutboxError,
  markCloudWorkspaceOutboxAttempt,
  markCloudWorkspaceOutboxBlocked,
  markCloudWorkspaceOutboxRetry,
  markCloudWorkspaceOutboxSucceeded,
  readActiveCloudWorkspaceOutboxOperation,
  retireBlockedCloudWorkspaceOutboxOperations,
} from './outbox'

const inputOf = (name: string) => {
  const change = cloudEntityToPatch(
    toEntity({
      projectId: 'p1',
      entityType: 'character',
      entityId: 'x',
      payload: { name },
      updatedAt: '2025-03-01T00:00:00.000Z',
    }),
  )
  return { projectId: 'p1', cloudProjectId: 'cloud-1', baseRevision: 3, changes: [change] }
}

it('one operation at a time is sent again as it was, until it succeeds or can never succeed', async () => {
  const { db } = await openBoundWorkspace('personal')
  const first = createCloudWorkspaceOutboxOperation(db, inputOf('甲'))
  // While the first operation is active, creating another returns that one, and the new changes
  // are not taken up.
  expect(createCloudWorkspaceOutboxOperation(db, inputOf('乙'))).toEqual(first)
  const delays = Array.from({ length: 10 }, () => {
    markCloudWorkspaceOutboxAttempt(db, first.operationId)
    return markCloudWorkspaceOutboxRetry(db, first.operationId, '断网').delayMs
  })
  delays.forEach((delay, attempt) => {
    // The wait doubles from 2 s up to a cap of 300 s: index 7 gives 256 s, while index 8 would
    // give 512 s and gets 300 s. The actual delay may exceed this base by less than 30%.
    const base = Math.min(300_000, 2000 * 2 ** attempt)
    expect(delay).toBeGreaterThanOrEqual(base)
    expect(delay).toBeLessThan(base * 1.3)
  })
  // The wait hides the operation only from readyOnly; a plain read still finds it, with its first
  // changes.
  expect(readActiveCloudWorkspaceOutboxOperation(db, 'p1', { readyOnly: true })).toBeNull()
  expect(readActiveCloudWorkspaceOutboxOperation(db, 'p1')).toMatchObject({ ...inputOf('甲'), status: 'retry' })
  // Noted by a clock that ran ahead.
  db.exec("UPDATE cloud_sync_outbox SET next_attempt_at = '2999-01-01T08:00', updated_at = '2999-01-01T07:59'")
  // A next attempt in the year 2999 does not hold the operation back when the row's own update
  // time lies in the future too.
  expect(readActiveCloudWorkspaceOutboxOperation(db, 'p1', { readyOnly: true })).toMatchObject({ status: 'retry' })

  markCloudWorkspaceOutboxBlocked(db, first.operationId, '没有权限')
  // A blocked operation no longer counts as active, so the other change gets an operation of its
  // own.
  const second = createCloudWorkspaceOutboxOperation(db, inputOf('乙'))
  expect(second.operationId).not.toBe(first.operationId)
  markCloudWorkspaceOutboxSucceeded(db, second.operationId)
  retireBlockedCloudWorkspaceOutboxOperations(db, 'p1')
  // Retiring gives the blocked operation the status 'done' but keeps its error.
  expect(
    readWorkspaceCloudSyncLogs(db, 'p1')
      .map(({ status, error }) => status + error)
      .sort(),
  ).toEqual(['done', 'done没有权限'])
})

it.each<[unknown, boolean]>([
  [{ status: 429 }, false],
  [{ status: 409 }, false],
  [{ status: 403 }, true],
  [{ code: 'protocol_mismatch' }, true],
  [new Error('您没有权限修改'), true],
  [new Error('请求缺少当前团队作用域'), true],
  [new Error('连接超时'), false],
  [{ status: 429, message: '请求超过频率限制，请稍后重试' }, false],
])('an error is worth a retry, or not: %#', (error, isPermanent) => {
  expect(isPermanentCloudWorkspaceOutboxError(error)).toBe(isPermanent)
})

it('the history joins patches, pushes and runs, and keeps the newest 200 of each', async () => {
  const { db } = await openBoundWorkspace('personal')
  for (let run = 0; run < 201; run++) {
    recordWorkspaceSyncRunLog(db, { projectId: 'p1', phase: 'cloud-authoritative-reset', changeCount: run })
  }
  recordPatchLog(db, { projectId: 'p1', direction: 'pull', changeCount: 2 })
  // As the 202nd run it pushes out a second old one, so 200 runs and one patch make the 201
  // entries below.
  recordWorkspaceSyncRunLog(db, { projectId: 'p1', phase: 'push-baseline', status: 'succeeded' })
  const entries = readWorkspaceCloudSyncLogs(db, 'p1', 1000)
  expect(entries).toHaveLength(201)
  // These are the patch and 'push-baseline', whose phase counts as a pull.
  expect(entries.filter(({ direction }) => direction === 'pull')).toHaveLength(2)
  expect(entries.some(({ changeCount, phase }) => changeCount === 0 && phase === 'cloud-authoritative-reset')).toBe(
    false,
  )
  expect(readWorkspaceCloudSyncLogs(db, 'p1', 0)).toHaveLength(100)
})

it('a text that was replaced can be read after a day of pulls', async () => {
  const { db } = await openBoundWorkspace('team')
  recordWorkspaceSyncRunLog(db, { projectId: 'p1', phase: '', status: 'conflict', error: '本机原来的内容' })
  for (let pull = 0; pull < 150; pull++) recordPatchLog(db, { projectId: 'p1', direction: 'pull', changeCount: 1 })
  // The 100 newest are all patches; the replaced text is older and comes on top of the limit.
  const entries = readWorkspaceCloudSyncLogs(db, 'p1', 100)
  expect(entries).toHaveLength(101)
  expect(entries.at(-1)).toMatchObject({ error: '本机原来的内容' })
  // So can all of them after a long absence, and what has failed since.
  for (let text = 0; text < 600; text++)
    recordWorkspaceSyncRunLog(db, { projectId: 'p1', phase: '', status: 'conflict', error: `原来的${text}` })
  recordWorkspaceSyncRunLog(db, { projectId: 'p1', phase: 'push', error: '连接超时' })
  const errors = readWorkspaceCloudSyncLogs(db, 'p1', 400).map(({ error }) => error)
  expect([errors[0], errors.at(-1)]).toEqual(['连接超时', '本机原来的内容'])
})
