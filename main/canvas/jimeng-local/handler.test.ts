import { existsSync, mkdtempSync, readFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createJimengManager } from '@main/jimeng/manager'
import type { SubmitImageRequest, SubmitVideoRequest } from '@main/jimeng/protocol'
import { createJimengSessionStore } from '@main/jimeng/session-store'
import { createFakeSidecar } from '@main/jimeng/testing'
import { temporaryDirectory } from '@main/support/testing'
import { asRecord, type UnknownRecord } from '@shared/values'
import { afterAll, expect, onTestFinished, test } from 'vitest'
import { startTestGateway, TEST_SCOPE } from '../gateway/testing'
import { createJimengLocalGatewayHandler } from './handler'
import {
  normalizeCanvasTaskOutputs,
  resolveCanvasImageModel,
  resolveCanvasImageReferences,
  resolveCanvasVideoDuration,
  resolveCanvasVideoModel,
} from './task-mapping'

/** Serves its media to whoever has the token. */
const canvas = createServer(({ url, headers }, response) => {
  response.statusCode = headers['x-vq-canvas-token'] === 'plum' ? 200 : 403
  response.end(`bytes of ${url}`)
})
await new Promise<void>((resolve) => canvas.listen(0, '127.0.0.1', resolve))
afterAll(() => void canvas.close())
const ORIGIN = `http://127.0.0.1:${(canvas.address() as AddressInfo).port}`
const HEADERS = { 'x-vq-canvas-origin': ORIGIN, 'x-vq-canvas-source-token': 'plum' }

/** The canvas's gateway over a real manager, whose sidecar answers as the test says. */
async function openAccount() {
  const userDataDir = temporaryDirectory()
  const cipher = {
    keyStorage: async () => 'key-file' as const,
    encrypt: async (text: string) => btoa(text),
    decrypt: async (text: string) => atob(text),
  }
  const session = createJimengSessionStore(userDataDir, cipher)
  const sidecar = createFakeSidecar()
  const manager = createJimengManager({ session, startProcess: sidecar.startProcess })
  onTestFinished(() => manager.stopSync())
  const outputRoot = join(userDataDir, 'outputs', TEST_SCOPE.projectId, TEST_SCOPE.chapterId)
  const { request, post } = await startTestGateway({
    options: {
      handleJimengLocal: createJimengLocalGatewayHandler({
        getSidecarManager: () => manager,
        getTaskContext: () => TEST_SCOPE,
        getOutputDir: () => outputRoot,
        getRequestOrigins: () => [ORIGIN],
      }),
    },
  })
  const read = async (answer: Promise<Response>): Promise<UnknownRecord> => {
    const response = await answer
    return { ...asRecord(await response.json()), httpStatus: response.status }
  }
  return {
    sidecar,
    outputRoot,
    get: (path: string) => read(request(`/api/v2/jimeng-local/${path}`)),
    post: (path: string, body: object = {}, headers = HEADERS) => read(post(`/api/v2/${path}`, body, headers)),
    submitted: () => sidecar.received.filter(({ type }) => type.startsWith('submit')),
  }
}

