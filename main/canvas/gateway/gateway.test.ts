import { Readable } from 'node:stream'
import { text } from 'node:stream/consumers'
import { createTestInternet } from '@main/canvas/media-fetch/testing'
import { LOCAL_MEDIA_ORIGIN } from '@shared/cloud/local-media'
import { asRecord, type UnknownRecord } from '@shared/values'
import { expect, test } from 'vitest'
import { isVqCanvasCloudRoute } from './allow-list'
import { RequestBody } from './body'
import { startTestGateway, TEST_SCOPE } from './testing'

async function answerOf(response: Response): Promise<UnknownRecord> {
  return { status: response.status, ...asRecord(await response.json()) }
}

test('only the backend with the whole token gets in, and a stopped gateway takes its token along', async () => {
  const { gateway, port, token, request, diagnostics } = await startTestGateway()
  const changed = (token.startsWith('0') ? '1' : '0') + token.slice(1)
  const refused = await answerOf(await request('/api/config', { headers: { 'x-vq-canvas-gateway-token': changed } }))
  expect(refused).toMatchObject({ status: 403, success: false, error: 'CANVAS_GATEWAY_FORBIDDEN' })
  expect(refused.message).toMatch(/\n处理办法：请联系管理员检查账号和线路授权，授权恢复后再生成。$/)

  expect((await request('/api/v2/vq/model-catalog', { method: 'HEAD' })).status).toBe(404)

  expect(await gateway.start()).toEqual({ port, token })
  await gateway.stop()
  await expect(request('/api/config')).rejects.toThrow()
  const restarted = await gateway.start()
  expect(restarted.token).toMatch(/^[\da-f]{64}$/)
  expect(restarted.token).not.toBe(token)
  expect(diagnostics.join()).not.toContain(token)
})

test.each([
  ['GET', '/api/v2/vq/model-catalog', true],
  ['HEAD', '/api/v2/vq/model-catalog', false],
  ['GET', '/api/v2/vq/agent/llm', false],
  ['OPTIONS', '/api/config', false],
  ['GET', '/api/config/', false],
  ['GET', '/api/v2/assets/data/uploads/', false],
  ['GET', '/api/v2/assets/data/uploads/a//b.png', true],
  ['GET', '/api/v2/assets/data/uploads/..%2f..%2fconfig', false],
  ['GET', '/api/v2/assets/data/uploads/%5c..%5cconfig', false],
  ['POST', '/api/v2/proxy/image', true],
  ['POST', '/api/v2/proxy/image/x', false],
  ['POST', '/api/v2/jimeng-local/credentials', true],
  ['POST', '/api/v2/jimeng-local/video-tools', false],
  ['POST', '/api/v2/dreamina/video_queue/cancel', true],
  ['POST', '/api/v2/vq/storyboard/scripts', true],
  ['HEAD', `/output/managed-cloud-image/${'a'.repeat(64)}/0/result.png`, true],
  ['GET', '/output/managed-seedance/local/8f2-a/result-2.mp4', true],
  ['GET', '/output/managed-seedance/local/8f2-a/other.mp4', false],
  ['GET', '/ai-detail/12', true],
])('%s %s is admitted: %s', (method, path, isAdmitted) => {
  expect(isVqCanvasCloudRoute(path, method)).toBe(isAdmitted)
})

test('what no route takes goes to the cloud, billed to the project and without anything of the canvas', async () => {
  const { cloud, request, post } = await startTestGateway({
    options: { desktopConfigReadToken: 'plum-token' },
    cloud: { configToken: 'plum-token' },
  })
  cloud.fault({
    path: '/api/desktop/canvas-pro/api/config',
    status: 200,
    body: { models: [] },
    headers: { 'set-cookie': 'a=b', 'retry-after': '3' },
  })
  const headers = { cookie: 'c=d', authorization: 'Bearer canvas', 'x-request-id': 'r-1' }
  const answer = await request('/api/config?line=1', { headers })
  expect(await answer.json()).toEqual({ models: [] })
  expect(answer.headers.get('x-vq-canvas-cloud-gateway')).toBe('1')
  expect(answer.headers.get('retry-after')).toBe('3')
  expect(answer.headers.get('set-cookie')).toBeNull()
  const [config] = cloud.requestsTo('/api/desktop/canvas-pro/api/config')
  expect(config?.query.get('line')).toBe('1')
  expect(config?.headers).toMatchObject({
    'x-request-id': 'r-1',
    'x-seedance-local-project-id': TEST_SCOPE.projectId,
    'x-vq-billing-project-id': TEST_SCOPE.projectId,
  })
  expect(config?.headers.cookie).toBeUndefined()
  expect(config?.headers.authorization).not.toContain('canvas')
  expect(config?.headers['x-desktop-config-token']).toBeUndefined()

  expect((await request('/api/v2/vq/runtime-config?a=1')).status).toBe(200)
  const [runtime] = cloud.requestsTo('/api/desktop/runtime-config')
  expect([runtime?.headers['x-desktop-config-token'], runtime?.query.get('a')]).toEqual(['plum-token', '1'])

  cloud.fault({ path: '/api/desktop/canvas-pro', status: 502, body: '<html>Bad gateway</html>' })
  expect(await answerOf(await post('/api/webapp/detail', { id: 1 }))).toMatchObject({
    status: 502,
    error: 'EXTERNAL_ERROR',
    message: expect.stringContaining('处理办法：'),
  })
})

