import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { extname, join } from 'node:path'
import { temporaryDirectory } from '@main/support/testing'
import { startComfyUi } from '@tests/harness/comfyui'
import { waitUntil } from '@tests/waits'
import { expect, test } from 'vitest'
import { jobOperationId } from '../inputs'
import { executorContext } from '../testing'
import { createComfyUiExecutor } from './comfyui'

const loader = (image: string) => ({ class_type: 'LoadImage', inputs: { image } })
const saver = { class_type: 'SaveVideo', inputs: { text: '{VQ_MEDIA_1}' } }

async function createExecutor(workflow: unknown, options: { runTimeoutMs?: number; padding?: number } = {}) {
  const folder = temporaryDirectory()
  const comfy = await startComfyUi({ type: 'video/mp4', bytes: Buffer.from('video') })
  const workflowPath = join(folder, 'workflow.json')
  writeFileSync(workflowPath, JSON.stringify(workflow).padEnd(options.padding ?? 0))
  const image = (name: string) => {
    writeFileSync(join(folder, name), name)
    return join(folder, name)
  }
  const executor = createComfyUiExecutor({
    ...options,
    env: { PLOTVANE_COMFYUI_URL: comfy.origin, PLOTVANE_COMFYUI_WORKFLOW: workflowPath },
    outputsFolder: join(folder, 'outputs'),
    pollMs: 1,
    probeTimeoutMs: 60_000,
  })
  const run = async (names: string[] = [], signal?: AbortSignal) => {
    expect(await executor.probePlanAComfyUi()).toBe(true)
    return executor.runPlanAComfyUi(executorContext({}, names.map(image), { signal }))
  }
  return { comfy, executor, run, folder }
}

test('the images of a job take their places in the workflow, and the first saved file is fetched', async () => {
  const workflow = { 1: loader('{VQ_MEDIA_2}'), 2: loader('{VQ_MEDIA_1}'), 3: loader('own.png'), 9: saver }
  const { comfy, run } = await createExecutor(workflow)
  const { outputPath, mimeType, upstreamTaskId } = await run(['a.png', 'b.JPG'])
  expect([mimeType, upstreamTaskId, extname(outputPath)]).toEqual(['video/mp4', 'prompt/1', '.mp4'])
  expect(readFileSync(outputPath, 'utf8')).toBe('video')

  const [[second, secondBytes], [first, firstBytes]] = [...comfy.images] as [[string, Buffer], [string, Buffer]]
  expect([String(firstBytes), String(secondBytes), extname(second)]).toEqual(['a.png', 'b.JPG', '.JPG'])
  expect(comfy.prompts).toEqual([
    {
      prompt: { ...workflow, 1: loader(second), 2: loader(first) },
      client_id: jobOperationId({ operationId: '../operation 1' }),
    },
  ])
  expect(comfy.downloads).toEqual(['?filename=a+b.MP4&subfolder=day+1&type=output'])

  await run(['a.png', 'b.JPG'])
  expect(comfy.images.size).toBe(4)
})

const MISMATCH = 'ComfyUI LoadImage bindings must match the selected project images'
const NO_IMAGE = 'ComfyUI LoadImage binding requires a project image'
test.each([
  [MISMATCH, { 1: loader('{VQ_MEDIA_1}') }, ['a.png', 'b.png']],
  [MISMATCH, { 1: loader('{vq_media_1}') }, ['a.png']],
  [MISMATCH, { 1: loader('{VQ_MEDIA_1}'), 2: loader('{VQ_MEDIA_1}') }, ['a.png', 'b.png']],
  [NO_IMAGE, { 1: loader('{VQ_MEDIA_3}') }, ['a.png']],
  [NO_IMAGE, { 1: loader('{VQ_MEDIA_1}') }, ['a.mp4']],
])('%s: %j', async (message, workflow, names) => {
  const { comfy, run } = await createExecutor(workflow)
  await expect(run(names)).rejects.toThrow(message)
  expect([comfy.images.size, comfy.prompts.length]).toEqual([0, 0])
})

test('whatever goes wrong at ComfyUI ends the job with its reason', async () => {
  const { comfy, run, folder } = await createExecutor({ 1: loader('{VQ_MEDIA_1}') })
  const { faults } = comfy
  const ended = (status: object, outputs = {}) => {
    comfy.entry = { status, outputs }
  }
  const steps: [string, () => void][] = [
    ['ComfyUI image input upload failed with HTTP 500', () => (faults['/upload/image'] = 500)],
    [
      'ComfyUI returned an invalid image input reference',
      () => (faults['/upload/image'] = { name: 'a', subfolder: 'b' }),
    ],
    ['ComfyUI returned an invalid image input reference', () => (faults['/upload/image'] = { name: '../a' })],
    ['fetch failed', () => (faults['/upload/image'] = 302)],
    ['ComfyUI rejected the workflow with HTTP 400', () => (faults['/prompt'] = 400)],
    ['ComfyUI response is missing a prompt id', () => (faults['/prompt'] = { error: 'no' })],
    ['ComfyUI local workflow failed', () => ended({ completed: false, status_str: 'success' })],
    [
      'ComfyUI workflow completed without a saved media output',
      () => ended({ status_str: 'success' }, { 1: { images: [{ type: 'temp' }, { filename: 'a', type: 'output' }] } }),
    ],
  ]
  for (const [message, arrange] of steps) {
    for (const path of Object.keys(faults)) delete faults[path]
    arrange()
    await expect(run(['a.png'])).rejects.toThrow(message)
  }
  expect(readdirSync(folder).sort()).toEqual(['a.png', 'workflow.json'])
})

test('a workflow that never ends stops with the job, or when its time is over', async () => {
  const { comfy, run } = await createExecutor({})
  comfy.entry = {}
  const job = new AbortController()
  const failure = run([], job.signal).catch((error) => error)
  await waitUntil(() => comfy.polls > 2)
  job.abort(new Error('lease lost'))
  expect(await failure).toMatchObject({ message: 'lease lost' })

  const hurried = await createExecutor({}, { runTimeoutMs: 50 })
  hurried.comfy.entry = {}
  await expect(hurried.run()).rejects.toThrow('ComfyUI local task timed out')
})

test('without a server or a workflow of the right size there is nothing to offer', async () => {
  const full = await createExecutor({}, { padding: 1024 * 1024 })
  expect(await full.executor.probePlanAComfyUi()).toBe(true)
  full.comfy.faults['/system_stats'] = 503
  expect(await full.executor.probePlanAComfyUi()).toBe(false)
  const tooLarge = await createExecutor({}, { padding: 1024 * 1024 + 1 })
  expect(await tooLarge.executor.probePlanAComfyUi()).toBe(false)
  expect(await (await createExecutor([])).executor.probePlanAComfyUi()).toBe(false)
})
