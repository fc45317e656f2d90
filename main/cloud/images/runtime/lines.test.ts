import { inspect } from 'node:util'
import type { LocalCloud } from '@local-cloud/start'
import { startTestImages } from '@main/images/testing'
import { expect, onTestFinished, test, vi } from 'vitest'
import { joinCloudUrl } from './config'
import { parseStreamedResponsesPayload } from './responses'

const EDIT = '/api/desktop/tansy-image/edit'
const CONFIG = '/api/desktop/runtime-config'
const ALWAYS = Number.POSITIVE_INFINITY
const PNG = Buffer.from('\x89PNG\r\n\x1a\n and so on', 'latin1').toString('base64')
const request = { prompt: '换成雨夜', size: '1K', imageDataUrls: [`data:image/png;base64,${PNG}`] }

// None of these has a shape that the general redaction would know.
const KEYS = { image: 'plum-image', pool: 'plum-pool', first: 'plum-first', text: 'plum-text', token: 'plum-token' }

/** The providers' paths lie on the local cloud too, which records them and answers what a fault says. */
function configureLines({ url, runtimeConfig }: LocalCloud): void {
  const edits = { editEndpoint: '/v1/images/edits' }
  const line = (id: string, key: string) => ({ id, enabled: true, baseUrl: `${url}/lines/${id}/v1/`, keys: ['', key] })
  const imageLine = {
    ...line('images', KEYS.image),
    models: { image: 'a', text: 'writer' },
    modelPool: { image: ['a', 'b-provider', 'no-endpoint', 'c'] },
    modelMeta: {
      image: {
        a: edits,
        b: { ...edits, providerModel: 'b-provider', apiKey: KEYS.pool },
        c: { requestFormat: 'responses', createEndpoint: '/v1/responses' },
        'no-endpoint': { editEndpoint: '/v1/chat' },
      },
    },
  }
  Object.assign(runtimeConfig, {
    soraLineState: {
      lines: [line('line1', KEYS.first), imageLine, { ...line('text', KEYS.text), models: { text: 'default-writer' } }],
    },
    imageLineConfig: { enabled: true, lineId: 'images' },
    textLineConfig: { enabled: true, lineId: 'text' },
  })
}

async function startWithLines(desktopConfigReadToken = KEYS.token) {
  const setup = await startTestImages({
    cloud: { configToken: KEYS.token },
    runtimeLines: (url) => ({ desktopConfigReadToken, fallbackBaseUrl: `${url}/lines/fixed` }),
  })
  configureLines(setup.cloud)
  const logged: unknown[] = []
  for (const level of ['log', 'info', 'warn', 'error'] as const) {
    const spy = vi.spyOn(console, level).mockImplementation((...line) => void logged.push(line))
    onTestFinished(() => spy.mockRestore())
  }
  const edit = (signal?: AbortSignal) => setup.images.duskmereImageEditGatewayFetch({}, request, signal)
  const calledLines = () =>
    setup.cloud
      .requestsTo('/lines/')
      .map(({ path, body, form, headers }) => `${path} ${body.model ?? form.get('model')} ${headers.authorization}`)
  return { ...setup, edit, calledLines, logged }
}

test('after a 502 every line is tried in order with its own key, and no key is logged or told', async () => {
  const { cloud, edit, calledLines, logged } = await startWithLines()
  cloud.fault({ path: EDIT, status: 502, body: { error: '上游不可用' } })
  for (const key of [KEYS.image, KEYS.pool, KEYS.image, KEYS.first, KEYS.first, KEYS.text]) {
    cloud.fault({ path: '/lines/', status: 401, body: { error: { message: `${key} 已停用` } } })
  }
  const error = await edit().catch((failure) => failure)

  expect(calledLines()).toEqual([
    `/lines/images/v1/images/edits a Bearer ${KEYS.image}`,
    `/lines/images/v1/images/edits b-provider Bearer ${KEYS.pool}`,
    `/lines/images/v1/responses writer Bearer ${KEYS.image}`,
    `/lines/fixed/v1/images/edits gpt-image-2-vip Bearer ${KEYS.first}`,
    `/lines/fixed/v1/images/edits gpt-image-2 Bearer ${KEYS.first}`,
    `/lines/text/v1/responses default-writer Bearer ${KEYS.text}`,
  ])
  expect(error.message).toBe(
    'TANSY 云端图生图失败：云端图生图请求失败：上游不可用；runtime 图片线路失败：[REDACTED] 已停用',
  )
  expect(logged).toHaveLength(5)
  expect(inspect([error, logged], { depth: null })).not.toContain('plum')

  const [first, second] = cloud.requestsTo(CONFIG).map(({ headers }) => headers)
  expect([first?.authorization, first?.['if-none-match']]).toEqual([undefined, undefined])
  expect(second?.['if-none-match']).toBeTruthy()
})

