import { execFileSync } from 'node:child_process'
import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { temporaryDirectory } from '@main/support/testing'
import { asRecord, asText, recordList, type UnknownRecord } from '@shared/values'
import { expect, onTestFinished, test } from 'vitest'
import { VqCanvasCloudGateway } from '../server'
import { startTestCanvas, startTestGateway, TEST_SCOPE, type TestGatewayOptions } from '../testing'
import { aVideoModel } from './testing'

const TASKS = '/api/desktop/seedance/tasks'

function film(): Buffer {
  const file = join(temporaryDirectory(), 'film.mp4')
  const args = ['-f', 'lavfi', '-i', 'testsrc=size=64x36:rate=4', '-t', '1', '-pix_fmt', 'yuv420p', file]
  execFileSync('ffmpeg', ['-v', 'error', ...args])
  return readFileSync(file)
}

async function startFilming(options?: TestGatewayOptions) {
  const setup = await startTestGateway(options)
  const { catalog, request, post, cloud } = setup
  catalog.video = [aVideoModel()]
  const read = async (answer: Promise<Response>): Promise<UnknownRecord> => {
    const response = await answer
    return { ...asRecord(await response.json()), httpStatus: response.status }
  }
  const order = (changes: object = {}, headers?: Record<string, string>) =>
    read(
      post(
        '/api/v2/dreamina/multimodal2video',
        { requestId: 'r-1', model: aVideoModel().value, prompt: '雾港', ...changes },
        headers,
      ),
    )
  const get = (path: string, query: Record<string, string>) => read(request(`${path}?${new URLSearchParams(query)}`))
  const query = (submitId: unknown) => get('/api/v2/dreamina/query_result', { submitId: asText(submitId) })
  const readiness = (sourceUrl: string, more = {}) => get('/api/v2/vq/video-readiness', { sourceUrl, ...more })

  /** The answer that ends the task. */
  async function ended(submitId: unknown): Promise<UnknownRecord> {
    let answer: UnknownRecord = {}
    await expect.poll(async () => (answer = await query(submitId)).status).not.toBe('pending')
    return answer
  }
  /** Where the task's first video plays. */
  async function filmed(changes?: object): Promise<string> {
    const { submitId } = await order(changes)
    return asText(recordList((await ended(submitId)).outputs)[0]?.url)
  }
  const arrival = (url: string) => expect.poll(async () => (await readiness(url)).status)
  return { ...setup, cloud, order, query, readiness, ended, filmed, arrival, get }
}

test('a video is ordered once, plays from the cloud, and comes to the chapter', async () => {
  const bytes = film()
  const { cloud, order, ended, arrival, request, outputRoot } = await startFilming()
  cloud.videoTasks.queueOutcome({ video: bytes, outputs: 2 })
  const { httpStatus, success, submitId } = await order({ ratio: '9:16', duration: 4 })
  expect([httpStatus, success]).toEqual([200, true])
  expect(cloud.requestsTo(TASKS)[0]).toMatchObject({
    headers: { 'x-vq-billing-project-id': TEST_SCOPE.projectId },
    body: {
      ...{ projectId: TEST_SCOPE.projectId, line: 'local', model: 'film', prompt: '雾港', duration: 4, ratio: '9:16' },
      ...{ resolution: '720p', generateAudio: false, references: [], characterVoiceBindings: [] },
      clientRequestId: expect.stringMatching(/^canvas-seedance-[\da-f]{64}$/),
    },
  })
  expect((await order()).submitId).toBe(submitId)
  expect(cloud.videoTasks.billed).toBe(1)

  const answer = await ended(submitId)
  const taskId = asText(answer.cloudTaskId)
  const url = `/output/managed-seedance/local/${taskId}/result.mp4`
  expect(answer).toMatchObject({
    status: 'success',
    outputs: [{ url, localPath: url.slice(1) }, { url: url.replace('result', 'result-2') }],
  })
  expect(JSON.stringify(answer)).not.toMatch(/https?:|signature/)
  await arrival(url).toBe('ready')
  const folder = join(outputRoot, 'managed-seedance/local', taskId)
  await expect.poll(() => readdirSync(folder)).toEqual(['result-2.mp4', 'result.mp4'])
  expect(readFileSync(join(folder, 'result.mp4'))).toEqual(bytes)

  const play = (range: string, method = 'GET') => request(url, { method, headers: { range } })
  const part = await play('bytes=100-199')
  expect([part.status, part.headers.get('content-range')]).toEqual([206, `bytes 100-199/${bytes.length}`])
  expect(Buffer.from(await part.arrayBuffer())).toEqual(bytes.subarray(100, 200))
  expect((await play('bytes=0-9,20-29')).status).toBe(416)
  const reads = cloud.requestsTo(`${TASKS}/${taskId}`).length
  cloud.videoTasks.expireAddresses()
  expect((await play('bytes=-500', 'HEAD')).status).toBe(206)
  expect(cloud.requestsTo(`${TASKS}/${taskId}`)).toHaveLength(reads + 1)
})