test('a card’s order becomes one task, whose files lie where the canvas serves them', async () => {
  const { sidecar, outputRoot, get, post, submitted } = await openAccount()
  expect(await post('jimeng-local/credentials', { sessionId: '  ' })).toMatchObject({
    error: 'SessionID 不能为空',
  })
  sidecar.answer('validate-session', { valid: true, credits: 60 })
  const saved = await post('jimeng-local/credentials', { sessionId: ' session-1 ' })
  expect(saved).toMatchObject({ success: true, result: { valid: true, credits: 60 } })

  const order = {
    requestId: 'r-1',
    model: 'jimeng-local/image-4.7',
    prompt: '雨夜',
    resolution: '4k',
    projectId: 'other',
  }
  const images = ['/api/vq/assets/asset-1', 'http://127.0.0.1:9/output/a.png']
  // No process has this id.
  const leftByKilled = mkdtempSync(join(tmpdir(), 'jimeng-materials-999999999-'))
  const { submitId, ...answer } = await post('jimeng-local/image2image', { ...order, images })
  expect(answer).toMatchObject({ success: true, status: 'pending', gen_status: 'pending', genStatus: 'pending' })
  expect(await post('jimeng-local/image2image', order)).toMatchObject({ submitId })
  await expect.poll(submitted).toMatchObject([
    {
      submitId,
      sessionId: 'session-1',
      resolution: '4k',
      referenceImagePaths: [expect.stringMatching(/asset-1$/), expect.stringMatching(/a\.png$/)],
      localMediaAccessToken: 'plum',
    },
  ])
  const { outputDir = '', referenceImagePaths = [] } = submitted()[0] as SubmitImageRequest
  // The canvas may be closed when its turn comes.
  const contents = referenceImagePaths.map((path) => readFileSync(path, 'utf8'))
  expect(contents).toEqual(['bytes of /api/vq/assets/asset-1', 'bytes of /output/a.png'])
  const localPath = join(outputDir, 'images', 'result_0.png')
  sidecar.tell(String(submitId), { status: 'succeeded', outputs: [{ url: 'https://service/1.png', localPath }] })
  const served = `output/project-1/chapter-1/${outputDir.slice(outputRoot.length + 1)}/images/result_0.png`
  expect(await get('query_result?requestId=r-1')).toMatchObject({
    submitId,
    status: 'success',
    outputs: [{ localPath: served }],
  })
  await expect.poll(() => [leftByKilled, ...referenceImagePaths].some(existsSync)).toBe(false)
  expect(await post('jimeng-local/cancel', { requestId: 'r-1' })).toMatchObject({ httpStatus: 409, success: false })
  expect(await get('query_result?requestId=r-2')).toMatchObject({ httpStatus: 404, success: false })
})

test('a video takes its frames or its references, tells why it failed, and can be cancelled', async () => {
  const { sidecar, get, post, submitted } = await openAccount()
  await post('jimeng-local/credentials', { sessionId: 'session-1' })
  const order = { model: 'Seedance 2.0', prompt: '走', duration: 7.6 }
  const [image, audio] = ['/api/vq/assets/face', '/api/vq/assets/voice']
  const bound = { characterName: '林舟', imageUrl: image, audioUrl: audio }
  await post('jimeng-local/frames2video', { ...order, requestId: 'frames', first: image, last: '/output/b.png' })
  await post('dreamina/multimodal2video', {
    ...order,
    model: 'jimeng-local/video-seedance-2.0',
    ...{ requestId: 'omni', images: [image], audios: [audio], characterVoiceBindings: [bound] },
  })
  const [face, lastFrame] = [expect.stringMatching(/face$/), expect.stringMatching(/b\.png$/)]
  await expect
    .poll(submitted)
    .toMatchObject([
      { model: 'jimeng-local/video-seedance-2.0', duration: 8, firstFramePath: face, lastFramePath: lastFrame },
      { images: [face] },
    ])
  const { images, audios, characterVoiceBindings } = submitted()[1] as SubmitVideoRequest
  expect(characterVoiceBindings).toMatchObject([{ imageUrl: images?.[0], audioUrl: audios?.[0] }])

  const error = 'Seedance 2.0 不支持视频分辨率 4k，请选择 720p'
  sidecar.tell(asRecord(submitted()[0]).submitId as string, { status: 'failed', error })
  expect(await get('query_result?requestId=frames')).toMatchObject({ status: 'failed', outputs: [], message: error })
  expect(await post('dreamina/video_queue/cancel', { requestId: 'omni' })).toMatchObject({ success: true })
  const recalled = asRecord(submitted()[1]).submitId as string
  expect(await get('query_result?requestId=omni')).toMatchObject({ status: 'pending' })
  sidecar.tell(recalled, { status: 'cancelled', error: '本地已取消，但即梦上游取消未确认：fetch failed' })
  const unconfirmed = expect.stringContaining('可能仍会生成并扣点')
  expect(await get('query_result?requestId=omni')).toMatchObject({ canceled: true, error: unconfirmed })
  sidecar.tell(recalled, { status: 'cancelled', isRecalled: true })
  expect(await get('query_result?requestId=omni')).toMatchObject({ canceled: true, error: '任务已取消' })
})

