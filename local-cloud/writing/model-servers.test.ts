// How "OpenAI-compatible" servers really behave, each with what the studio gets of a turn that edits and then answers.
import { isToolUseNotSupportedError } from '@main/ai/model/line-rules'
import { recordList, type UnknownRecord } from '@shared/values'
import { expect, it, onTestFinished } from 'vitest'
import { chatEvents, toChatToolCall } from './chat-form'
import { collect, PULSE } from './completion'
import { refusal, type ServerReply, type StreamedReply, startModelServer } from './testing'
import { createUpstream } from './upstream'
import type { UpstreamOptions } from './upstream-options'

const EDIT = '{"content":"雨"}'
const DONE = `${EDIT} 改好了`

/** Answers a request in its own way, given what an ordinary server would answer. */
type Server = (request: UnknownRecord, plain: StreamedReply) => ServerReply

const messagesOf = ({ messages }: UnknownRecord) => recordList(messages)
const hasTools = ({ tools }: UnknownRecord) => recordList(tools).length > 0
const capOf = (request: UnknownRecord) => Number(request.max_tokens ?? Number.POSITIVE_INFINITY)
const callOf = (fields: object, input: unknown = EDIT) => ({
  tool_calls: [{ type: 'function', ...fields, function: { name: 'edit', arguments: input } }],
})

function plainReply(request: UnknownRecord): StreamedReply {
  if (messagesOf(request).at(-1)?.role === 'tool') return { deltas: ['改好', '了'] }
  return { deltas: [callOf({ index: 0, id: 'a' })], finishReason: 'tool_calls' }
}

async function start(server: Server, options?: Partial<UpstreamOptions>) {
  const { url, bodies } = await startModelServer((request) => server(request, plainReply(request)))
  const upstream = createUpstream({ url, key: 'key', model: 'own', ...options })
  onTestFinished(upstream.close)
  const ask = (request: UnknownRecord) => upstream.complete(request, new AbortController().signal)
  return { url, bodies, ask }
}

/** The edits and the last text, or why there are none. */
async function takeTurn(ask: Awaited<ReturnType<typeof start>>['ask']): Promise<string> {
  const question = [
    { role: 'system', content: '规则' },
    { role: 'user', content: '写' },
  ]
  const tools = [{ type: 'function', function: { name: 'edit' } }]
  const request = { temperature: 1, max_tokens: 900, stream: true }
  try {
    const { toolCalls } = await collect(await ask({ ...request, messages: question, tools, tool_choice: 'auto' }))
    const history = [
      { role: 'assistant', content: null, tool_calls: toolCalls.map(toChatToolCall) },
      ...toolCalls.map(({ id }) => ({ role: 'tool', tool_call_id: id, content: '已改' })),
    ]
    const { text } = await collect(await ask({ ...request, messages: [...question, ...history] }))
    return [...toolCalls.map((call) => call.arguments), text].join(' ')
  } catch (error) {
    return isToolUseNotSupportedError(error) ? 'no tools' : String(error)
  }
}

const calls =
  (...deltas: UnknownRecord[]): Server =>
  (_, plain) =>
    typeof plain.deltas[0] === 'string' ? plain : { ...plain, deltas }
const says =
  (text: string): Server =>
  (_, plain) =>
    typeof plain.deltas[0] === 'string' ? { deltas: [text] } : plain
const ends =
  (ending: Partial<StreamedReply>): Server =>
  (_, plain) => ({ ...plain, ...ending })
const refuses =
  (message: string, when: (request: UnknownRecord) => unknown = () => true, status = 400): Server =>
  (request, plain) =>
    when(request) ? refusal(message, status) : plain
const answers =
  (status: number, body: unknown, headers = {}): Server =>
  () => ({ status, body, headers })

const halfCall = callOf({ index: 0, id: 'a' }, EDIT.slice(0, 9))
const lacksThoughts = (message: UnknownRecord) => message.tool_calls && !message.reasoning_content
const lacksTools = (request: UnknownRecord) => !hasTools(request) && messagesOf(request).some((m) => m.tool_calls)
const hasSystem = (request: UnknownRecord) => messagesOf(request)[0]?.role === 'system'
const strangeField = (request: UnknownRecord) =>
  Object.keys(request).find((name) => !['model', 'messages', 'stream', 'tools'].includes(name))

