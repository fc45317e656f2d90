/*
 * Runs createUpstream against a scripted model server and checks both what the caller receives and
 * what the server was asked. A test queues replies with start, sends requests with ask, which
 * collects the streamed pieces into one answer, and reads the request bodies back in the order of
 * their arrival. One upstream serves all the asks of a test, so what it learns from one answer
 * shapes the next, and the order of replies and asks matters. The last test needs no server, since
 * it only reads settings.
 */
import type { UnknownRecord } from '@shared/values'
import { describe, expect, it, onTestFinished, test } from 'vitest'
import { collect } from './completion'
import { refusal, type ServerReply, startModelServer } from './testing'
import { createUpstream, upstreamFromEnvironment } from './upstream'

const MESSAGES = [
  { role: 'system', content: '规则' },
  { role: 'user', content: '写' },
]

/** The server gives these replies in order, and then the last one for ever. */
async function start(...replies: [...ServerReply[], ServerReply]) {
  // The last reply is never shifted out, so a repeated request that a test did not foresee still
  // gets an answer and shows up in bodies.
  const { url, bodies } = await startModelServer(() => (replies.length > 1 && replies.shift()) || replies[0])
  const upstream = createUpstream({ url, model: 'own' })
  onTestFinished(upstream.close)
  // The fields come last and may override the messages or the stream flag. A refusal from complete
  // and a failure in mid-stream both reject the same promise.
  const ask = async (fields: UnknownRecord = {}) =>
    collect(await upstream.complete({ messages: MESSAGES, stream: true, ...fields }, new AbortController().signal))
  return { ask, bodies, upstream }
}

