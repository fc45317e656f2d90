import { EventEmitter } from 'node:events'
import { mkdir, readdir, readFile, stat, writeFile } from 'node:fs/promises'
import { join, posix, win32 } from 'node:path'
import { expect, test, vi } from 'vitest'
import { writePrivateFile } from './atomic-file'
import { findFfmpegTools } from './ffmpeg'
import { relativeManagedPath } from './managed-path'
import { createOpenOrders } from './open-orders'
import { inTransaction, openDatabase, runWithSqliteBusyRetry } from './sqlite'
import { temporaryDirectory } from './testing'
import { createWorkerClient, WorkerExitError } from './workers'

test('a private file is replaced whole, and a failed write leaves nothing behind', async () => {
  const directory = temporaryDirectory()
  const file = join(directory, 'state.json')
  await writePrivateFile(file, 'old')
  await writePrivateFile(file, 'new')
  await mkdir(join(directory, 'taken'))
  await expect(writePrivateFile(join(directory, 'taken'), 'x')).rejects.toThrow()

  expect(await readFile(file, 'utf8')).toBe('new')
  expect((await stat(file)).mode & 0o777).toBe(0o600)
  expect((await readdir(directory)).sort()).toEqual(['state.json', 'taken'])
})

test('the next start names an order that a quit has cut off, and none that was refused', async () => {
  const file = join(temporaryDirectory(), 'orders.json')
  const orders = createOpenOrders(file)
  const storing = { content: '', store: async () => {} }
  const endWithoutResult = (name: string) =>
    expect(orders.awaiting({ projectId: 'p1', name }, () => Promise.reject(new Error(name)), storing)).rejects.toThrow(
      name,
    )
  await endWithoutResult('refused')
  const cutOff = endWithoutResult('cut off')
  orders.expectQuit()
  await cutOff
  expect(createOpenOrders(file).takeLost()).toEqual(['cut off'])
})

test('what was paid for and finds a full disk waits for whoever orders the same again', async () => {
  const orders = createOpenOrders(join(temporaryDirectory(), 'orders.json'))
  const make = vi.fn(async () => make.mock.calls.length)
  const store = vi.fn(async (made: number) => made)
  const order = (content: string) => orders.awaiting({ projectId: 'p1', name: '声音' }, make, { content, store })
  const isFull = Object.assign(new Error('ENOSPC: no space left on device, write'), { code: 'ENOSPC' })
  store.mockRejectedValueOnce(isFull).mockRejectedValueOnce(isFull)
  await expect(order('一')).rejects.toThrow('不再收费')
  await expect(order('一')).rejects.toThrow('磁盘可用空间不足')
  expect(orders.refuseClosing).toThrow('声音已经生成')
  expect([await order('二'), await order('一'), await order('一')]).toEqual([2, 1, 3])
  orders.refuseClosing()
})

test.each([
  [posix, '/data', '/data/a/..b', 'a/..b'],
  [posix, '/data', '/data/', undefined],
  [posix, '/data', '/data-old/a', undefined],
  [posix, '/data', '/data/a/../../etc', undefined],
  [win32, 'C:\\data', 'D:\\data\\a', undefined],
])('managed path %#', (rules, root, target, expected) => {
  expect(relativeManagedPath(root, target, rules)).toBe(expected)
})

test('a writer that meets a lock tries again, and a failed inner step is undone alone', async () => {
  const file = join(temporaryDirectory(), 'test.db')
  const holder = openDatabase(file)
  const writer = openDatabase(file, { busyTimeoutMs: 0 })
  holder.exec('CREATE TABLE note (text); BEGIN IMMEDIATE')
  const add = (text: string) => writer.prepare('INSERT INTO note VALUES (?)').run(text)

  const written = runWithSqliteBusyRetry(() =>
    inTransaction(writer, () => {
      add('kept')
      expect(() => inTransaction(writer, () => [add('undone'), writer.exec('nonsense')])).toThrow()
    }),
  )
  holder.exec('COMMIT')
  await written
  expect(holder.prepare('SELECT text FROM note').pluck().all()).toEqual(['kept'])
  holder.close()
  writer.close()
})

test('the end of a worker rejects its calls, and the next call starts another', async () => {
  const workers = [0, 1].map(() => Object.assign(new EventEmitter(), { postMessage: vi.fn(), terminate: vi.fn() }))
  const [first, second] = workers
  const client = createWorkerClient<{ count(text: string): number }>(() => workers.shift()!)

  const lost = client.call('count', '一')
  first!.emit('exit', 1)
  await expect(lost).rejects.toBeInstanceOf(WorkerExitError)
  const answered = client.call('count', '一二')
  second!.emit('message', { id: second!.postMessage.mock.calls[0]![0].id, success: true, result: 2 })
  expect(await answered).toBe(2)
})

test('media tools are looked up on the search path, or taken where a setting names them', async () => {
  const folder = temporaryDirectory()
  const [found, named] = [join(folder, 'ffprobe'), join(folder, 'own', 'ffmpeg')]
  await mkdir(join(folder, 'own'))
  for (const path of [found, named]) await writeFile(path, '', { mode: 0o700 })
  const env = { PATH: `/nowhere:${folder}` }
  expect(await findFfmpegTools(env, { ffmpeg: named, ffprobe: 'ffprobe' })).toEqual({ ffmpeg: named, ffprobe: found })
  await expect(findFfmpegTools(env, { ffmpeg: found, ffprobe: `${named}-2` })).rejects.toThrow('未找到 ffmpeg')
})
