import { startLocalCloud } from '@local-cloud/start'
import { bufferFromDataUrl } from '@main/asset-files/data-urls'
import type { ImageRecoveryContext } from '@main/cloud/images/types'
import { AUTHOR } from '@main/cloud/testing'
import { temporaryDirectory } from '@main/support/testing'
import { CLOUD_IMAGE_PROVIDER } from '@shared/settings/cloud-lines'
import sharp from 'sharp'
import { expect, onTestFinished, test, vi } from 'vitest'
import { startTestImages } from './testing'

const GENERATE = '/api/desktop/tansy-image/generate'
const EVENTS = '/api/desktop/task-events'
const STATUS = '/api/desktop/task-status'
const RESULTS = '/api/desktop/tansy-image/tasks/'
const recoveryContext: ImageRecoveryContext = {
  clientTaskId: 'job-1',
  projectId: 'p1',
  targetType: 'character',
  targetId: 'c1',
}

async function sizeOf({ dataUrl }: { dataUrl: string }): Promise<string> {
  const { width, height } = await sharp(bufferFromDataUrl(dataUrl)).metadata()
  return `${width}x${height}`
}

test('an image that comes at once has the asked proportions, and a model is forced only when it is one', async () => {
  const { cloud, generateImage, draw } = await startTestImages()
  cloud.images.delivery = 'now'
  const settings = { imageProvider: CLOUD_IMAGE_PROVIDER, imageModel: 'tansy-image-v2' }
  expect(await sizeOf(await generateImage(settings, ' 封面 ', undefined, { requestKind: 'cover' }))).toBe('1024x1536')
  expect(await sizeOf(await draw({ requestKind: 'scene-nine-grid' }, '1K'))).toBe('1024x576')
  await generateImage({ ...settings, imageModel: 'line::gpt-image-2-vip' }, '封面', '64x64')
  const [cover, scene, forced] = cloud.requestsTo(GENERATE).map(({ body }) => body)
  expect(cover).toEqual({
    ...{ timeoutMs: 600_000, prompt: '封面', size: '1024x1536', quality: 'medium', outputFormat: 'png', seed: 0 },
    ...{ negativePrompt: '', requestKind: 'cover', imageDataUrls: [], imageCount: 0 },
    ...{ organizationId: expect.any(String), teamId: 'team-novel' },
  })
  expect(scene).toMatchObject({
    resolution: '1K',
    aspectRatio: '16:9',
    quality: 'HIGH',
    requestKind: 'scene_nine_grid',
  })
  expect(forced).toMatchObject({ forcedModelKey: 'line::gpt-image-2-vip', quality: 'high' })
  expect(cloud.requestsTo(EVENTS)).toEqual([])
})

test.each([
  ['an event', {}, false],
  ['polling, when the stream is down', { fallbackMs: 20 }, true],
])('an accepted task is finished by %s', async (_way, intervals, isStreamDown) => {
  const { cloud, draw } = await startTestImages({ intervals })
  if (isStreamDown) cloud.fault({ path: EVENTS, status: 503, times: Number.POSITIVE_INFINITY })
  cloud.images.queueOutcome({ revisedPrompt: '雾中的港口' })
  const finish = cloud.images.hold()
  const drawing = draw()
  await Promise.all([cloud.waitForRequest(EVENTS), (await cloud.waitForRequest(STATUS)).ended])
  finish()
  const result = await drawing
  expect(result).toMatchObject({ revisedPrompt: '雾中的港口', providerTrace: { deliveryMode: 'recoverable-task-v1' } })
  expect(await sizeOf(result)).toBe('64x96')
  expect(cloud.images.billed).toBe(1)
})

