import { createServer } from 'node:http'
import { text } from 'node:stream/consumers'
import { listen, loopbackUrl } from '@local-cloud/listen'
import { asRecord, parseJson, type UnknownRecord } from '@shared/values'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createImageGenerator } from './generate'
import { generateGrsaiImage } from './grsai-line'

const PNG = Buffer.from('\x89PNG\r\n\x1a\n-picture-', 'latin1')
const DATA_URL = `data:image/png;base64,${PNG.toString('base64')}`
const noCloud = () => Promise.reject(new Error('The cloud was asked'))
const generateImage = createImageGenerator({
  duskmereImageGatewayFetch: noCloud,
  duskmereImageEditGatewayFetch: noCloud,
})

type Reply = [status: number, body: unknown]
/** In the place of a status. */
const CUT_OFF = 0

/** A provider that serves its one picture under `/picture`. */
async function startProvider(reply: (body: UnknownRecord, pictureUrl: string) => Reply) {
  const requests: { url?: string; authorization?: string; body: UnknownRecord }[] = []
  const server = createServer(async (request, response) => {
    if (request.url === '/picture') return void response.end(PNG)
    const body = asRecord(parseJson(await text(request)))
    requests.push({ url: request.url, authorization: request.headers.authorization, body })
    const [status, answer] = reply(body, `${url}/picture`)
    if (status === CUT_OFF) return void response.destroy()
    response.writeHead(status).end(typeof answer === 'string' ? answer : JSON.stringify(answer))
  })
  const url = loopbackUrl(await listen(server, 0))
  onTestFinished(() => void server.close().closeAllConnections())
  return { url, requests, settings: { imageModel: 'gpt-image-2', imageBaseUrl: `${url}/v1/`, imageApiKey: 'key' } }
}

test('a provider that refuses one optional field after the other is asked until none is left', async () => {
  const { settings, requests } = await startProvider((body, url) => {
    const refused = ['response_format', 'quality', 'output_format'].find((field) => field in body)
    if (refused) return [400, { error: { message: `Unknown parameter: ${refused}` } }]
    return [200, { data: [{ url, revised_prompt: ' 港 ' }], usage: { input_tokens: 3 } }]
  })
  const result = await generateImage(settings, ' 雾港 ', '2K', { requestKind: 'prop', negativePrompt: '文字' })
  expect(result).toMatchObject({ dataUrl: DATA_URL, revisedPrompt: '港', usage: { promptTokens: 3 } })
  expect(requests).toHaveLength(4)
  expect(requests[0]?.body).toMatchObject({ quality: 'high', output_format: 'png', response_format: 'b64_json' })
  expect(requests[3]).toEqual({
    url: '/v1/images/generations',
    authorization: 'Bearer key',
    body: { model: 'gpt-image-2', prompt: '雾港', size: '2048x1152' },
  })
})

test.each<[Reply, string]>([
  [[400, { error: { message: 'unsupported size' } }], '图片生成接口 请求失败：unsupported size'],
  [[200, { data: [] }], '没有返回图片数据'],
  [[200, { result: { data: [{ b64_json: 'sorry' }] } }], '没有解析到真实图片数据'],
  [[200, { data: [{}] }], '没有可用图片'],
])('the answer %j is a failure, and is not asked for again', async (reply, message) => {
  const { settings, requests } = await startProvider(() => reply)
  await expect(generateImage(settings, '雾港')).rejects.toThrow(message)
  expect(requests).toHaveLength(1)
})

test('base64 in lines and in the alphabet of addresses becomes a data URL that can be stored', async () => {
  const picture = Buffer.concat([PNG, Buffer.alloc(300, 0xfb)])
  const wrapped = picture.toString('base64url').replace(/.{76}/g, '$&\r\n')
  const { settings } = await startProvider(() => [200, { data: [{ b64_json: wrapped }] }])
  const { dataUrl } = await generateImage(settings, '雾港')
  expect(dataUrl).toBe(`data:image/png;base64,${picture.toString('base64')}`)
})