test('an edit that the cloud may still carry out is drawn by no other line', async () => {
  const { cloud, images, calledLines } = await startWithLines()
  const recoveryContext = { clientTaskId: 'job', projectId: 'p1', targetType: 'prop_item', targetId: 'x' } as const
  cloud.fault({ path: EDIT, close: 'before-answer' })
  const edit = images.duskmereImageEditGatewayFetch({}, { ...request, recoveryContext })
  await expect(edit).rejects.toThrow('与云端的连接失败或中断')
  expect(calledLines()).toEqual([])
})

test('the first line that answers gives the image, and its result holds neither key nor address', async () => {
  const { cloud, edit, calledLines } = await startWithLines()
  cloud.fault({ path: EDIT, status: 502, times: ALWAYS })
  cloud.fault({ path: '/lines/', close: 'at-once' })
  cloud.fault({ path: '/lines/', status: 200, body: { data: [{ b64_json: PNG, revised_prompt: KEYS.pool }] } })
  const fromPool = await (await edit()).json()
  expect(fromPool).toMatchObject({ imageBase64: PNG, requestId: 'images:b' })
  expect(calledLines()).toHaveLength(2)

  const done = { type: 'response.image_generation_call.completed', result: PNG, item_id: 'call-1' }
  cloud.fault({
    path: '/lines/text/',
    status: 200,
    body: `data: oops\r\ndata: ${JSON.stringify(done)}\r\ndata: [DONE]`,
  })
  const fromTextLine = await (await edit()).json()
  expect(fromTextLine).toMatchObject({ imageUrl: request.imageDataUrls[0], requestId: 'call-1' })
  expect(JSON.stringify([fromPool, fromTextLine])).not.toMatch(/plum|127\.0\.0\.1/)
})

test('the text line is spared without a server failure, and all lines after a cancel or an expired login', async () => {
  const { cloud, edit, calledLines } = await startWithLines()
  cloud.fault({ path: EDIT, status: 400 })
  await expect(edit()).rejects.toThrow('runtime 图片线路失败')
  expect(calledLines()).toHaveLength(5)

  cloud.fault({ path: EDIT, status: 502 })
  cloud.fault({ path: '/lines/', stall: 'headers' })
  const controller = new AbortController()
  const editing = edit(controller.signal)
  await cloud.waitForRequest('/lines/', 6)
  controller.abort(new Error('已取消'))
  await expect(editing).rejects.toThrow(/^已取消$/)

  await cloud.revokeSessions()
  await expect(edit()).rejects.toMatchObject({ code: 'AUTH_SESSION_EXPIRED' })
  expect(calledLines()).toHaveLength(6)
})

test.each([
  ['', 0, /^云端图生图请求失败：/],
  ['wrong', 2, 'runtime 图片线路失败：runtime-config returned HTTP 403'],
])('with the read token "%s" no line is called', async (token, reads, message) => {
  const { cloud, edit, calledLines } = await startWithLines(token)
  cloud.fault({ path: EDIT, status: 502 })
  await expect(edit()).rejects.toThrow(message)
  expect([cloud.requestsTo(CONFIG).length, calledLines()]).toEqual([reads, []])
})

test('a key does not travel in the clear, even where an absolute endpoint says so', async () => {
  const { cloud, edit } = await startWithLines()
  const editEndpoint = 'http://lines.invalid/v1/images/edits'
  const line = { id: 'images', enabled: true, baseUrl: cloud.url, keys: [KEYS.image], models: { image: 'a' } }
  cloud.runtimeConfig.soraLineState = { lines: [{ ...line, modelMeta: { image: { a: { editEndpoint } } } }] }
  cloud.fault({ path: EDIT, status: 400 })
  expect(joinCloudUrl(cloud.url, editEndpoint)).toBe(editEndpoint)
  await expect(edit()).rejects.toThrow('必须使用 https')
})

test('an image that a stream has delivered is kept although its response never completed', () => {
  const item = { type: 'image_generation_call', result: PNG }
  const stream = [{ response: { id: 'r1', output: [] } }, { item }].map((event) => `data: ${JSON.stringify(event)}`)
  expect(parseStreamedResponsesPayload(stream.join('\n'))).toEqual({ id: 'r1', output: [item] })
})
