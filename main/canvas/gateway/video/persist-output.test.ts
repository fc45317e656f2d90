import { existsSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { createTestInternet, type RemoteMedium } from '@main/canvas/media-fetch/testing'
import { temporaryDirectory } from '@main/support/testing'
import { deferred } from '@shared/async/waits'
import { expect, test } from 'vitest'
import { createManagedSeedanceOutputPersister } from './persist-output'
import type { ManagedSeedanceOutputProgress } from './types'

const VIDEO = Buffer.from('\0\0\0 ftypisom and so on', 'latin1')
const URL_A = 'https://media.example/a'
const mp4 = (body: RemoteMedium['body'], headers = {}): RemoteMedium => ({
  headers: { 'content-type': 'video/mp4', ...headers },
  body,
})

function startPersister(media: Record<string, RemoteMedium>, isReadable = async () => {}) {
  const outputRoot = temporaryDirectory()
  const internet = createTestInternet(media)
  const { persistManagedSeedanceOutput: save, endManagedSeedanceOutputs } = createManagedSeedanceOutputPersister({
    downloadDependencies: internet,
    validateVideoStream: isReadable,
  })
  const persist = (sourceUrl = URL_A, taskId = 'task-1', more = {}) =>
    save({ line: 'local', taskId, outputIndex: 0, sourceUrl, outputRoot, ffprobe: 'ffprobe', ...more })
  const end = () => endManagedSeedanceOutputs(outputRoot)
  return { internet, persist, end, folder: join(outputRoot, 'managed-seedance/local/task-1'), outputRoot }
}

test('a video arrives once, whoever asks for it and under whatever address', async () => {
  const { internet, persist, folder } = startPersister({ [URL_A]: mp4(VIDEO, { 'content-length': VIDEO.length }) })
  const progress: ManagedSeedanceOutputProgress[] = []
  const onProgress = (step: ManagedSeedanceOutputProgress) => void progress.push(step)
  const first = persist(URL_A, 'task-1', { onProgress })
  const result = {
    localPath: 'output/managed-seedance/local/task-1/result.mp4',
    mimeType: 'video/mp4',
    byteLength: VIDEO.length,
  }
  expect(await Promise.all([first, persist('https://media.example/renewed')])).toEqual([result, result])
  expect(progress.map(({ phase, receivedBytes }) => [phase, receivedBytes])).toEqual([
    ['queued', 0],
    ['downloading', 0],
    ['downloading', VIDEO.length],
    ['validating', VIDEO.length],
  ])
  expect(await persist('https://media.example/expired')).toEqual(result)
  expect(internet.requests).toHaveLength(1)
  expect(readdirSync(folder)).toEqual(['result.mp4'])
})

test('what is no video leaves nothing behind, and replaces nothing', async () => {
  const { persist, folder } = startPersister({
    [URL_A]: mp4('<html>An error page</html>'),
    'https://media.example/cut': mp4(VIDEO, { 'content-length': 99 }),
    'https://media.example/b': mp4(VIDEO, { 'content-type': 'binary/octet-stream' }),
  })
  await expect(persist()).rejects.toThrow('不是可识别的视频容器')
  await expect(persist('https://media.example/cut')).rejects.toThrow('MANAGED_REFERENCE_INCOMPLETE')
  await expect(persist('https://media.example/gone')).rejects.toThrow('MANAGED_REFERENCE_HTTP_404')
  expect(readdirSync(folder)).toEqual([])

  writeFileSync(join(folder, 'result.mp4'), 'broken')
  writeFileSync(join(folder, '.result.mp4-of-a-crash.part'), 'half')
  await expect(persist()).rejects.toThrow()
  expect(readFileSync(join(folder, 'result.mp4'), 'utf8')).toBe('broken')
  await persist('https://media.example/b')
  expect(readFileSync(join(folder, 'result.mp4'))).toEqual(VIDEO)
  expect(readdirSync(folder)).toEqual(['result.mp4'])
})

test('two videos come at a time, and a broken one makes room for the next', async () => {
  const checks: (() => void)[] = []
  const { internet, persist } = startPersister({ [URL_A]: mp4(VIDEO) }, async () => {
    const { promise, resolve } = deferred()
    checks.push(resolve)
    await promise
  })
  const runs = ['a', 'b', 'c'].map((taskId) => persist(URL_A, taskId))
  await expect.poll(() => checks.length).toBe(2)
  expect(internet.requests).toHaveLength(2)
  checks[0]!()
  await expect.poll(() => checks.length).toBe(3)
  for (const finish of checks) finish()
  expect(await Promise.all(runs)).toHaveLength(3)
})

test('what is on its way to a folder that goes does not bring it back', async () => {
  const checks: (() => void)[] = []
  const { persist, end, outputRoot } = startPersister({ [URL_A]: mp4(VIDEO) }, async () => {
    const { promise, resolve } = deferred()
    checks.push(resolve)
    await promise
  })
  const runs = ['a', 'b', 'c'].map((taskId) => persist(URL_A, taskId))
  await expect.poll(() => checks.length).toBe(2)
  end()
  rmSync(outputRoot, { recursive: true })
  for (const finish of checks) finish()
  expect(await Promise.allSettled(runs)).toMatchObject(Array(3).fill({ status: 'rejected' }))
  expect(existsSync(outputRoot)).toBe(false)
})

test('no name leads out of the chapter’s folder', async () => {
  const { persist, outputRoot } = startPersister({ [URL_A]: mp4(VIDEO) })
  await expect(persist(URL_A, 'task-1', { line: '..' })).rejects.toThrow('MANAGED_VIDEO_OUTPUT_LINE_INVALID')
  await expect(persist(URL_A, 'task-1', { outputRoot: ' ' })).rejects.toThrow('OUTPUT_CONTEXT_UNAVAILABLE')
  await persist(URL_A, '../../outside')
  expect(readdirSync(outputRoot)).toEqual(['managed-seedance'])
})
