import { text } from 'node:stream/consumers'
import { WRITING_LINES } from '@local-cloud/routes/models'
import { asRecord, parseJson, type UnknownRecord } from '@shared/values'
import { expect, test } from 'vitest'
import { startTestGateway, TEST_SCOPE } from '../testing'
import { resolveManagedAgentImageModel, resolveManagedAgentModel } from './models'

const CHAT = '/api/v2/vq/agent/llm'
const WRITING = '/api/desktop/writing/llm'

const call = (id: string) => ({ id, type: 'function', function: { name: 'look', arguments: '{}' } })
const receipt = (id: string) => ({ role: 'tool', tool_call_id: id, content: `${id} 完成` })
const image = (url: string) => ({ type: 'image_url', image_url: { url } })
const preview = (url: string) => ({
  role: 'user',
  content: [{ type: 'text', text: '以下图片是画布工具返回的当前素材。' }, image(url)],
})

/** The values of an event stream, the last one as its text. */
const eventsOf = async (answer: Response) =>
  (await answer.text())
    .trim()
    .split('\n\n')
    .map((event) => event.replace('data: ', ''))
    .map((data) => parseJson(data) ?? data)

test('a Responses line is asked in its own protocol and answers in that of the canvas', async () => {
  const { cloud, post, diagnostics } = await startTestGateway()
  cloud.queueReply('*', {
    text: '好',
    reasoning: '想',
    toolCalls: [
      { name: 'look', id: 'c1' },
      { name: 'draw', id: 'c2' },
    ],
  })
  const tool = { name: 'look', parameters: { properties: { token: {}, card: {} }, required: ['token', 'card'] } }
  const answer = await post(CHAT, {
    model: WRITING_LINES.responses,
    requestBody: {
      stream: true,
      max_tokens: 900,
      api_key: 'plum',
      messages: [
        { role: 'system', content: '助手' },
        { role: 'assistant', content: '', tool_calls: [call('a'), call('b')] },
        receipt('a'),
        preview('data:a'),
        receipt('b'),
        preview('data:b'),
      ],
      tools: [{ type: 'function', function: tool }],
      tool_choice: { type: 'function', function: { name: 'look' } },
    },
  })
  expect(answer.headers.get('content-type')).toBe('text/event-stream; charset=utf-8')
  const events = await eventsOf(answer)
  expect(events.at(-1)).toBe('[DONE]')
  const chunks = events.slice(0, -1).map(asRecord)
  expect(chunks.flatMap(({ choices }) => choices)).toMatchObject([
    { delta: { reasoning_content: '想' }, finish_reason: null },
    { delta: { content: '好' }, finish_reason: null },
    { delta: { tool_calls: [{ index: 0, id: 'c1', function: { name: 'look', arguments: '{}' } }] } },
    { delta: { tool_calls: [{ index: 1, id: 'c2' }] } },
    { delta: {}, finish_reason: 'tool_calls' },
  ])
  expect(chunks.at(-1)?.usage).toMatchObject({ completion_tokens: 2 })

  const [sent] = cloud.requestsTo(WRITING)
  expect(sent?.headers['x-vq-billing-project-id']).toBe(TEST_SCOPE.projectId)
  expect(sent?.body).toMatchObject({ projectId: TEST_SCOPE.projectId, action: 'writing_agent', requestKind: 'stream' })
  const shown = (url: string) => ({
    role: 'user',
    content: [{ type: 'input_text' }, { type: 'input_image', image_url: url, detail: 'auto' }],
  })
  expect(sent?.body.requestBody).toMatchObject({
    model: WRITING_LINES.responses,
    stream: true,
    store: false,
    max_output_tokens: 900,
    input: [
      { role: 'system', content: '助手' },
      { type: 'function_call', call_id: 'a', name: 'look', arguments: '{}' },
      { type: 'function_call', call_id: 'b' },
      { type: 'function_call_output', call_id: 'a', output: 'a 完成' },
      { type: 'function_call_output', call_id: 'b' },
      shown('data:a'),
      shown('data:b'),
    ],
    tools: [
      { type: 'function', name: 'look', strict: false, parameters: { properties: { card: {} }, required: ['card'] } },
    ],
    tool_choice: { type: 'function', name: 'look' },
  })
  expect(sent?.text).not.toMatch(/plum|"messages"|max_tokens/)
  expect(diagnostics.at(-1)).toBe('Agent Responses finish=tool_calls, tools=2, failed=false')
})

test.each([
  [
    { cutOff: true, text: '半' },
    { message: { content: '半' }, finish_reason: 'length' },
  ],
  [
    { text: '看', toolCalls: [{ name: 'look', id: 'c1' }] },
    { message: { content: '看', tool_calls: [{ id: 'c1' }] }, finish_reason: 'tool_calls' },
  ],
])('a whole Responses answer %j', async (reply, choice) => {
  const { cloud, post } = await startTestGateway()
  cloud.queueReply('*', reply)
  const requestBody = { model: WRITING_LINES.responses, input: '你好', stream: 'true' }
  const answer = await post(CHAT, { model: ' ', requestBody })
  expect(await answer.json()).toMatchObject({ object: 'chat.completion', choices: [choice] })
})

