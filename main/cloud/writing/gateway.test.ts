import { drawSamplePicture } from '@local-cloud/images/sample-picture'
import { WRITING_LINES } from '@local-cloud/routes/models'
import { isFreeToRepeat } from '@shared/ai/fate'
import type { UnknownRecord } from '@shared/values'
import { expect, test, vi } from 'vitest'
import { startSignedIn } from '../testing'
import { createWritingGateway } from './gateway'
import { prepareOpenAIJsonResponse } from './json-response'
import { archiveDuskmereAiRunOutput } from './run-output'
import { hearingSignsOfLife } from './signs-of-life'
import { observeWritingStream } from './stream-observer'

const WRITING = '/api/desktop/writing/llm'
const CHAT = { model: 'own', messages: [{ role: 'user', content: '写' }] }

async function startGateway() {
  const setup = await startSignedIn()
  const log: Record<string, UnknownRecord> = {}
  const gateway = createWritingGateway(setup.client.duskmereCloudFetch, (event, details) => {
    log[event] = details
  })
  return { ...setup, gateway, log }
}

test('a model request is wrapped, billed to its project and summarized', async () => {
  const { cloud, gateway, log } = await startGateway()
  cloud.queueReply('*', '正文')
  const body = Buffer.from(JSON.stringify(CHAT))
  const response = await gateway(
    { model: ' chosen ', aiTimeoutSeconds: 1000 },
    'ignored',
    { body },
    { projectId: 'p1' },
  )
  expect(await response.json()).toMatchObject({ choices: [{ message: { content: '正文' } }] })
  const request = await cloud.waitForRequest(WRITING)
  expect(request.body).toEqual({
    projectId: 'p1',
    action: 'writing_generate',
    requestKind: 'chat',
    timeoutMs: 600_000,
    requestBody: { ...CHAT, model: 'chosen', stream: false },
  })
  expect(request.headers).toMatchObject({
    'x-vq-billing-project-id': 'p1',
    'idempotency-key': log['cloud-request-started']?.requestId,
  })
  expect(log['cloud-response-envelope']).toMatchObject({ finishReasons: 'stop', visibleTextChars: 2 })
})

test('half an emoji, where a text was cut, does not reach the model', async () => {
  const { cloud, gateway } = await startGateway()
  const messages = [{ role: 'user', content: '灯亮了😀😀'.slice(0, -1) }]
  await gateway({}, '', { body: JSON.stringify({ ...CHAT, messages }) })
  const { body } = await cloud.waitForRequest(WRITING)
  expect(body).toMatchObject({ requestBody: { messages: [{ content: '灯亮了😀\ufffd' }] } })
})

test('whoever has work done hears that the model is still at it', async () => {
  const { cloud, gateway } = await startGateway()
  cloud.queueReply('*', { reasoning: '想一想', text: '正文' })
  const hear = vi.fn()
  const body = JSON.stringify({ ...CHAT, stream: true })
  const response = await hearingSignsOfLife(hear, () => gateway({}, '', { body }))
  expect(hear).not.toHaveBeenCalled()
  await response.text()
  expect(hear).toHaveBeenCalled()
})

test.each([
  ['2.5', 2500],
  ['Mon, 01 Jan 2001 00:00:00 GMT', 0],
  ['soon', undefined],
])('a refusal with retry-after %s tells the caller when to try again', async (retryAfter, retryAfterMs) => {
  const { cloud, gateway } = await startGateway()
  cloud.fault({ status: 429, body: '太快了', headers: { 'retry-after': retryAfter } })
  const error = await gateway({}, '').catch((thrown) => thrown)
  expect([error.message, error.status, error.retryAfterMs]).toEqual([
    '砚舟写作写作模型请求失败（429）：太快了',
    429,
    retryAfterMs,
  ])
})

test.each([
  [CHAT, { terminalEvent: null, receivedDone: true }],
  [{ input: '写' }, { terminalEvent: 'response.incomplete', incompleteReason: 'max_output_tokens' }],
])('a stream ends at its last event though the connection stays open: %j', async (request, terminal) => {
  const { cloud, gateway, log } = await startGateway()
  cloud.queueReply('*', { text: '正文', cutOff: true, keepOpen: true })
  const response = await gateway({}, '', { body: JSON.stringify({ ...request, stream: true }) })
  expect(await response.text()).toContain('正文')
  expect(log['cloud-stream-terminal']).toMatchObject(terminal)
  expect(await (await cloud.waitForRequest(WRITING)).ended).toEqual({ closedByClient: true })
})

test.each(['abort', 'cancel'])('an %s in mid-stream reaches the cloud', async (way) => {
  const { cloud, gateway, log } = await startGateway()
  cloud.queueReply('*', { stall: 'body' })
  const stop = new AbortController()
  const response = await gateway({}, '', { body: JSON.stringify({ ...CHAT, stream: true }), signal: stop.signal })
  const reader = response.body!.getReader()
  await reader.read()
  const next = reader.read().catch(() => {})
  if (way === 'abort') stop.abort()
  else await reader.cancel()
  await next
  expect(await (await cloud.waitForRequest(WRITING)).ended).toEqual({ closedByClient: true })
  expect(log['cloud-stream-terminal']).toBeUndefined()
})