describe('an answer', () => {
  // A tag that stays incomplete must come out again. In the first row </thin is held until the
  // space after it rules out a closing tag; in the third the stream ends first, and </thi is
  // released as thought. The last row is shorter than the longest opening tag, so it is held to
  // the end and then given out as text, leading spaces included.
  it.each([
    ['\n<think>想 a<b </thin 完</think>\n\n正文 <think>留</think>', '想 a<b </thin 完', '正文 <think>留</think>'],
    ['<thinking></thinking>正文', '', '正文'],
    ['<think>没想完</thi', '没想完</thi', ''],
    ['<System> 叮，绑定成功', '', '<System> 叮，绑定成功'],
    ['　　<叮>', '', '　　<叮>'],
  ])('%j is parted into thought and text, however it is chunked', async (content, reasoning, text) => {
    // The same content goes out once as a single delta and once character by character, so both
    // ways of holding text back are tried.
    const { ask } = await start({ deltas: [content] }, { deltas: [...content] })
    for (const answer of [await ask(), await ask()]) expect(answer).toMatchObject({ reasoning, text })
  })

  const CALL = '{"name": "read", "arguments": {"chapter": 3}}'
  // Only read is offered. Within tags a name is enough, so write counts as a call too; without
  // tags the name must be an offered one, and nothing but a closing fence may follow the record.
  // That is why the line about 林晚 and the call with a sentence after it stay text.
  it.each([
    [`我先看看。\n<tool_call>\n${CALL}\n</tool_call>`, '我先看看。\n', 1],
    [`<tool_call>${CALL}</tool_call><tool_call>${CALL}</tool_call>`, '', 2],
    [`<tool_call>${CALL}`, '', 1],
    ['```json\n{"name": "read", "parameters": {"chapter": 3}}\n```', '', 1],
    [`<tool_call>${CALL.replace('read', 'write')}</tool_call>`, '', 1],
    ['{"name": "林晚", "arguments": {}}', '{"name": "林晚", "arguments": {}}', 0],
    ['正文 <tool_call>乱写</tool_call> <t', '正文 <tool_call>乱写</tool_call> <t', 0],
    [`${CALL}\n他把这行字抄了下来。`, `${CALL}\n他把这行字抄了下来。`, 0],
  ])('%j gives up the calls that a server has left in its text', async (content, text, count) => {
    const { ask } = await start({ deltas: [content] }, { deltas: [...content] })
    const tools = [{ type: 'function', function: { name: 'read', parameters: {} } }]
    for (const answer of [await ask({ tools }), await ask({ tools })]) {
      expect(answer).toMatchObject({ text, finishReason: count ? 'tool_calls' : 'stop' })
      // The arguments are parsed and written anew, which drops the space after the colon.
      expect(answer.toolCalls.map((call) => call.arguments)).toEqual(Array(count).fill('{"chapter":3}'))
    }
  })

  // With no tools offered there is no name that a bare record could match, so it streams on as
  // text. The tags are looked for regardless.
  it('to a request without tools may be a record like a call, but has no tags of one', async () => {
    const { ask } = await start({ deltas: [...CALL] }, { deltas: [`<tool_call>${CALL}</tool_call>`] })
    expect([await ask(), await ask()]).toMatchObject([
      { text: CALL, toolCalls: [] },
      { text: '', toolCalls: [{}] },
    ])
  })

  it.each([
    [{ finishReason: 'eos' }, 'stop'],
    [{ finishReason: 'MAX_TOKENS' }, 'length'],
    [{ finishReason: 'sensitive' }, 'content_filter'],
    [{ finishReason: 'refusal' }, 'content_filter'],
    [{ finishReason: 'PROHIBITED_CONTENT' }, 'content_filter'],
    [{ deltas: [{ refusal: 'No.', content: null }] }, 'content_filter'],
    [{ finishReason: 'insufficient_system_resource' }, /调用失败.*insufficient/],
    [{ tail: 'data: {"object":"error","message":"显存不足"}\n\ndata: [DONE]\n\n' }, /调用失败：显存不足/],
    [{ tail: 'error: {"message":"显存不足"}\n\ndata: [DONE]\n\n' }, /调用失败：显存不足/],
  ])('that ends with %j is known as %s', async (ending, outcome) => {
    // The ending is spread last, so a row with its own deltas replaces the half sentence, and a
    // row with a tail sends neither a finish reason nor the usual closing events.
    const { ask } = await start({ deltas: ['半句'], ...ending })
    // A rejection becomes its text here, so that one matcher serves for finish reasons and for
    // errors.
    expect(await ask().then(({ finishReason }) => finishReason, String)).toMatch(outcome)
  })

  it('that begins in thought without a tag is text at first, and parted once that is known', async () => {
    const unopened = { deltas: ['想</th', 'ink>正', '文'] }
    // The first answer teaches the upstream the closing tag, so the second has its thought parted
    // from the start. The third never closes the thought, so its words are given again as text and
    // the lesson is forgotten. The fourth therefore begins as text again.
    const { ask } = await start(unopened, unopened, { deltas: ['没有多想'] }, { ...unopened, finishReason: 'length' })
    expect([await ask(), await ask(), await ask(), await ask()]).toMatchObject([
      { reasoning: '', text: '正文' },
      { reasoning: '想', text: '正文' },
      { text: '没有多想' },
      { reasoning: '', text: '正文' },
    ])
  })

  it('that was all thought is asked for again with all room; later ones get some at once, and then all', async () => {
    const usage = { prompt_tokens: 10, completion_tokens: 400 }
    const thought = { deltas: [{ reasoning_content: '想' }], finishReason: 'length', usage }
    const { ask, bodies } = await start(thought, { deltas: ['正文'], usage }, thought)
    // The cut answer and its repetition used 400 output tokens each, and the caller is told the
    // sum.
    expect(await ask({ max_tokens: 400 })).toMatchObject({ text: '正文', usage: { outputTokens: 800 } })
    expect(await ask({ max_tokens: 400 })).toMatchObject({ text: '', finishReason: 'length' })
    // The first ask goes from 400 straight to the full 32,000. The second starts with 400 + 8192 =
    // 8592 and, cut short again, gets the full room once before the cut is reported.
    expect(bodies.map((body) => body.max_tokens)).toEqual([400, 32_000, 8592, 32_000])
  })

  it('that carries a plan in tool calls has room for it at once, also after a restart', async () => {
    const { ask, bodies } = await start({ deltas: ['好'] })
    await ask({ max_tokens: 1400, tools: [{ type: 'function', function: { name: 'propose_outline' } }] })
    // This upstream has seen no answer yet, so the 8192 tokens on top of 1400 are due to the
    // request alone.
    expect(bodies.map((body) => body.max_tokens)).toEqual([9592])
  })

  // A factor of 1.5 leaves 100,000 / 1.5, about 66,667, which rounds to 70,000. A thousandfold
  // count still leaves half the window.
  it.each([
    [1, 100_000],
    [1.5, 70_000],
    [1000, 50_000],
  ])('whose long prompt had %d tokens for each estimated one leaves about %d of the window', async (factor, left) => {
    const messages = [{ role: 'user', content: '字'.repeat(10_000) }]
    const usage = { prompt_tokens: 11_000 * factor, completion_tokens: 400 }
    const thought = { deltas: [{ reasoning_content: '想' }], finishReason: 'length', usage }
    const { ask, upstream } = await start(thought, { deltas: ['正文'], usage }, { deltas: ['短'], usage })
    await ask({ messages, max_tokens: 400 })
    // The short prompt reports the same large usage as the long one. Were its ratio counted, the
    // first row could not keep its full window.
    await ask()
    const line = { value: 'm', label: '', writing: { protocol: 'chat-completions', contextWindow: 100_000 } } as const
    const { contextWindow = 0 } = upstream.asEstimated(line).writing ?? {}
    expect(Math.round(contextWindow / 10_000) * 10_000).toBe(left)
  })
})