it.each<[habit: string, server: Server, gets: string | RegExp]>([
  [
    'sends a call in pieces',
    calls(halfCall, { tool_calls: [{ index: 0, function: { arguments: EDIT.slice(9) } }] }),
    DONE,
  ],
  ['repeats the id of a call', calls(halfCall, callOf({ index: 0, id: 'a' }, EDIT.slice(9))), DONE],
  ['numbers every call 0', calls(callOf({ index: 0, id: 'a' }), callOf({ index: 0, id: 'b' })), `${EDIT} ${DONE}`],
  ['numbers no call', calls(callOf({ id: 'a' }), callOf({ id: 'b' })), `${EDIT} ${DONE}`],
  ['sends arguments as an object', calls(callOf({ index: 0, id: 'a' }, { content: '雨' })), DONE],
  ['takes no tools', refuses('small:2b does not support tools', hasTools), 'no tools'],
  [
    'wants a switch for tools',
    refuses('"auto" tool choice requires --enable-auto-tool-choice to be set', hasTools),
    'no tools',
  ],
  ['fails at tools', refuses('tools param requires --jinja flag', hasTools, 500), 'no tools'],
  ['routes to no model with tools', refuses('No endpoints found that support tool use.', hasTools, 404), 'no tools'],
  [
    'sees no pictures',
    refuses('No endpoints found that support image input', undefined, 404),
    /不接受图片。处理办法：请在 \.env 的 PLOTVANE_MODEL 中换成能看图片的模型/,
  ],
  [
    'knows no such parameter',
    refuses("Unsupported parameter: 'tools' is not supported with this model.", hasTools),
    'no tools',
  ],
  ['wants tools named for a history with calls', refuses('no tool calling without `tools=` param', lacksTools), DONE],
  ['wants no tool choice', refuses('own does not support this tool_choice', ({ tool_choice: choice }) => choice), DONE],

  ...['completed', 'tool_use', 'function_call', 'stop', null].map((finishReason): [string, Server, string] => [
    `finishes with ${finishReason}`,
    ends({ finishReason }),
    DONE,
  ]),
  ['just falls silent', ends({ tail: '' }), /回答不完整/],
  ['streams as plain text', ends({ contentType: 'text/plain' }), DONE],
  [
    'answers in one piece',
    (_, { deltas, finishReason }) => {
      const message = typeof deltas[0] === 'string' ? { content: deltas.join('') } : deltas[0]
      return { status: 200, body: { choices: [{ message, finish_reason: finishReason }] } }
    },
    DONE,
  ],

  ['ends thoughts that it never began', says('想</think>\n\n改好了'), DONE],
  ['ends them on a line of its own', says('想\n</think>\n改好了'), DONE],
  [
    'wants its thoughts back',
    (request, plain) =>
      messagesOf(request).some(lacksThoughts)
        ? refusal('The `reasoning_content` in the thinking mode must be passed back to the API.')
        : { ...plain, deltas: [{ reasoning_content: '想' }, ...plain.deltas] },
    DONE,
  ],
  [
    'thinks for 15,000 tokens',
    (request, plain) =>
      capOf(request) < 15_000 ? { deltas: [{ reasoning_content: '想' }], finishReason: 'length' } : plain,
    DONE,
  ],
  [
    'thinks until little room is left',
    (request, plain) =>
      capOf(request) < 1000
        ? { deltas: [{ reasoning_content: '想' }, '改'], finishReason: 'length' }
        : { ...plain, deltas: [{ reasoning_content: '想' }, ...plain.deltas] },
    DONE,
  ],
  [
    'writes a long edit',
    (request, plain) =>
      capOf(request) < 1000 && hasTools(request) ? { deltas: [halfCall], finishReason: 'length' } : plain,
    DONE,
  ],
  [
    'never comes to the end of an edit',
    () => ({ deltas: [halfCall], finishReason: 'length' }),
    /PLOTVANE_MODEL_MAX_TOKENS/,
  ],

  ['knows no system role', refuses('Conversation roles must alternate user/assistant', hasSystem), DONE],
  ['knows no instructions', refuses('Developer instruction is not enabled for models/own', hasSystem), DONE],
  [
    'takes four fields only',
    (request, plain) => {
      const field = strangeField(request)
      const detail = [{ type: 'extra_forbidden', loc: ['body', field], msg: 'Extra inputs are not permitted' }]
      return field ? { status: 422, body: { detail } } : plain
    },
    DONE,
  ],
  ['cannot stream', refuses('Streaming is not supported', ({ stream }) => stream), DONE],

  [
    'is behind a proxy that finds nobody',
    answers(502, '<html><title>502 Bad Gateway</title></html>'),
    /暂时不能回答.*：502 Bad Gateway）$/,
  ],
  ['knows another key', refuses('Your api key: ****cdef is invalid', undefined, 401), /PLOTVANE_MODEL_KEY/],
  ['calls the key a token', answers(403, { code: 20012, message: 'Invalid token', data: null }), /PLOTVANE_MODEL_KEY/],
  ['wants money', refuses('Insufficient Balance', undefined, 402), /余额不足/],
  [
    'wants money, and calls it success',
    answers(200, { choices: null, base_resp: { status_code: 1008, status_msg: 'insufficient balance' } }),
    /余额不足/,
  ],
  ['says so in Chinese', answers(200, { code: 500, msg: '模型服务余额不足', success: false }), /余额不足/],
  ['has a filter', refuses('Content Exists Risk'), /内容审核拒绝了这次请求/],
  ['has a wordy filter', refuses('The input may contain sensitive information'), /内容审核拒绝了这次请求/],
  [
    'has another model',
    refuses('model "own" not found, try pulling it first', undefined, 404),
    /检查 .env 中的 PLOTVANE_MODEL，/,
  ],
  [
    'has a small window',
    refuses("This model's maximum context length is 4096 tokens. However, you requested 9012"),
    /上下文长度/,
  ],
  ['has a window of its own size', refuses('the request exceeds the available context size'), /上下文长度/],
  ['takes small requests', refuses('Request too large for model `own`: Limit 6000', undefined, 413), /上下文长度/],
  ['takes three requests a minute', answers(429, { error: 'Rate limit' }, { 'retry-after': '45' }), /等 45 秒/],
  ['answers nothing', answers(200, ''), /回答不完整/],
  ['says nothing', () => ({ deltas: [''] }), /没有返回正文.*PLOTVANE_MODEL/],
])('a server that %s', async (_, server, gets) => {
  const { ask } = await start(server)
  expect(await takeTurn(ask)).toMatch(gets)
})

