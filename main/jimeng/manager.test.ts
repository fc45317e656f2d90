import { mkdirSync, rmdirSync, rmSync, statSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { openDatabase } from '@main/support/sqlite'
import { temporaryDirectory } from '@main/support/testing'
import type { JimengLocalTaskParams } from '@shared/jimeng/tasks'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createJimengManager } from './manager'
import type { ResumeVideoRequest } from './protocol'
import { createJimengSessionStore, type JimengSessionStore } from './session-store'
import { createFakeSidecar } from './testing'

const fail = () => Promise.reject(new Error('no key'))

const CRASHED = 'Sidecar 进程崩溃，提交状态未知；为避免重复扣点，没有自动重新提交'

beforeEach(
  () =>
    void vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'], now: Date.parse('2026-01-01T12:00:00Z') }),
)
afterEach(() => void vi.useRealTimers())

const settle = (ms = 0) => vi.advanceTimersByTimeAsync(ms)

/** A studio with a SessionID, held in memory: the false clock waits for no file. */
function signedInStudio() {
  const sidecar = createFakeSidecar()
  const files = createJimengSessionStore('/nowhere', { keyStorage: fail, encrypt: fail, decrypt: fail })
  const taskDatabasePath = join(temporaryDirectory(), 'jimeng-local', 'tasks.sqlite')
  let sessionId: string | null = 'session-1'
  const session: JimengSessionStore = {
    ...files,
    readStoredSessionId: async () => sessionId,
    writeStoredSessionId: async (id) => void (sessionId = id),
    clearStoredSessionId: async () => void (sessionId = null),
  }
  const open = () => createJimengManager({ session, taskDatabasePath, startProcess: sidecar.startProcess })
  return { sidecar, session, taskDatabasePath, manager: open(), reopen: open }
}

const params = (idempotencyKey?: string, more: Partial<JimengLocalTaskParams> = {}): JimengLocalTaskParams => ({
  model: 'jimeng-local/image-4.7',
  prompt: '雨夜',
  outputDir: '/out',
  idempotencyKey,
  ...more,
})

it('runs three videos and a picture at a time and submits a request once, also after a restart', async () => {
  const { manager, sidecar, reopen } = signedInStudio()
  const videos = ['a', 'b', 'c', 'd'].map((key) => manager.submitVideo(params(key)))
  const tasks = [...videos, manager.submitImage(params('e')), manager.submitImage(params('f'))]
  await settle(500)
  expect(sidecar.environments).toMatchObject([{ JIMENG_LOCAL_SESSION_ID: 'session-1' }])
  const waiting = tasks.filter(({ status }) => status === 'queued').map(({ params }) => params.idempotencyKey)
  expect(waiting).toEqual(['d', 'f'])

  sidecar.tell(tasks[0]!.submitId, { status: 'failed', error: '额度不足' })
  await settle()
  expect(sidecar.typesReceived()).toEqual([...Array(3).fill('submit-video'), 'submit-image', 'submit-video'])
  expect(manager.submitImage(params('a'))).toBe(tasks[0])
  expect(manager.submitImage(params()).submitId).not.toBe(manager.submitImage(params()).submitId)
  expect(reopen().submitImage(params('a'))).toMatchObject({ submitId: tasks[0]!.submitId, error: '额度不足' })
})

it('fetches paid videos after crashes, and fails what may have been submitted', async () => {
  const { manager, sidecar } = signedInStudio()
  const [video, image, pending] = [
    manager.submitVideo(params('v')),
    manager.submitImage(params('i')),
    manager.submitVideo(params('p')),
  ]
  await settle(500)
  sidecar.tell(video.submitId, { status: 'generating', upstreamHistoryId: 'h1' })
  manager.cancelTask(pending.submitId)
  sidecar.crash()
  await settle()
  expect([video, image, pending]).toMatchObject([
    { status: 'generating' },
    { status: 'failed', error: CRASHED },
    { status: 'cancelled' },
  ])

  for (const wait of [1000, 2000, 4000]) {
    await settle(wait - 1)
    const before = sidecar.environments.length
    await settle(1)
    expect(sidecar.environments).toHaveLength(before + 1)
    await settle(500)
    expect(sidecar.received.at(-1)).toMatchObject({ type: 'resume-video', upstreamHistoryId: 'h1', outputDir: '/out' })
    sidecar.crash()
    await settle()
  }
  await settle(60_000)
  expect(sidecar.environments).toHaveLength(4)
  expect(sidecar.typesReceived().filter((type) => type === 'submit-video')).toHaveLength(2)
})