test('a key never goes to a plain address of another machine', async () => {
  const settings = { imageModel: 'm', imageBaseUrl: 'http://images.invalid', imageApiKey: 'key' }
  await expect(generateImage(settings, '雾港')).rejects.toThrow('必须使用 https')
})

test.each([
  ['grsai::gpt-image-2-vip', '1024x1536', { model: 'gpt-image-2-vip', aspectRatio: '1280x720' }],
  ['grsai::gpt-image-2.5-flare', '4k', { aspectRatio: '3840x2160', quality: 'high' }],
  ['grsai::other', '2K', { aspectRatio: '16:9', prompt: '雾港\n\nNegative prompt: 文字', images: [] }],
])('%s at %s is ordered in the form of its service', async (imageModel, size, body) => {
  const { settings, requests } = await startProvider(() => [200, [PNG.toString('base64')]])
  const options = { requestKind: 'scene-single', negativePrompt: '文字' }
  expect(await generateImage({ ...settings, imageModel }, '雾港', size, options)).toMatchObject({ dataUrl: DATA_URL })
  expect(requests).toMatchObject([{ url: '/v1/api/generate', body }])
})

test.each<[(url: string) => Reply, string, number?]>([
  [(url) => [200, { status: 'succeeded', results: [{ url }] }], DATA_URL],
  [() => [200, { status: 'violation', error: '内容违规' }], '内容违规'],
  [() => [200, { status: 'completed' }], 'GRSAI 图片任务成功，但没有返回图片链接'],
  [() => [502, '<html>'], 'GRSAI 图片线路返回了无法解析的响应：HTTP 502'],
  [() => [200, {}], 'GRSAI 图片任务长时间没有返回图片：t 1', 0],
])('a submitted task is followed to its end: %#', async (last, outcome, staleMs = 60_000) => {
  const { url, requests } = await startProvider((_, picture) =>
    requests.length < 3 ? [200, { id: 't 1', status: 'running' }] : last(picture),
  )
  const line = { model: 'other', baseUrl: url, apiKey: 'key' }
  const result = generateGrsaiImage(line, { prompt: '雾港', size: '2K' }, { pollMs: 1, staleMs })
  expect(
    await result.then(
      ({ dataUrl }) => dataUrl,
      (error) => error.message,
    ),
  ).toBe(outcome)
  if (staleMs) expect(requests.at(-1)?.url).toBe('/v1/api/result?id=t%201')
})

test('a picture that was made while the computer slept is fetched', async () => {
  const { url, requests } = await startProvider((_, picture) =>
    requests.length === 1 ? [200, { id: 't 1' }] : [200, { status: 'succeeded', url: picture }],
  )
  const order = { prompt: '雾港', size: '2K' }
  const made = generateGrsaiImage({ model: 'other', baseUrl: url, apiKey: 'key' }, order, { pollMs: 1, staleMs: 0 })
  expect(await made).toMatchObject({ dataUrl: DATA_URL })
})

test('a connection that breaks while a picture is made, as by a night, does not lose it', async () => {
  onTestFinished(() => void vi.useRealTimers())
  const clock = vi.spyOn(performance, 'now')
  onTestFinished(() => clock.mockRestore())
  const { url, requests } = await startProvider((_, picture) => {
    if (requests.length === 1) return [200, { id: 't 1' }]
    if (requests.length === 2) {
      const night = 8 * 3_600_000
      vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + night })
      // Some systems let it go on in the sleep.
      clock.mockReturnValue(performance.now() + night)
    }
    return requests.length < 4 ? [CUT_OFF, ''] : [200, { status: 'succeeded', url: picture }]
  })
  const line = { model: 'other', baseUrl: url, apiKey: 'key' }
  expect(await generateGrsaiImage(line, { prompt: '雾港', size: '2K' }, { pollMs: 1 })).toMatchObject({
    dataUrl: DATA_URL,
  })
})