describe('a refused request', () => {
  // The limit of 8192 is read from the complaint itself. A complaint that names no field costs the
  // request its thinking, temperature and max_tokens together.
  it.each([
    ['Unrecognized request argument supplied: thinking', { thinking: undefined }],
    ['[{"loc":["body","stream_options"],"msg":"Extra inputs"}]', { stream_options: undefined }],
    ['Invalid max_tokens value, the valid range of max_tokens is [1, 8192]', { max_tokens: 8192 }],
    ['maximum context length is 8192 tokens, and you requested 15000', { max_tokens: undefined }],
    [
      "'max_tokens' is not supported with this model. Use 'max_completion_tokens' instead.",
      { max_tokens: undefined, max_completion_tokens: 12_000 },
    ],
    ['System role not supported', { messages: [{ role: 'user', content: '规则\n\n写' }] }],
    ['参数有误', { thinking: undefined, temperature: undefined, max_tokens: undefined }],
  ])('is sent again after %j', async (message, change) => {
    const { ask, bodies } = await start(refusal(message), { deltas: ['正文'] })
    expect((await ask({ thinking: {}, temperature: 1, max_tokens: 12_000 })).text).toBe('正文')
    // toEqual treats an undefined member like a missing one, so undefined in a row means that the
    // field was left out.
    expect(bodies[1]).toEqual({ ...bodies[0], ...change })
  })

  const COMPLAINT = { error: { message: '[503] overloaded' } }
  const BEGUN = { choices: [{ delta: { content: '雨' } }] }

  // Both rows carry the same 503. Only the piece of text before it turns the second into a 502.
  it.each([
    ['at once', [COMPLAINT], 503],
    ['in the middle, which is paid for', [BEGUN, COMPLAINT], 502],
  ])('that complains %s is told by its status', async (_, events, status) => {
    const { ask } = await start({
      status: 200,
      body: events.map((event) => `data: ${JSON.stringify(event)}\n\n`).join(''),
    })
    await expect(ask()).rejects.toMatchObject({ status, message: expect.stringContaining('暂时不能回答') })
  })

  // A 429 is repeated when the wait is short, up to four tries in all, but an hour is not waited
  // for. The 400 gets one more try, the 500 none.
  it.each([
    [400, '0', 2],
    [429, '0', 4],
    [429, '3600', 1],
    [500, '0', 1],
  ])('with status %i and retry-after %s is given up after %i tries', async (status, wait, tries) => {
    const { ask, bodies } = await start({ ...refusal('不行', status), headers: { 'retry-after': wait } })
    await expect(ask()).rejects.toMatchObject({
      status,
      message: expect.stringContaining(`模型服务返回 ${status}：不行`),
    })
    expect(bodies).toHaveLength(tries)
  })
})

// Commas and case are dropped before the unit is applied, so 32k is 32 times 1000. Words do not
// match and leave the window unset.
test.each([
  ['32k', 32_000],
  ['32,000', 32_000],
  ['1M', 1_000_000],
  ['65536', 65_536],
  ['很大', undefined],
])('a window that the settings give as %s has room for %s tokens', (written, tokens) => {
  const settings = { PLOTVANE_MODEL_URL: 'https://model.test', PLOTVANE_MODEL_CONTEXT: written }
  expect(upstreamFromEnvironment(settings)?.contextWindow).toBe(tokens)
})