it('fetches a paid video at the next start though the disk was full when it was ordered', async () => {
  const { manager, sidecar, taskDatabasePath, reopen } = signedInStudio()
  const disk = openDatabase(taskDatabasePath)
  disk.exec("CREATE TRIGGER full BEFORE INSERT ON jimeng_local_tasks BEGIN SELECT RAISE(ABORT, 'full'); END")
  const { submitId } = manager.submitVideo(params('video'))
  await settle(500)
  disk.exec('DROP TRIGGER full').close()
  sidecar.tell(submitId, { status: 'generating', upstreamHistoryId: 'h1' })
  manager.stopSync()

  await reopen().resumePersistedTasks()
  await settle(500)
  expect(sidecar.received.at(-1)).toMatchObject({ type: 'resume-video', submitId, upstreamHistoryId: 'h1' })
})

it('stores what is ordered once the disk has room for the database', async () => {
  const { manager, sidecar, taskDatabasePath, reopen } = signedInStudio()
  manager.stopSync()
  for (const ending of ['', '-wal', '-shm']) rmSync(taskDatabasePath + ending, { force: true })
  mkdirSync(taskDatabasePath)
  const next = reopen()
  rmdirSync(taskDatabasePath)
  const { submitId } = next.submitVideo(params('video'))
  await settle(500)
  sidecar.tell(submitId, { status: 'generating', upstreamHistoryId: 'h1' })
  next.stopSync()
  expect(reopen().queryTask(submitId)).toMatchObject({ upstreamHistoryId: 'h1' })
})

it('settles at the start what an earlier run has left', async () => {
  const { session, manager, sidecar, taskDatabasePath, reopen } = signedInStudio()
  const keys = ['video', 'image', 'broken-off', 'too-old', 'refused']
  const tasks = keys.map((key) => {
    return key === 'image' ? manager.submitImage(params(key)) : manager.submitVideo(params(key))
  })
  const db = openDatabase(taskDatabasePath)
  const write = db.prepare(
    'UPDATE jimeng_local_tasks SET upstream_history_id = ?, status = ?, error = ?, created_at = ? WHERE idempotency_key = ?',
  )
  const hoursAgo = (hours: number) => new Date(Date.now() - hours * 3_600_000).toISOString()
  write.run('h1', 'downloading', null, hoursAgo(1), 'video')
  write.run('h3', 'failed', 'TypeError: fetch failed', hoursAgo(11), 'broken-off')
  write.run('h4', 'failed', 'TypeError: fetch failed', hoursAgo(13), 'too-old')
  write.run('h5', 'failed', '视频生成失败: 2038', hoursAgo(1), 'refused')
  db.close()
  manager.stopSync()
  await settle()

  const next = reopen()
  sidecar.received.length = 0
  await next.resumePersistedTasks()
  await settle(500)
  expect(sidecar.received).toMatchObject([{ upstreamHistoryId: 'h1' }, { upstreamHistoryId: 'h3' }])
  expect(tasks.map(({ submitId }) => next.queryTask(submitId)?.status)).toEqual([
    'generating',
    'failed',
    'generating',
    'failed',
    'failed',
  ])
  expect(next.queryTask(tasks[1]!.submitId)?.error).toMatch(/^应用退出前尚未取得/)

  // Without a session a paid video waits, whatever else fails.
  await next.clear()
  const lost = next.submitImage(params('lost'))
  await settle()
  expect(lost).toMatchObject({ status: 'failed', error: 'JIMENG_LOCAL_NO_SESSION' })
  expect(next.queryTaskByRequestId('video')?.status).toBe('generating')
  sidecar.received.length = 0
  sidecar.answer('validate-session', { valid: true })
  const saving = next.saveAndValidate('session-2')
  await settle(500)
  await expect(saving).resolves.toMatchObject({ valid: true })
  expect(sidecar.typesReceived()).toEqual(['validate-session', 'resume-video', 'resume-video'])
  await expect(session.readStoredSessionId()).resolves.toBe('session-2')
})