test('after a restart of host and cloud the image is collected without being paid for again', async () => {
  const dataDir = temporaryDirectory()
  const { cloud, tasks, images, draw, startHost } = await startTestImages({ cloud: { dataDir } })
  const finish = cloud.images.hold()
  // This run of the host never sees its answer.
  cloud.fault({ path: GENERATE, close: 'before-answer' })
  await expect(draw({ recoveryContext })).rejects.toThrow('与云端的连接失败或中断')
  tasks.stop()
  finish()
  await expect.poll(() => images.listRecoverableDesktopImageTasks('p1')).toMatchObject([{ status: 'completed' }])
  await cloud.stop()
  const restarted = await startLocalCloud({ dataDir })
  onTestFinished(restarted.stop)

  const host = startHost()
  const { tasks: found, nextCursor } = await host.images.listNewRecoverableDesktopImageTasks('p1')
  expect(found).toMatchObject([{ targetId: 'c1', status: 'completed' }])
  const { bytes } = await host.images.downloadRecoverableDesktopImageTaskBytes(String(found[0]?.id))
  expect(await host.images.listNewRecoverableDesktopImageTasks('p1', nextCursor)).toEqual({ tasks: [], nextCursor })
  expect(bufferFromDataUrl((await host.draw({ recoveryContext })).dataUrl)).toEqual(bytes)
  expect([cloud.images.billed, restarted.images.billed]).toEqual([1, 0])
})

test('a picture waits for its account when somebody else signs in before it is fetched', async () => {
  const { cloud, client, draw } = await startTestImages()
  const slow = cloud.fault({ path: RESULTS, stall: 'headers' })
  const onAccepted = vi.fn<(cloudTaskId: string) => void>()
  const drawing = draw({ onAccepted })
  await cloud.waitForRequest(({ path }) => path.startsWith(RESULTS))
  await client.logoutDuskmere()
  await client.loginDuskmere({ ...AUTHOR, username: '别人' })
  slow.release()
  await expect(drawing).rejects.toMatchObject({ code: 'AUTH_LOGIN_REQUIRED' })

  await client.loginDuskmere(AUTHOR)
  const [cloudTaskId] = onAccepted.mock.lastCall ?? []
  expect(await sizeOf(await draw({ cloudTaskId }))).toBe('64x96')
  expect(cloud.images.billed).toBe(1)
})

test('a cancel ends the wait with its reason, and what is barred stays so', async () => {
  const { cloud, draw, images: before, startHost } = await startTestImages()
  cloud.images.hold()
  const controller = new AbortController()
  const drawing = draw({ recoveryContext, signal: controller.signal })
  await cloud.waitForRequest(STATUS)
  controller.abort(new Error('已取消'))
  await expect(drawing).rejects.toThrow('已取消')

  const taskId = 'task'
  await before.markRecoverableDesktopImageTaskClaimed({ ...recoveryContext, taskId, suppressed: true })
  const { images } = startHost()
  await images.markRecoverableDesktopImageTaskClaimed({ ...recoveryContext, taskId, outputCount: 2.5 })
  expect((await images.loadLedger()).claimed[taskId]).toMatchObject({
    targetId: 'c1',
    suppressed: true,
    outputCount: 1,
  })
})

test('several outputs stay in the cloud for a character, and a cover takes the first', async () => {
  const { cloud, draw, images } = await startTestImages()
  cloud.images.queueOutcome({ outputs: 4 })
  cloud.images.queueOutcome({ outputs: 2 })
  const { dataUrl, cloudImageOutputs, providerTrace } = await draw({ requestKind: 'character', recoveryContext })
  expect([dataUrl, cloudImageOutputs?.map(({ index }) => index)]).toEqual(['', [0, 1, 2, 3]])
  const repaired = await images.repairRecoverableDesktopImageTask(String(providerTrace?.cloudTaskId), 'p1')
  expect(repaired.outputs).toEqual(cloudImageOutputs)
  expect(await sizeOf(await draw({ requestKind: 'cover' }))).toBe('64x96')
})

test('the media history shows a project its own pictures, each with a preview', async () => {
  const { draw, images } = await startTestImages()
  await draw({ requestKind: 'prop', recoveryContext })
  await draw({ requestKind: 'cover' })
  expect(await images.listDesktopCloudMediaHistory('p1')).toMatchObject([
    { kind: 'image', requestKind: 'prop', previewUrl: expect.stringMatching(/^data:image\/webp/) },
  ])
})