test('nothing is submitted for what the account cannot do or the canvas may not name', async () => {
  const { post, submitted } = await openAccount()
  const model = 'jimeng-local/image-4.7'
  const cases: [path: string, body: object, status: number, headers?: typeof HEADERS][] = [
    ['text2video', { model: 'Other' }, 400],
    ['text2image', { model, prompt: 'x'.repeat(2 * 1024 * 1024) }, 413],
    // Another server of this machine would be sent the canvas's token.
    ['image2image', { model, images: ['http://127.0.0.1:4101/a.png'] }, 400],
    [
      'image2image',
      { model, images: ['/etc/passwd'] },
      400,
      { ...HEADERS, 'x-vq-canvas-origin': 'http://127.0.0.1:4101' },
    ],
  ]
  for (const [path, body, httpStatus, headers] of cases) {
    expect(await post(`jimeng-local/${path}`, body, headers)).toMatchObject({ httpStatus, success: false })
  }
  expect(await post('dreamina/video-tools', { model })).toMatchObject({ httpStatus: 400, success: false })
  expect(submitted()).toEqual([])
})

test.each([
  ['Seedream 4.0', 'jimeng-local/image-4.0'],
  ['4.0 or 5.0', 'jimeng-local/image-5.0-lite'],
  ['jimeng-local/image-3.0', 'jimeng-local/image-3.0'],
  ['other', 'jimeng-local/image-5.0-lite'],
])('the image model %s is %s', (model, id) => expect(resolveCanvasImageModel({ model })).toBe(id))

test('parameters of a request by their many names', () => {
  expect(resolveCanvasVideoModel({ modelVersion: ' Dreamina_Seedance_40_Pro ' })).toBe(
    'jimeng-local/video-seedance-2.0',
  )
  expect(() => resolveCanvasVideoModel({ model: 'Constructor' })).toThrow(
    'JIMENG_LOCAL_UNSUPPORTED_VIDEO_MODEL:constructor',
  )
  expect(() => resolveCanvasVideoModel({})).toThrow('JIMENG_LOCAL_UNSUPPORTED_VIDEO_MODEL:empty')
  const seconds = [{ duration: '7.6' }, { seconds: 0.3 }, { duration: 'long', seconds: 12 }, {}]
  expect(seconds.map(resolveCanvasVideoDuration)).toEqual([8, 1, 12, 5])
  const urls = Array.from({ length: 12 }, (_, at) => `https://media/${at}.png`)
  expect(resolveCanvasImageReferences({ images: urls, inputUrls: urls }, ORIGIN)).toEqual(urls.slice(0, 10))
  expect(resolveCanvasImageReferences({ inputUrlsBySlot: { a: urls[0] }, image: urls[1] }, ORIGIN)).toEqual([urls[0]])
  expect(resolveCanvasImageReferences({ images: [], image: urls[1] }, ORIGIN)).toEqual([urls[1]])
})

test('an output outside the chapter’s folder keeps its address only', () => {
  const root = '/data/outputs/p1/c1'
  const outputs = [
    { localPath: `${root}/videos/result.mp4`, url: 'https://service/1' },
    { localPath: root, url: 'https://service/2' },
    { localPath: '/data/outputs/p1/other.mp4' },
  ]
  const translated = (scope: object) => normalizeCanvasTaskOutputs(outputs, root, scope)
  const remote = { url: 'https://service/2' }
  expect(translated({ projectId: 'p1', chapterId: 'c1' })).toEqual([
    { localPath: 'output/p1/c1/videos/result.mp4' },
    remote,
  ])
  expect(translated({ projectId: 'p2', chapterId: 'c1' })).toEqual([{ localPath: 'output/videos/result.mp4' }, remote])
})