it.each([{ valid: true }, { valid: false, retryable: true, error: '网络错误' }])(
  'fetches a paid video once the SessionID can be read again, and a check says %j',
  async (check) => {
    const { session, manager, sidecar, reopen } = signedInStudio()
    const { submitId } = manager.submitVideo(params('video'))
    await settle(500)
    sidecar.tell(submitId, { status: 'generating', upstreamHistoryId: 'h1' })
    manager.stopSync()
    await session.clearStoredSessionId()
    const next = reopen()
    await next.resumePersistedTasks()
    expect(next.queryTask(submitId)?.status).toBe('generating')

    await session.writeStoredSessionId('session-1')
    sidecar.answer('validate-session', check)
    void next.validate()
    await settle(500)
    expect(sidecar.typesReceived()).toEqual(['submit-video', 'validate-session', 'resume-video'])
  },
)

it('leaves what is under way to the account that ordered it, and asks for the rest when that is back', async () => {
  const { manager, sidecar, reopen } = signedInStudio()
  sidecar.answer('validate-session', { valid: true })
  const paid = ['a', 'b', 'c'].map((key) => manager.submitVideo(params(key)))
  await settle(500)
  for (const { submitId } of paid) sidecar.tell(submitId, { status: 'generating', upstreamHistoryId: `h-${submitId}` })
  await manager.saveAndValidate('session-2')
  expect(sidecar.typesReceived()).toEqual([...Array(3).fill('submit-video'), 'validate-session'])

  manager.stopSync()
  const next = reopen()
  await next.resumePersistedTasks()
  await settle(500)
  const error = '用现在的 SessionID 查不到这个视频'
  const lose = () => {
    for (const { submitId } of paid) sidecar.tell(submitId, { status: 'generating', error, isOutOfReach: true })
    sidecar.received.length = 0
  }
  lose()
  const other = next.submitImage(params('other'))
  await settle()
  expect(sidecar.received).toMatchObject([{ type: 'submit-image', sessionId: 'session-2' }])
  expect(next.queryTaskByRequestId('a')).toMatchObject({ status: 'generating', error })
  await settle(30_000)
  expect(sidecar.typesReceived()).toEqual(['submit-image', ...Array(3).fill('resume-video')])

  lose()
  sidecar.tell(other.submitId, { status: 'succeeded' })
  await next.saveAndValidate('session-1')
  await settle()
  const resumed = { type: 'resume-video', sessionId: 'session-1' }
  expect(sidecar.received).toMatchObject([{ type: 'validate-session' }, resumed, resumed, resumed])
})

it('fetches the videos of a studio that was closed for a night', async () => {
  const { manager, sidecar, reopen } = signedInStudio()
  const keys = ['a', 'b', 'c', 'd']
  const [paid, , , queued] = keys.map((key) => manager.submitVideo(params(key)))
  await settle(500)
  const closing = expect(manager.refuseClosing()).rejects.toThrow(/^即梦的 2 个任务正在提交.+还有 1 个即梦任务在排队/)
  sidecar.tell(paid!.submitId, { status: 'generating', upstreamHistoryId: 'h1' })
  await settle(5000)
  await closing
  manager.stopSync()

  await settle(15 * 3_600_000)
  const next = reopen()
  await next.resumePersistedTasks()
  await settle(500)
  const { deadlineAt } = sidecar.received.at(-1) as ResumeVideoRequest
  expect(Date.parse(deadlineAt)).toBeGreaterThan(Date.now() + 3_000_000)
  expect(next.queryTask(queued!.submitId)?.error).toMatch('没有提交，也没有扣点')
  await expect(next.refuseClosing()).resolves.toBeUndefined()

  // Still in the making: from now on it is only looked at.
  sidecar.tell(paid!.submitId, { status: 'generating', error: '还没有做完', isOutOfReach: true })
  await settle(30_000)
  const look = sidecar.received.at(-1) as ResumeVideoRequest
  expect(look).toMatchObject({ type: 'resume-video', upstreamHistoryId: 'h1' })
  expect(Date.parse(look.deadlineAt)).toBeLessThan(Date.now())
})

