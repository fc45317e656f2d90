import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { IMAGE_GATEWAY_PATH } from '@main/cloud/images/types'
import { asRecord, asText, parseJson, trimmedList, type UnknownRecord } from '@shared/values'
import { expect, test } from 'vitest'
import { startTestCanvas, startTestGateway, TEST_SCOPE, type TestGatewayOptions } from '../testing'
import { libraryImagePath } from './delivery'
import { anImageModel } from './testing'

const PNG = Buffer.from('\x89PNG\r\n\x1a\n picture', 'latin1')
const GENERATE = `${IMAGE_GATEWAY_PATH}/generate`
const TASK = 'card-task-1'

async function startPainting(options?: TestGatewayOptions) {
  const setup = await startTestGateway(options)
  setup.catalog.image = [anImageModel()]
  const read = async (answer: Promise<Response>): Promise<UnknownRecord> => {
    const response = await answer
    return { ...asRecord(await response.json()), httpStatus: response.status }
  }
  const { projectId } = TEST_SCOPE
  const order = (changes: object = {}, headers?: Record<string, string>) => {
    const given = { clientTaskId: TASK, projectId, model: anImageModel().value, prompt: '雾港' }
    return read(setup.post('/api/v2/proxy/image', { ...given, ...changes }, headers))
  }
  const recover = (clientTaskId = TASK) =>
    read(setup.request(`/api/v2/vq/image-recover?${new URLSearchParams({ clientTaskId, projectId })}`))
  const report = (answer: UnknownRecord, changes: object = {}) => {
    const delivery = asRecord(answer.managedImageDelivery)
    const resultUrls = trimmedList(answer.resultUrls).map((path) => libraryImagePath(projectId, path))
    return read(setup.post('/api/v2/vq/image-delivered', { ...delivery, resultUrls, ...changes }))
  }
  const bytesOf = async (url: unknown) => Buffer.from(await (await setup.request(asText(url))).arrayBuffer())
  const claims = () =>
    asRecord(parseJson(readFileSync(join(setup.directory, 'recoverable-image-tasks.json'), 'utf8'))).claimed
  return { ...setup, order, recover, report, bytesOf, claims }
}

test('one image is ordered for the project and its card, and waits at the gateway', async () => {
  const { origin, headers } = await startTestCanvas({ '/library/media/a.png': { type: 'image/png', bytes: PNG } })
  const { cloud, order, bytesOf, request, diagnostics } = await startPainting({
    options: { getRequestOrigins: () => [origin] },
  })
  cloud.images.queueOutcome({ picture: PNG, revisedPrompt: '雾中的港口' })
  const inline = `data:image/png;base64,${PNG.toString('base64')}`
  const images = [inline, '/library/media/a.png']
  const answer = await order({ aspectRatio: '16:9', resolution: '1K', seed: '42', images }, headers)
  expect(answer).toMatchObject({ httpStatus: 200, success: true, revisedPrompt: '雾中的港口' })
  expect(answer.url).toMatch(/^\/output\/managed-image\/image-[\da-f-]+\/result\.png$/)
  expect(JSON.stringify(answer)).not.toMatch(/https?:|base64/i)
  expect(await bytesOf(answer.url)).toEqual(PNG)
  expect((await request(asText(answer.url).replace('.png', '.gif'))).status).toBe(404)

  expect(cloud.requestsTo(GENERATE)).toMatchObject([
    {
      headers: { 'x-vq-billing-project-id': TEST_SCOPE.projectId, 'idempotency-key': TASK },
      body: {
        ...{ forcedModelKey: anImageModel().value, size: '1280x720', seed: 42, imageDataUrls: [inline, inline] },
        ...{ requestKind: 'canvas_image', targetType: 'scene_location', targetId: `vq-canvas:${TASK}` },
      },
    },
  ])
  expect(diagnostics.map((text) => asRecord(parseJson(text)).imageStage)).toEqual([
    ...['model-prepare', 'reference-resolve', 'cloud-submit', 'cloud-result', 'cloud-result'],
  ])
})