it('what a server has refused is not tried again', async () => {
  const { ask, bodies } = await start(refuses('temperature: Extra inputs', ({ temperature }) => temperature))
  expect([await takeTurn(ask), await takeTurn(ask)]).toEqual([DONE, DONE])
  expect(bodies.filter(({ temperature }) => temperature)).toHaveLength(1)
})

it("a long call's signs of life reach the studio", async () => {
  const { ask } = await start((_, plain) => ({ ...plain, deltas: ['我来改', ...plain.deltas] }))
  let stream = ''
  for await (const event of chatEvents(await ask({ messages: [], stream: true }), 'own')) stream += event
  expect(stream).toContain(PULSE)
})

it.each([
  [{ url: 'http://192.168.1.20:8080/v1' }, /PLOTVANE_HOME_NETWORK=1/],
  [{ url: 'http://models.example/v1', trustsHomeNetwork: true }, /PLOTVANE_MODEL_URL.*必须使用 https/],
  [{ url: 'a model' }, /PLOTVANE_MODEL_URL.*地址无效/],
  [{ url: 'http://127.0.0.1:2' }, /连接不上 http:\/\/127\.0\.0\.1:2 的模型服务/],
])('the address %j stops nothing until the model is asked', async (options, reason) => {
  const { ask } = await start(() => ({ deltas: [] }), options)
  expect(await takeTurn(ask)).toMatch(reason)
})

it('an address without a model is named with its setting', async () => {
  const { url } = await start(() => ({ deltas: [] }))
  const { ask } = await start(() => ({ deltas: [] }), { url: `${url}/api` })
  expect(await takeTurn(ask)).toContain(
    `${url}/api/chat/completions 不是模型的对话接口。处理办法：请检查 .env 中的 PLOTVANE_MODEL_URL`,
  )
})