test.each([
  ['a proxy that finds no cloud', '<html>502 Bad Gateway</html>', true],
  ['the cloud, whose model brought nothing', { error: { message: '模型没有返回正文' } }, false],
])('only a request that nobody took on may be sent again for nothing: %s', async (_, body, isFree) => {
  const { cloud, gateway } = await startGateway()
  cloud.fault({ path: WRITING, status: 502, body })
  const error = await gateway({}, '', { body: JSON.stringify(CHAT) }).catch((thrown) => thrown)
  expect(error).toMatchObject({ status: 502, message: expect.stringContaining('（502）') })
  expect(isFreeToRepeat(error)).toBe(isFree)
})

test('the observer follows events byte by byte, and fails a silent stream', async () => {
  const log: UnknownRecord[] = []
  const observe = (text: string, idleTimeoutMs?: number) => {
    const endless = new ReadableStream({
      start(controller) {
        for (const byte of Buffer.from(text)) controller.enqueue(Uint8Array.of(byte))
      },
    })
    const logLifecycle = (_: string, details: UnknownRecord) => log.push(details)
    return observeWritingStream(new Response(endless), {
      requestId: 'r',
      model: 'm',
      startedAt: 0,
      logLifecycle,
      idleTimeoutMs,
    }).text()
  }
  const events =
    'data: {"delta":"[DONE]"}\r\n\r\ndata: {"type":"response.failed","response":{"error":{"message":"坏了"}}}'
  expect(await observe(`${events}never read`)).toBe(`${events}\n\n`)
  expect(log).toMatchObject([{ terminalEvent: 'response.failed', failureMessage: '坏了', receivedDone: false }])
  const named = 'event: response.completed\ndata: {"type":"response.completed"}'
  expect(await observe(named)).toBe(`${named}\n\n`)
  const done = 'data: {"delta":"完"}\n\ndata: [DONE]'
  expect(await observe(done)).toBe(`${done}\n\n`)
  await expect(observe('data: {', 10)).rejects.toThrow('写作流超过 0 秒未收到数据')
})

test('a Responses answer is repaired where the model kit would refuse it, and else left byte for byte', async () => {
  const prepare = async (text: string) =>
    (
      await prepareOpenAIJsonResponse(new Response(text, { headers: { 'content-type': 'Application/JSON' } }))
    ).response.text()
  const message = { type: 'message', content: [{ type: 'output_text', text: '正文' }] }
  const repaired = JSON.parse(
    await prepare(JSON.stringify({ object: 'response', created_at: 1_700_000_000_500, output: [message] })),
  )
  expect(repaired).toMatchObject({
    created_at: 1_700_000_000,
    output: [{ id: expect.any(String), content: [{ annotations: [] }] }],
  })
  const sound = JSON.stringify(repaired, null, 1)
  expect(await prepare(sound)).toBe(sound)
})

test('a burst of tasks reads the model list once per team', async () => {
  const { cloud, client } = await startSignedIn()
  const choice = { model: WRITING_LINES.responses, modelSelectionMode: 'manual' }
  expect((await client.resolveDuskmereWritingModelRuntime(choice)).runtime.protocol).toBe('responses')
  expect((await client.resolveDuskmereWritingModelRuntime()).model).toBe(WRITING_LINES.chat)
  expect(cloud.requestsTo('/api/user/models')).toHaveLength(1)
  await client.setDuskmereActiveScope({ activeOrganizationId: 'org-local', activeTeamId: 'team-drama' })
  cloud.models.llm = []
  await expect(client.resolveDuskmereWritingModelRuntime()).rejects.toThrow('没有可用的写作模型')
})

test('only a run with media is archived', async () => {
  const { cloud, client } = await startSignedIn()
  const archive = archiveDuskmereAiRunOutput.bind(null, client.duskmereCloudFetch)
  const media = [{ kind: 'image' as const, url: 'https://files.test/a.png' }]
  await archive({ text: '正文', media: [] })
  expect(cloud.requestsTo('/api/desktop/ai-run-output')).toEqual([])
  expect(await archive({ text: '', media })).toEqual({ media })
  cloud.fault({ status: 200, body: { output: {} } })
  await expect(archive({ media })).rejects.toThrow('AI 结果归档响应无效')
})

test('an inline picture is archived as a preview', async () => {
  const { client } = await startSignedIn()
  const url = `data:image/png;base64,${(await drawSamplePicture({ width: 768, height: 1024 }, '雪夜')).toString('base64')}`
  const { media } = await archiveDuskmereAiRunOutput(client.duskmereCloudFetch, { media: [{ kind: 'image', url }] })
  expect(media).toEqual([{ kind: 'image', url: expect.stringMatching(/^data:image\/webp;/) }])
  expect(media?.[0]?.url.length).toBeLessThan(url.length)
})