test.each([
  [{ duration: 99 }, 400, 'MANAGED_VIDEO_DURATION_INVALID', /^所选模型不支持这个时长。\n处理办法：/],
  [{ prompt: '' }, 400, 'MANAGED_VIDEO_PROMPT_REQUIRED', /请先填写提示词/],
  [{ model: 'desktop-local-seedance-api::gone' }, 403, 'MANAGED_MODEL_UNAVAILABLE', /所选视频模型已关闭/],
  [
    { images: ['http://media.example/a.png'] },
    502,
    'CANVAS_MANAGED_SEEDANCE_FAILED',
    /^参考素材“a”：参考素材无法读取。/,
  ],
])('an order with %o begins nothing', async (changes, httpStatus, code, message) => {
  const { cloud, order } = await startFilming()
  const answer = await order(changes)
  expect(answer).toMatchObject({ httpStatus, code, message: expect.stringMatching(message) })
  if (httpStatus !== 403) expect(answer.submissionState).toBe('not-submitted')
  expect(cloud.requestsTo(TASKS)).toEqual([])
})

test('an order whose answer was cut is found again by its request', async () => {
  const { cloud, order, get } = await startFilming()
  cloud.videoTasks.hold()
  cloud.fault({ path: TASKS, close: 'before-answer' })
  expect(await order()).toMatchObject({ success: false, submissionState: 'unknown' })
  const { submitId, status } = await get('/api/v2/vq/video-recovery', { requestId: 'r-1' })
  expect([status, (await order()).submitId]).toEqual(['processing', submitId])
  expect(cloud.videoTasks.billed).toBe(1)

  cloud.fault({ path: TASKS, status: 402, body: { error: '余额不足' } })
  expect(await order({ requestId: 'r-2' })).toMatchObject({ httpStatus: 402, submissionState: 'not-submitted' })
  cloud.fault({ path: TASKS, status: 409 })
  expect(await order({ requestId: 'r-2' })).toMatchObject({ submissionState: 'unknown' })
})

test('a task that fails or is cancelled ends, and says why', async () => {
  const { cloud, order, ended } = await startFilming()
  cloud.videoTasks.queueOutcome({ error: '参考图片中的人脸无法使用' })
  expect(await ended((await order()).submitId)).toMatchObject({
    ...{ httpStatus: 200, success: true, status: 'failed', outputs: [], code: 'CANVAS_MANAGED_SEEDANCE_FAILED' },
    message: expect.stringMatching(/^参考图片中的人脸无法使用/),
  })
  cloud.videoTasks.queueOutcome({ cancelled: true })
  expect(await ended((await order({ requestId: 'r-2' })).submitId)).toMatchObject({
    ...{ gen_status: 'failed', message: '任务已取消' },
  })
})

test('what is no video is fetched again when the author asks, and never ordered again', async () => {
  const { cloud, filmed, arrival, readiness, outputRoot, diagnostics } = await startFilming()
  cloud.videoTasks.queueOutcome({ video: Buffer.from('<html>An error page</html>') })
  const url = await filmed()
  await arrival(url).toBe('failed')
  expect((await readiness(url)).message).toMatch(/^视频已生成，但下载到本机失败，请重试接收。/)
  expect(diagnostics.join()).toContain('云端文件不是可播放的视频。')
  expect((await readiness(url, { retry: '1' })).status).toBe('pending')
  await arrival(url).toBe('failed')
  expect(readdirSync(join(outputRoot, url.slice('/output/'.length), '..'))).toEqual([])
  expect(cloud.videoTasks.billed).toBe(1)
  expect(await readiness('https://media.example/result.mp4')).toMatchObject({ httpStatus: 400 })
})

test('the next gateway knows a video by its path, and fetches nothing that has arrived', async () => {
  const { cloud, filmed, arrival, gateway, request } = await startFilming()
  cloud.videoTasks.queueOutcome({ video: film() })
  const url = await filmed()
  await arrival(url).toBe('ready')

  const next = new VqCanvasCloudGateway(gateway.options)
  onTestFinished(() => next.stop())
  const { port, token } = await next.start()
  const headers = { 'x-vq-canvas-gateway-token': token }
  const downloads = cloud.requestsTo('/canvas-media').length
  const ask = () => fetch(`http://127.0.0.1:${port}/api/v2/vq/video-readiness?sourceUrl=${url}`, { headers })
  await expect.poll(async () => asRecord(await (await ask()).json()).status).toBe('ready')
  expect(cloud.requestsTo('/canvas-media')).toHaveLength(downloads)

  expect((await request(url.replace('result', 'result-1'))).status).toBe(404)
  expect((await request(url.replace(/video-[^/]+/, 'video-unknown'))).status).toBe(404)
})

