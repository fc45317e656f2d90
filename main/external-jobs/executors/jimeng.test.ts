import { mkdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { temporaryDirectory } from '@main/support/testing'
import type { JimengLocalTask, JimengLocalTaskParams, JimengTaskType } from '@shared/jimeng/tasks'
import type { UnknownRecord } from '@shared/values'
import { waitUntil } from '@tests/waits'
import { expect, test } from 'vitest'
import { executorContext } from '../testing'
import { PlanAAbort } from '../types'
import { createJimengExecutor } from './jimeng'

/** A manager whose tasks wait until the test ends them. */
function createExecutor() {
  const tasks: JimengLocalTask[] = []
  const cancelled: string[] = []
  const submit = (type: JimengTaskType) => (params: JimengLocalTaskParams) => {
    const task: JimengLocalTask = { submitId: `task-${tasks.length}`, type, params, status: 'queued', createdAt: '' }
    tasks.push(task)
    return task
  }
  const { runPlanAJimengLocal } = createJimengExecutor({
    getSidecarManager: () => ({
      submitImage: submit('image'),
      submitVideo: submit('video'),
      queryTask: (submitId) => tasks.find((task) => task.submitId === submitId) ?? null,
      queryTaskByRequestId: (key) => tasks.find(({ params }) => params.idempotencyKey === key) ?? null,
      cancelTask: (submitId) => cancelled.push(submitId) > 0,
    }),
    canvasOutputRoot: temporaryDirectory(),
    queryMs: 1,
  })

  function start(payload: UnknownRecord, paths: string[] = [], more: Parameters<typeof executorContext>[2] = {}) {
    const result = runPlanAJimengLocal(executorContext({ prompt: ' 跑步 ', ...payload }, paths, more))
    result.catch(() => {})
    return result
  }
  const firstTask = () => waitUntil(() => tasks[0])
  const finish = async (makeFile: (path: string) => void) => {
    const task = (await firstTask())!
    const localPath = join(task.params.outputDir, 'result.mp4')
    makeFile(localPath)
    Object.assign(task, {
      status: 'succeeded',
      outputs: [{ url: 'https://gone.example' }, { localPath, mimeType: 'video/mp4' }],
      upstreamHistoryId: 'history-1',
    })
    return localPath
  }
  return { start, tasks, cancelled, firstTask, finish }
}

/** As the preparation of a job leaves them. */
function inputFiles(...names: string[]): string[] {
  const folder = join(temporaryDirectory(), 'job')
  mkdirSync(folder)
  return names.map((name) => {
    writeFileSync(join(folder, name), name)
    return join(folder, name)
  })
}

test.each<[string, JimengTaskType, UnknownRecord, UnknownRecord]>([
  [
    'an image with what it refers to',
    'image',
    {},
    {
      model: 'jimeng-local/image-5.0-lite',
      referenceImagePath: '/a.png',
      referenceImagePaths: ['/a.png', '/b.JPG', '/c.webp'],
    },
  ],
  [
    'a video with all its media',
    'video',
    { taskType: 'video', duration: '6', ratio: '16:9' },
    {
      model: 'jimeng-local/video-seedance-2.0',
      duration: 6,
      ratio: '16:9',
      images: ['/a.png', '/b.JPG', '/c.webp'],
      videos: ['/d.mov'],
      audios: ['/e.mp3'],
    },
  ],
  [
    'a video between two pictures',
    'video',
    { operation: 'Image2Video', duration: -1, model: 'mine' },
    { model: 'mine', firstFramePath: '/a.png', lastFramePath: '/b.JPG', videos: ['/d.mov'], audios: ['/e.mp3'] },
  ],
])('%s', async (_, type, payload, expected) => {
  const { start, firstTask } = createExecutor()
  start(payload, inputFiles('a.png', 'd.mov', 'b.JPG', 'e.mp3', 'c.webp', 'f.bin'))
  const task = await firstTask()
  const { outputDir, canvasOutputRoot, idempotencyKey, materialsDir, ...params } = task!.params
  expect(task!.type).toBe(type)
  expect(outputDir).toBe(join(canvasOutputRoot!, 'plan-a', idempotencyKey!))
  const owner = { projectId: 'project-1', chapterId: 'plan-a', nodeId: 'node-1', prompt: '跑步' }
  expect(JSON.parse(JSON.stringify(params).replaceAll(materialsDir!, ''))).toEqual({ ...owner, ...expected })
})

test('the same operation of a job is paid for once, and every run of it answers the same file', async () => {
  const { start, tasks, finish } = createExecutor()
  const first = start({})
  const outputPath = await finish((path) => writeFileSync(path, 'video'))
  const result = { outputPath, mimeType: 'video/mp4', upstreamTaskId: 'history-1' }
  expect(await first).toEqual(result)
  expect(await start({})).toEqual(result)
  expect(tasks).toHaveLength(1)
  start({}, [], { nodeId: 'node-2' })
  await waitUntil(() => tasks.length === 2)
})

test('a job that nobody wants any more cancels its task; a closing studio or a lost connection does not', async () => {
  for (const [kind, expected] of [
    ['cancelled', ['task-0']],
    ['superseded', ['task-0']],
    ['out-of-touch', []],
    ['closing', []],
  ] as const) {
    const { start, cancelled, firstTask } = createExecutor()
    const job = new AbortController()
    const run = start({}, [], { signal: job.signal })
    await firstTask()
    job.abort(new PlanAAbort(kind, 'over'))
    await expect(run).rejects.toThrow('Jimeng local task was cancelled')
    expect(cancelled).toEqual(expected)
    const { start: startLate, tasks } = createExecutor()
    await expect(startLate({}, [], { signal: job.signal })).rejects.toThrow('over')
    expect(tasks).toEqual([])
  }
})

test('a task that waits for its turn has its pictures also when the job has lost touch and deleted them', async () => {
  const { start, firstTask } = createExecutor()
  const job = new AbortController()
  const [picture = ''] = inputFiles('0.png')
  const run = start({}, [picture, picture], { signal: job.signal })
  const { referenceImagePaths } = (await firstTask())!.params
  job.abort(new PlanAAbort('out-of-touch', 'over'))
  await expect(run).rejects.toThrow()
  rmSync(dirname(picture), { recursive: true })
  expect(referenceImagePaths?.map((path) => readFileSync(path, 'utf8'))).toEqual(['0.png', '0.png'])
})

test('what a task cannot give fails the job', async () => {
  await expect(createExecutor().start({}, [], { projectId: '' })).rejects.toThrow('requires a project scope')
  await expect(createExecutor().start({ prompt: ' ' })).rejects.toThrow('requires a prompt')

  const outside = createExecutor()
  const leaving = outside.start({})
  const secret = join(temporaryDirectory(), 'secret')
  writeFileSync(secret, '')
  await outside.finish((path) => symlinkSync(secret, path))
  await expect(leaving).rejects.toThrow('returned a file outside its output directory')

  for (const [change, message] of [
    [{ status: 'failed', error: '积分不足' }, '积分不足'],
    [{ status: 'cancelled' }, 'Jimeng local task cancelled'],
    [{ status: 'succeeded', outputs: [{ url: 'https://a.example' }] }, 'completed without a local media output'],
  ] as const) {
    const { start, firstTask } = createExecutor()
    const run = start({})
    Object.assign((await firstTask())!, change)
    await expect(run).rejects.toThrow(message)
  }
})
