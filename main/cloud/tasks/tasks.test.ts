import { Readable } from 'node:stream'
import { startTestImages } from '@main/images/testing'
import { deferred } from '@shared/async/waits'
import { expect, onTestFinished, test } from 'vitest'
import { readServerEvents } from './event-stream'
import { DesktopTaskObserver, type TaskObserverOptions } from './observer'
import type { DesktopTaskKey } from './status'

const image = (id: string | number): DesktopTaskKey => ({ id: String(id), kind: 'image' })
const rowsOf = (keys: DesktopTaskKey[], status: string) => keys.map((key) => ({ ...key, status }))

function startObserver(options: Omit<TaskObserverOptions, 'connect'>) {
  const observer = new DesktopTaskObserver({ connect: () => deferred<Response>().promise, now: () => 1, ...options })
  onTestFinished(() => observer.stop())
  return observer
}

test('callers of one moment share batches of 100, and only unfinished tasks are read again', async () => {
  const batches: number[] = []
  const observer = startObserver({
    async read(keys) {
      batches.push(keys.length)
      return keys.map((key) => ({ ...key, status: key.id === '7' ? 'running' : 'completed' }))
    },
  })
  await Promise.all(Array.from({ length: 300 }, (_, index) => observer.read(image(index % 150))))
  observer.hint(image('nobody reads it'))
  observer.hint()
  await observer.read(image(7))
  expect(batches).toEqual([100, 50, 1])
})

test('a hint that arrives during a read has the task read once more', async () => {
  let status = 'running'
  const observer = startObserver({
    async read(keys) {
      const rows = rowsOf(keys, status)
      if (status === 'running') observer.hint(image(1))
      status = 'completed'
      return rows
    },
  })
  expect(await observer.read(image(1))).toMatchObject({ status: 'completed' })
})

test('a failed read holds further reads back for as long as the cloud asks', async () => {
  let time = 1
  const observer = startObserver({
    now: () => time,
    async read(keys) {
      if (time === 1) throw Object.assign(new Error('busy'), { retryAfterMs: 120_000 })
      return rowsOf(keys, 'running')
    },
  })
  await expect(observer.read(image(1))).rejects.toThrow('busy')
  time = 120_000
  await expect(observer.read(image(1))).rejects.toThrow('temporarily unavailable')
  time++
  expect(await observer.read(image(1))).toMatchObject({ status: 'running' })
})

test('frames survive any split of the stream, and an endless frame ends it', async () => {
  const read = (chunks: Uint8Array[]) => Readable.from(readServerEvents(Readable.from(chunks), () => {})).toArray()
  const bytes = Buffer.from('event: ready\r\n\r\nevent:task\r\ndata: 甲\r\ndata: 乙\r\n\r\n')
  expect(await read([...bytes].map((byte) => Uint8Array.of(byte)))).toEqual([
    { name: 'ready', data: '' },
    { name: 'task', data: '甲\n乙' },
  ])
  await expect(read([Buffer.alloc(262_145, 'x')])).rejects.toThrow('too large')
})

test('without the batch endpoint tasks are read one by one; a sign-out ends the observer and its stream', async () => {
  const { cloud, client, tasks, draw } = await startTestImages()
  const heard: string[] = []
  tasks.onDesktopImageTaskNotification((projectId) => heard.push(projectId))
  tasks.onDesktopBalanceNotification((reason) => heard.push(reason))
  await tasks.ensureDesktopTaskNotifications()
  await expect.poll(() => heard).toEqual(['balance'])

  cloud.fault({ path: '/api/desktop/task-status', status: 405, times: Number.POSITIVE_INFINITY })
  await draw({ recoveryContext: { clientTaskId: 'job', projectId: 'p1', targetType: 'character', targetId: 'c1' } })
  await expect.poll(() => heard).toContain('p1')

  const observer = await tasks.desktopTaskObserver()
  await client.logoutDuskmere()
  expect(heard).toContain('session')
  await expect(observer.read(image(1))).rejects.toThrow('Task observation session changed')
  expect(await (await cloud.waitForRequest('/api/desktop/task-events')).ended).toEqual({ closedByClient: true })
})

test('a running video is answered from the observer, a finished one by the cloud', async () => {
  const { cloud, tasks } = await startTestImages()
  const rows = [
    { id: 'a b', kind: 'video', status: 'running' },
    { id: 'done', kind: 'video', status: 'completed' },
  ]
  cloud.fault({ path: '/api/desktop/task-status', status: 200, body: { tasks: rows }, times: Number.POSITIVE_INFINITY })
  await tasks.warmDesktopVideoTaskSnapshots(['a b', 'done'])
  const running = await tasks.duskmereTaskStatusFetch('/api/desktop/seedance/tasks/a%20b')
  expect(await running.json()).toEqual({ success: true, task: rows[0] })
  await tasks.duskmereTaskStatusFetch('/api/desktop/seedance/tasks/done')
  expect(cloud.requestsTo('/api/desktop/seedance/').map(({ path }) => path)).toEqual([
    '/api/desktop/seedance/tasks/done',
  ])
})