test('a refused login is tried again only with a body that can be sent twice', async () => {
  const { cloud, request, post } = await startTestGateway()
  const path = '/api/desktop/canvas-pro/api/upload'
  cloud.fault({ path, status: 401 })
  cloud.fault({ path, status: 200, body: { assetId: 'a' } })
  expect(await answerOf(await post('/api/upload', { a: 1 }))).toEqual({ status: 200, assetId: 'a' })
  expect(cloud.requestsTo(path).map(({ text }) => text)).toEqual(['{"a":1}', '{"a":1}'])

  async function* chunks() {
    yield Buffer.from('one ')
    yield Buffer.from('two')
  }
  const upload = () =>
    request('/api/upload', { method: 'POST', body: chunks() as never, duplex: 'half' } as RequestInit)
  cloud.fault({ path, status: 401 })
  expect(await answerOf(await upload())).toMatchObject({ status: 401, error: 'CANVAS_UPLOAD_RETRY_REQUIRED' })
  expect(
    cloud
      .requestsTo(path)
      .map(({ text }) => text)
      .slice(2),
  ).toEqual(['one two'])

  await cloud.revokeSessions()
  expect(await answerOf(await post('/api/upload', {}))).toMatchObject({ status: 401, error: 'CANVAS_LOGIN_REQUIRED' })
})

test('a read ends with its caller', async () => {
  const { cloud, request } = await startTestGateway()
  cloud.fault({ path: '/api/desktop/canvas-pro', stall: 'headers' })
  const controller = new AbortController()
  const reading = request('/api/config', { signal: controller.signal })
  const { ended } = await cloud.waitForRequest('/api/desktop/canvas-pro')
  controller.abort()
  await expect(reading).rejects.toThrow()
  expect(await ended).toEqual({ closedByClient: true })
})

test('the media proxy passes one range on, and opens no address inside the network', async () => {
  const headers = { 'content-type': 'video/mp4', 'content-range': 'bytes 1-3/9', 'x-secret': 'a' }
  const internet = createTestInternet(
    {
      'https://media.example/a.mp4': { status: 206, headers, body: 'abc' },
      'https://media.example/a.html': { headers: { 'content-type': 'text/html' } },
    },
    { 'inside.example': [{ address: '192.168.1.9', family: 4 }] },
  )
  const { request } = await startTestGateway({ options: { managedReferenceDownload: internet } })
  const read = (url: string, init?: RequestInit) =>
    request(`/api/v2/vq/media-proxy?url=${encodeURIComponent(url)}`, init)

  const part = await read('https://media.example/a.mp4', { headers: { range: 'bytes=1-3' } })
  expect([part.status, await part.text(), part.headers.get('content-range')]).toEqual([206, 'abc', 'bytes 1-3/9'])
  expect(part.headers.get('x-secret')).toBeNull()
  expect(internet.requests[0]).toMatchObject({ method: 'GET', headers: { Range: 'bytes=1-3' } })
  const head = await read('https://media.example/a.mp4', { method: 'HEAD' })
  expect([head.status, head.headers.get('content-type')]).toEqual([206, 'video/mp4'])
  expect(internet.requests[1]).toMatchObject({ method: 'HEAD', cancelled: true })

  const two = await read('https://media.example/a.mp4', { headers: { range: 'bytes=1-3,5-6' } })
  expect([two.status, await two.text()]).toEqual([416, ''])
  for (const [url, status, error] of [
    ['https://10.0.0.1/a.png', 400, 'CANVAS_MEDIA_PROXY_URL_INVALID'],
    ['https://inside.example/a.png', 400, 'CANVAS_MEDIA_PROXY_URL_INVALID'],
    [`https://media.example/${'a'.repeat(8192)}`, 400, 'CANVAS_MEDIA_PROXY_URL_INVALID'],
    ['https://media.example/a.html', 415, 'CANVAS_MEDIA_PROXY_MIME_REJECTED'],
    ['https://media.example/none.png', 404, 'CANVAS_MEDIA_PROXY_NOT_FOUND'],
  ] as const) {
    expect(await answerOf(await read(url))).toMatchObject({ status, success: false, error })
  }
  expect(internet.requests.map(({ url }) => url).filter((url) => /10\.0|inside/.test(url))).toEqual([])
})