test('references travel as an edit, and an upscale sends all its sources under one name', async () => {
  const { cloud, draw, images } = await startTestImages()
  const { dataUrl } = await draw()
  const edited = await draw({ imageDataUrls: [dataUrl, ' ', dataUrl], referenceOnlyStyle: true })
  expect(edited.providerTrace).toMatchObject({ mode: 'edit', referenceCount: 2 })
  const { form } = await cloud.waitForRequest('/api/desktop/tansy-image/edit')
  expect([...form.keys()].join(' ')).toBe(
    'prompt size quality outputFormat inputFidelity referenceStyleMode organizationId teamId image image[]',
  )
  const upscaled = await images.duskmereImageUpscaleGatewayFetch({}, { imageDataUrls: [dataUrl, dataUrl], size: '1K' })
  expect(await upscaled.json()).toMatchObject({ providerTrace: { referenceCount: 2 } })
  expect(cloud.requests.at(-1)?.form.getAll('image')).toHaveLength(2)
  // The ordinary connections give up after five minutes, which a large picture can take.
  expect(cloud.requests.at(-1)?.headers['x-client-transport']).toBe('pooled-fetch')
})

test.each([
  ['a cover', GENERATE],
  ['an upscale', '/api/desktop/tansy-image/upscale'],
])('%s whose answer was lost is asked for again without being paid for twice', async (_, path) => {
  const { cloud, draw, images } = await startTestImages()
  cloud.images.delivery = 'now'
  const { dataUrl } = await draw()
  const order = (prompt: string) =>
    path === GENERATE
      ? draw({ requestKind: 'cover' }, prompt)
      : images.duskmereImageUpscaleGatewayFetch({}, { prompt, imageDataUrls: [dataUrl] })
  for (const fault of [{ close: 'before-answer' }, { close: 'in-body' }, { status: 504, body: '<html>' }] as const) {
    cloud.fault({ path, ...fault })
    await expect(order('1K')).rejects.toThrow()
  }
  await order('1K')
  await order('1K')
  await order('2K')
  const ids = cloud.requestsTo(path).map(({ headers }) => headers['idempotency-key'])
  expect(ids.slice(-6).map((id) => ids.indexOf(id) - ids.length + 6)).toEqual([0, 0, 0, 0, 4, 5])
})

test('every way to fail is told, and none as a success', async () => {
  const { cloud, draw, generateImage } = await startTestImages()
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  await expect(generateImage({}, '封面')).rejects.toThrow('请先在设置中填写专用的图片生成模型')
  await expect(draw({ referenceOnlyStyle: true })).rejects.toThrow('已拒绝发送图片请求')
  cloud.images.queueOutcome({ error: '内容未通过审核' })
  await expect(draw()).rejects.toMatchObject({ name: 'TansyImageRequestError', message: '内容未通过审核', status: 502 })
  cloud.fault({ path: '/api/desktop/tansy-image/tasks/', status: 404 })
  await expect(draw()).rejects.toThrow('领取云端成功图片失败：')

  const answers: [status: number, body: unknown, message: string][] = [
    [402, { error: '余额不足' }, '云端GPT 作图专线 V2 请求失败：余额不足'],
    [202, {}, '云端已接受图片任务，但没有返回可恢复的任务 ID'],
    [200, { task: { id: 'gone', status: 'QUEUED' } }, '任务不存在或已过期'],
    [200, { success: false, error: '排队已满' }, '无法被桌面端下载保存：排队已满'],
    [200, { data: [{ b64_json: 'Here is your image' }] }, '没有解析到真实图片数据'],
    [200, { result: { imageUrl: `${cloud.url}/nowhere` } }, '下载图片 URL 失败：HTTP 404'],
    [200, { success: true }, '没有返回图片数据'],
  ]
  for (const [status, body, message] of answers) {
    cloud.fault({ path: GENERATE, status, body })
    await expect(draw()).rejects.toThrow(message)
  }
})