test('several images are claimed once, and only after the canvas has all of them', async () => {
  const { cloud, order, report, bytesOf, request, claims } = await startPainting()
  cloud.images.queueOutcome({ picture: PNG, outputs: 2 })
  const answer = await order()
  const [first = '', second = ''] = trimmedList(answer.resultUrls)
  expect(answer).toMatchObject({ url: first, managedImageDelivery: { projectId: 'project-1', count: 2 } })
  expect(await bytesOf(first)).toEqual(PNG)
  expect((await request(second, { method: 'HEAD' })).headers.get('content-length')).toBe(String(PNG.length))
  const incomplete = { httpStatus: 400, error: 'CANVAS_MANAGED_IMAGE_DELIVERY_INCOMPLETE' }
  expect(await report(answer)).toMatchObject(incomplete)

  expect(await bytesOf(second)).toEqual(PNG)
  expect(await report(answer, { resultUrls: [first, second] })).toMatchObject(incomplete)
  expect(await report(answer, { projectId: 'other' })).toMatchObject({ error: 'CANVAS_MANAGED_IMAGE_DELIVERY_INVALID' })
  expect(await report(answer)).toMatchObject({ httpStatus: 200, success: true })
  expect(await report(answer)).toMatchObject({ httpStatus: 200, success: true })
  expect(Object.values(asRecord(claims()))).toMatchObject([{ targetId: `vq-canvas:${TASK}`, outputCount: 2 }])
  expect(await report(answer, { resultUrls: ['x'.repeat(9000)] })).toMatchObject({ httpStatus: 503, retryable: true })

  expect((await request(second.replace('/1/', '/01/'))).status).toBe(404)
  expect((await request(second.replace('/1/', '/2/'))).status).toBe(404)
})

test('an image whose answer was lost is found by its card, and costs nothing more', async () => {
  const { cloud, order, recover, bytesOf, report } = await startPainting()
  expect(await recover()).toMatchObject({ httpStatus: 404, error: 'CANVAS_MANAGED_IMAGE_RECOVERY_NOT_FOUND' })
  const release = cloud.images.hold()
  cloud.images.queueOutcome({ picture: PNG })
  cloud.fault({ path: GENERATE, close: 'before-answer' })
  const lost = await order()
  expect([lost.success, lost.submissionState]).toEqual([false, 'unknown'])
  expect(await recover()).toMatchObject({ httpStatus: 409, error: 'CANVAS_MANAGED_IMAGE_RECOVERY_PENDING' })
  release()
  await expect.poll(async () => (await recover()).httpStatus).toBe(200)
  const answer = await recover()
  expect(answer.source).toBe('duskmere-cloud-image')
  expect(await bytesOf(answer.url)).toEqual(PNG)
  expect(await report(answer)).toMatchObject({ success: true })
  expect(cloud.images.billed).toBe(1)

  cloud.images.queueOutcome({ error: '提示词未通过审核' })
  await order({ clientTaskId: 'card-task-2' })
  expect(await recover('card-task-2')).toMatchObject({
    ...{ httpStatus: 409, error: 'CANVAS_MANAGED_IMAGE_TASK_FAILED', retryable: false },
    message: expect.stringMatching(/^提示词未通过审核/),
  })
})

test('what cannot be drawn is refused before it costs anything', async () => {
  const { cloud, order, catalog } = await startPainting()
  catalog.image = [anImageModel({ imageModes: anImageModel().imageModes.slice(1) })]
  const refusals: [changes: object, httpStatus: number, code: string, message: RegExp][] = [
    [{}, 400, 'MANAGED_IMAGE_REFERENCE_REQUIRED', /^当前模型仅支持图生图/],
    [{ imageMode: 'inpaint' }, 403, 'MANAGED_IMAGE_MODE_UNAVAILABLE', /^所选图片模式未被/],
    [{ images: ['tidewren-asset:gone'] }, 502, 'CANVAS_MANAGED_IMAGE_FAILED', /^参考素材的地址/],
  ]
  for (const [changes, httpStatus, code, message] of refusals) {
    expect(await order(changes)).toMatchObject({
      ...{ httpStatus, code, submissionState: 'not-submitted', message: expect.stringMatching(message) },
    })
  }
  expect(cloud.requestsTo(GENERATE)).toEqual([])
})