test('media that a cloud on this machine has signed are read there', async () => {
  const { cloud, request } = await startTestGateway()
  cloud.fault({ path: '/media/a.mp4', status: 206, body: 'abc', headers: { 'content-type': 'video/mp4' } })
  const url = encodeURIComponent(`${LOCAL_MEDIA_ORIGIN}/media/a.mp4?sign=1`)
  const answer = await request(`/api/v2/vq/media-proxy?url=${url}`, { headers: { range: 'bytes=0-2' } })
  expect([answer.status, await answer.text()]).toEqual([206, 'abc'])
  const [received] = cloud.requestsTo('/media/')
  expect([received?.headers.range, received?.headers.authorization]).toEqual(['bytes=0-2', undefined])
})

test('the host answers for the assets of the open project', async () => {
  const asset = { assetId: 'asset-1', kind: 'image' as const, label: '林舟' }
  const { post, request } = await startTestGateway({
    options: {
      getManagedAssets: (projectId) => [{ ...asset, label: projectId }],
      getChapterIds: () => ['c1'],
      getStoryboardContext: async (projectId, documentId) => ({ ratio: `${projectId} ${documentId}` }),
      resolveLocalAssetSource: async (assetId) => ({ rootPath: '/data', relativePath: `assets/${assetId}.png` }),
      async resolveExistingReference(source) {
        if (source === 'tidewren-asset:broken') {
          throw Object.assign(new Error('上传参考素材失败（HTTP 502）：https://cloud.example/?token=plum'), {
            code: 'CANVAS_REFERENCE_LOOKUP_FAILED',
            referenceStage: 'upload',
            status: 502,
            httpStatus: 502,
            requestId: 'req-7',
          })
        }
        return source.startsWith('tidewren-asset:') ? 'https://media.example/1' : undefined
      },
      selectDownloadSavePath: async () => undefined,
    },
  })
  expect(await (await request('/api/v2/vq/managed-assets')).json()).toEqual({
    assets: [{ ...asset, label: TEST_SCOPE.projectId }],
    chapterIds: ['c1'],
  })
  expect(await (await request('/api/v2/vq/storyboard-context?documentId=d1')).json()).toEqual({
    ratio: `${TEST_SCOPE.projectId} d1`,
  })
  expect(await (await post('/api/v2/vq/download-save-path', {})).json()).toEqual({ filePath: null })

  for (const [path, body, answer] of [
    ['local', { assetId: 'asset-1' }, { source: { rootPath: '/data', relativePath: 'assets/asset-1.png' } }],
    ['local', { assetId: '../1' }, { status: 400, error: 'CANVAS_REFERENCE_SOURCE_REQUIRED' }],
    ['local', { assetId: 'a'.repeat(5000) }, { status: 400, error: 'CANVAS_LOCAL_REFERENCE_INVALID' }],
    ['url', { source: 'tidewren-asset:1' }, { success: true, reused: true, url: 'https://media.example/1' }],
    ['url', { source: 'https://media.example/1' }, { status: 404, error: 'CANVAS_REFERENCE_NOT_CLOUD_BACKED' }],
  ] as const) {
    expect(await answerOf(await post(`/api/v2/vq/reference-${path}`, body))).toMatchObject(answer)
  }
  const failed = await answerOf(await post('/api/v2/vq/reference-url', { source: 'tidewren-asset:broken' }))
  expect(failed).toMatchObject({ status: 502, referenceStage: 'upload', httpStatus: 502, requestId: 'req-7' })
  expect(failed.message).toMatch(/处理办法：.+（请求ID：req-7）$/)
  expect(JSON.stringify(failed)).not.toContain('plum')
})

test('what one route has read of a request, the next gets again', async () => {
  const bodies: string[] = []
  const { post, request } = await startTestGateway({
    options: {
      async handleJimengLocal(_url, method, unread, response) {
        bodies.push(`${method} ${await text(unread)}`)
        response.end('{}')
      },
    },
  })
  const sent = { model: 'jimeng-local/image-4.7', prompt: '雨夜' }
  await post('/api/v2/dreamina/text2image', sent)
  await request('/api/v2/dreamina/status')
  expect(bodies).toEqual([`POST ${JSON.stringify(sent)}`, 'GET '])

  const chunks = Readable.from([Buffer.from('one '), Buffer.from('two '), Buffer.from('three')])
  const body = new RequestBody(Object.assign(chunks, { headers: {}, method: 'POST', url: '/' }))
  await expect(body.read(5)).rejects.toThrow('CANVAS_BODY_NOT_REPLAYABLE')
  expect(String(await body.read(13))).toBe('one two three')
  expect(await text(body.stream())).toBe('one two three')
})