test('references go up in turn, each voice behind its character', async () => {
  const picture = Buffer.from('\x89PNG\r\n\x1a\n a', 'latin1')
  const { origin, read, headers } = await startTestCanvas({
    '/output/a.png': { type: 'image/png', bytes: picture },
    '/library/media/v.mp3': { type: 'audio/mpeg', bytes: Buffer.from('ID3 v') },
  })

  const { cloud, order, catalog } = await startFilming({ options: { getRequestOrigins: () => [origin] } })
  catalog.video = [
    aVideoModel({
      managedVideo: {
        ...aVideoModel().managedVideo,
        line: 'tarnel',
        capabilities: {
          maxImages: 2,
          maxAudios: 1,
        },
      },
    }),
  ]
  const binding = { characterName: '林舟', imageUrl: '/output/a.png', audioUrl: '/library/media/v.mp3' }
  const request = {
    prompt: '@图片1 说话',
    images: ['/output/a.png', `data:image/png;base64,${picture.toString('base64')}`],
    audios: ['/library/media/v.mp3'],
    characterVoiceBindings: [binding],
  }
  expect(await order(request, headers)).toMatchObject({
    success: true,
    submitId: expect.stringMatching(/^vq-tarnel-seedance:/),
  })
  expect(read).toEqual(['/output/a.png plum', '/library/media/v.mp3 plum'])
  const { references, ...task } = cloud.requestsTo(TASKS)[0]!.body
  expect(recordList(references).map(({ kind }) => kind)).toEqual(['image', 'audio', 'image'])
  expect(task).toMatchObject({
    prompt: '@image1 @audio1 说话',
    characterVoiceBindings: [{ characterName: '林舟', imageIndex: 0, audioIndex: 1 }],
  })
  // To an address that is not the running canvas's, its token does not go.
  const elsewhere = await order(request, { ...headers, 'x-vq-canvas-origin': 'http://127.0.0.1:1' })
  expect([elsewhere.success, read.length]).toEqual([false, 2])
})

test('an asset whose file lies here goes up once', async () => {
  const rootPath = temporaryDirectory()
  writeFileSync(join(rootPath, 'lin.jpg'), Buffer.from('\x89PNG\r\n\x1a\n a', 'latin1'))
  const resolveLocalAssetSource = async () => ({ rootPath, relativePath: 'lin.jpg' })
  const { cloud, order, catalog } = await startFilming({ options: { resolveLocalAssetSource } })
  catalog.video = [aVideoModel({ managedVideo: { ...aVideoModel().managedVideo, capabilities: { maxImages: 1 } } })]
  expect(await order({ images: ['tidewren-asset:lin'] })).toMatchObject({ success: true })
  const uploads = cloud.requestsTo('/api/desktop/canvas-pro/api/upload')
  expect(uploads.map(({ form }) => form.get('file'))).toMatchObject([{ name: 'lin.png', type: 'image/png' }])
})

test('many tasks are looked at together, and only managed ones', async () => {
  const { post, cloud, order } = await startFilming()
  const { submitId } = await order()
  const warm = async (submitIds: unknown) => (await post('/api/v2/vq/video-status-warm', { submitIds })).status
  expect(await warm(['vq-autodl-seedance:w-1'])).toBe(200)
  expect(cloud.requestsTo('/api/desktop/task-status')).toEqual([])
  expect(await warm([submitId, submitId])).toBe(200)
  expect(cloud.requestsTo('/api/desktop/task-status')).toHaveLength(1)
  for (const refused of [[], Array(65).fill(submitId), ['vq-local-seedance:a/b'], ['jimeng-1'], 'x']) {
    expect(await warm(refused)).toBe(503)
  }
})

test('work on a finished video uploads it straight to the storage', async () => {
  const { cloud, catalog, post, ended } = await startFilming()
  const kit = 'volcengine-mediakit'
  catalog.video = [
    aVideoModel({
      managedVideo: { protocol: kit, line: kit, modelId: 'upscale', capabilities: {} },
      videoModes: [{ label: '高清放大', value: 'video-upscale', allowedInputs: { video: 1 } }],
    }),
  ]
  const bytes = film()
  cloud.videoTasks.queueOutcome({ video: bytes })
  const videos = [`data:video/mp4;base64,${bytes.toString('base64')}`]
  const order = { model: aVideoModel().value, mode: 'video-upscale', videos }
  const { submitId } = asRecord(await (await post('/api/v2/dreamina/video-tools', order)).json())
  expect(await ended(submitId)).toMatchObject({ status: 'success', outputs: [{ mimeType: 'video/mp4' }] })
  const sizes = cloud.requestsTo(({ method }) => method === 'PUT').map(({ headers }) => headers['content-length'])
  expect(sizes).toEqual([String(bytes.length)])
})