it.skipIf(process.platform === 'win32')('closes the addresses of the results to other users', () => {
  const folder = dirname(signedInStudio().taskDatabasePath)
  expect(statSync(folder).mode & 0o777).toBe(0o700)
})

it.each([
  ['of this system', '/home/lin/plotvane', '/'],
  ['of another one', 'C:\\Users\\林\\plotvane', '\\'],
])('fetches a paid video to where the data folder lies now, after a path %s', async (_, before, separator) => {
  const { sidecar, taskDatabasePath, manager, reopen } = signedInStudio()
  const canvasOutputRoot = [before, 'data', 'tidewren-canvas', 'outputs', 'p1', 'c1'].join(separator)
  const place = { canvasOutputRoot, outputDir: `${canvasOutputRoot + separator}task` }
  const { submitId } = manager.submitVideo(params('video', place))
  await settle(500)
  sidecar.tell(submitId, { status: 'generating', upstreamHistoryId: 'h1' })
  manager.stopSync()

  const next = reopen()
  await next.resumePersistedTasks()
  await settle(500)
  const root = join(dirname(dirname(taskDatabasePath)), 'data/tidewren-canvas/outputs/p1/c1')
  expect(sidecar.received.at(-1)).toMatchObject({ type: 'resume-video', outputDir: join(root, 'task') })
  expect(next.queryTask(submitId)?.params.canvasOutputRoot).toBe(root)
})

it('waits for pictures and for the records of paid videos before it gives the session up', async () => {
  const { manager, sidecar } = signedInStudio()
  const [known, unknown] = [manager.submitVideo(params('known')), manager.submitVideo(params('unknown'))]
  const picture = manager.submitImage(params('picture'))
  await settle(500)
  const clearing = manager.clear()
  await settle(20_000)
  sidecar.tell(picture.submitId, { status: 'succeeded' })
  await settle(3000)
  expect(sidecar.typesReceived()).not.toContain('shutdown')
  sidecar.tell(known.submitId, { status: 'generating', upstreamHistoryId: 'h1' })
  const late = manager.submitImage(params('late'))
  await settle(2500)
  await expect(clearing).resolves.toMatchObject({ valid: false })
  expect([known, unknown, late]).toMatchObject([
    { status: 'generating' },
    { status: 'failed', error: '本地会话切换时提交状态未知；为避免重复扣点，没有自动重新提交' },
    { status: 'queued' },
  ])
})

it('leaves finished tasks alone, and submits nothing that was cancelled before it left', async () => {
  const { manager, sidecar } = signedInStudio()
  const early = manager.submitImage(params('early'))
  expect(manager.cancelTask(early.submitId)).toBe(true)
  await settle(500)
  expect(sidecar.typesReceived()).not.toContain('submit-image')

  const video = manager.submitVideo(params('video', { projectId: 'p1' }))
  await settle()
  expect(() => manager.forgetProjectTasks('p1')).toThrow('该项目仍有即梦任务运行，请完成或取消任务后重试删除')
  expect(manager.cancelTask(video.submitId)).toBe(true)
  sidecar.tell(video.submitId, { status: 'downloading', upstreamHistoryId: 'h1' })
  expect(video).toMatchObject({ status: 'cancelled', upstreamHistoryId: 'h1' })
  expect(manager.cancelTask(video.submitId)).toBe(false)
  expect(manager.listTasks({ limit: -5 })).toHaveLength(1)
  manager.forgetProjectTasks('p1')
  expect(manager.listTasks({ projectId: 'p1', activeOnly: true })).toEqual([])
})