test('a Responses stream that fails says so and still ends', async () => {
  const { cloud, post } = await startTestGateway()
  const failed = { type: 'response.failed', response: { error: { code: 'overloaded' } } }
  const headers = { 'content-type': 'text/event-stream' }
  cloud.fault({ path: WRITING, status: 200, headers, body: `data: oops\n\ndata: ${JSON.stringify(failed)}\n\n` })
  const requestBody = { messages: [], stream: true }
  expect(await eventsOf(await post(CHAT, { model: WRITING_LINES.responses, requestBody }))).toMatchObject([
    { error: { code: 'CANVAS_AGENT_RESPONSE_INVALID' } },
    { error: { code: 'CANVAS_AGENT_UPSTREAM_FAILED' } },
    { choices: [{ finish_reason: 'error' }] },
    '[DONE]',
  ])
})

test('a chat line is passed through, and whoever hangs up ends the request of the cloud', async () => {
  const { cloud, post, request } = await startTestGateway()
  cloud.queueReply('*', '一句话')
  const body = { model: WRITING_LINES.chat, requestBody: { messages: [{ role: 'user', content: '写' }], stream: true } }
  expect(await text((await post(CHAT, body)).body!)).toContain('一句话')

  cloud.queueReply('*', { stall: 'body' })
  const leaving = new AbortController()
  const answer = await request(CHAT, { method: 'POST', body: JSON.stringify(body), signal: leaving.signal })
  await answer.body!.getReader().read()
  leaving.abort()
  expect(await (await cloud.waitForRequest(WRITING, 2)).ended).toEqual({ closedByClient: true })
})

const refusalEvent = { error: { code: 'too_busy', message: '线路繁忙' }, requestId: 'r-1' }

test.each<[name: string, fault: { status: number; body: unknown }, answer: UnknownRecord]>([
  [
    'the first event',
    { status: 429, body: `data: {}\n\ndata: ${JSON.stringify(refusalEvent)}\n\n` },
    { code: 'too_busy' },
  ],
  ['an unfinished event', { status: 400, body: 'data: {"detail":"坏了"}' }, { code: 'CANVAS_AGENT_UPSTREAM_REJECTED' }],
  [
    'JSON',
    { status: 400, body: { error: '坏了', code: 'BAD', requestId: 'r-12' } },
    { code: 'BAD', requestId: 'r-12' },
  ],
  ['no JSON', { status: 502, body: '<html>' }, { code: 'CANVAS_AGENT_UPSTREAM_REJECTED' }],
  ['a lost login', { status: 401, body: {} }, { code: 'CANVAS_LOGIN_REQUIRED' }],
])('a refusal is read from %s', async (_, fault, expected) => {
  const { cloud, post } = await startTestGateway()
  cloud.fault({ path: WRITING, ...fault })
  if (fault.status === 401) cloud.fault({ path: WRITING, ...fault })
  const answer = await post(CHAT, { model: 'x', requestBody: { messages: [] } })
  expect([answer.status, await answer.json()]).toMatchObject([
    fault.status,
    { success: false, ...expected, message: expect.stringMatching(/\p{Script=Han}/u) },
  ])
})

test('what cannot be asked is refused before the cloud hears of it', async () => {
  const { cloud, catalog, post } = await startTestGateway()
  const codeOf = async (body: unknown) => {
    const answer = await post(CHAT, body)
    return [answer.status, asRecord(await answer.json()).code]
  }
  const unsupported = [{ role: 'user', content: [{ type: 'input_audio' }] }]
  expect(await codeOf({ model: 'x', requestBody: { input: [{ type: 'function_call' }] } })).toEqual([
    400,
    'CANVAS_AGENT_REQUEST_INVALID',
  ])
  expect(await codeOf({ model: WRITING_LINES.responses, requestBody: { messages: unsupported } })).toEqual([
    502,
    'CANVAS_AGENT_CLOUD_FAILED',
  ])
  catalog.llm = []
  expect(await codeOf({ model: 'x', requestBody: { messages: [] } })).toEqual([503, 'CANVAS_AGENT_MODEL_UNAVAILABLE'])
  expect(cloud.requestsTo(WRITING)).toEqual([])
})

test('the model that comes closest to the requested one is taken', async () => {
  const { catalog } = await startTestGateway()
  const writer = (value: string, supportsTools: boolean, more = {}) => ({
    value,
    label: value,
    writing: { protocol: 'chat-completions' as const, supportsTools, ...more },
  })
  const llm = [
    writer('mute-glm', false),
    writer('plain', true),
    writer('a::zhipu-5', true),
    writer('main', true, { isDefault: true }),
    { ...writer('off', true), enabled: false },
  ]
  const choose = (requested: string) => resolveManagedAgentModel(requested, { ...catalog, llm })?.value
  expect([' mute-glm ', 'GLM-9', 'kimi', 'off'].map(choose)).toEqual(['mute-glm', 'a::zhipu-5', 'main', 'main'])

  const painter = (value: string, image = {}) => ({ value, label: value, provider: '', providerName: '火山', image })
  const image = [painter('first'), painter('best', { tags: ['recommended'] })] as never
  const chooseImage = (requested: string) => resolveManagedAgentImageModel(requested, { ...catalog, image })?.value
  expect(['seedream-4', 'flux'].map(chooseImage)).toEqual(['first', 'best'])
})
