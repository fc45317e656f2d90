import { WRITING_LINES } from '@local-cloud/routes/models'
import { AUTHOR } from '@main/cloud/testing'
import { deferred } from '@shared/async/waits'
import { getErrorMessage } from '@shared/logging/error-message'
import { describe, expect, it, test } from 'vitest'
import { z } from 'zod'
import { startModelClient, WRITING_PATH } from './testing'

const PROMPT = { system: '你是编辑。', user: '写一段开场。' }
const TEXT = '雨下了一夜，码头的灯还亮着。她把信折好，放进了袖子里。'
const SCHEMA = z.object({ pass: z.boolean(), notes: z.array(z.object({ text: z.string().optional() })).default([]) })
const PROTOCOLS = [
  ['chat', WRITING_LINES.chat],
  ['Responses', WRITING_LINES.responses],
]

function listen() {
  const heard = { text: [] as string[], reasoning: '' }
  const first = deferred()
  const handlers = {
    onTextDelta(delta: string) {
      heard.text.push(delta)
      first.resolve()
    },
    onReasoningDelta(delta: string) {
      heard.reasoning += delta
    },
  }
  return { heard, handlers, firstText: first.promise }
}

describe.each(PROTOCOLS)('a %s line', (_, line) => {
  it.each([
    ['chat', false],
    ['stream', true],
  ])('answers a "%s" request with text, usage and the reason it ended', async (requestKind, preferStreaming) => {
    const { cloud, model, settingsFor } = await startModelClient()
    const usage = { inputTokens: 100, outputTokens: 40, reasoningTokens: 10, cachedTokens: 60 }
    cloud.queueReply('*', { text: TEXT, reasoning: '先想一想', cutOff: true, usage })

    const result = await model.aiGenerateTextWithUsage(await settingsFor(line), PROMPT, 700, undefined, {
      preferStreaming,
    })

    expect(result).toMatchObject({ text: TEXT, finishReason: 'length' })
    expect(result.usage).toEqual({
      promptTokens: 100,
      completionTokens: 40,
      totalTokens: 140,
      reasoningTokens: 10,
      cachedInputTokens: 60,
    })
    const form = line === WRITING_LINES.chat ? { max_tokens: 700 } : { max_output_tokens: 700, store: false }
    expect(cloud.requestsTo(WRITING_PATH)).toMatchObject([
      { prompt: `${PROMPT.system}\n\n${PROMPT.user}`, body: { requestKind, requestBody: { model: line, ...form } } },
    ])
  })

  it('streams text and reasoning apart, and ends although the connection stays open', async () => {
    const { cloud, model, settingsFor } = await startModelClient()
    cloud.queueReply('*', { text: TEXT, reasoning: '先写雨，再写信。', chunkSize: 5, keepOpen: true })
    const { heard, handlers } = listen()

    const result = await model.aiStreamTextWithUsage(await settingsFor(line), PROMPT, handlers)

    expect(result).toMatchObject({ text: TEXT, finishReason: 'stop' })
    expect(heard).toEqual({ text: TEXT.match(/.{1,5}/g), reasoning: '先写雨，再写信。' })
    await (await cloud.waitForRequest(WRITING_PATH)).ended
  })

  it.each(['answer', 'body'] as const)('closes the request when canceled while waiting for the %s', async (stall) => {
    const { cloud, model, settingsFor } = await startModelClient()
    cloud.queueReply('*', { text: TEXT, chunkSize: 1, stall, afterChunks: 8 })
    const { handlers, firstText } = listen()
    const cancel = new AbortController()
    const settings = await settingsFor(line)

    const call =
      stall === 'body'
        ? model.aiStreamTextWithUsage(settings, PROMPT, handlers, cancel.signal)
        : model.aiGenerateTextWithUsage(settings, PROMPT, undefined, cancel.signal, { preferStreaming: false })
    const request = await cloud.waitForRequest(WRITING_PATH)
    if (stall === 'body') await firstText
    cancel.abort(new Error('任务已停止'))

    await expect(call).rejects.toBe(cancel.signal.reason)
    expect(await request.ended).toEqual({ closedByClient: true })
  })

  it('takes a fitting object out of a reply of mere reasoning, and else reports the tokens spent', async () => {
    const { cloud, model, settingsFor } = await startModelClient()
    const reply = {
      reasoning: '} 先试 {"pass":"}"}，不对；应为 {"pass":true}，{未完',
      usage: { outputTokens: 90, reasoningTokens: 88 },
    }
    cloud.queueReply('*', reply, reply)
    const settings = await settingsFor(line)
    const generate = (allowReasoningOutputRecovery?: boolean) =>
      model.aiGenerateTextWithUsage(settings, PROMPT, 100, undefined, {
        schema: SCHEMA,
        preferStreaming: false,
        allowReasoningOutputRecovery,
      })

    expect(await generate()).toMatchObject({ text: '{"pass":true,"notes":[]}', usage: { completionTokens: 90 } })
    await expect(generate(false)).rejects.toMatchObject({
      message:
        'AI 上游本次只返回了思考过程，没有返回最终正文（output_text=0, output_tokens=90, reasoning_tokens=88）。',
      usage: { completionTokens: 90, reasoningTokens: 88 },
    })
  })

  it.each([true, false])('names the filter that has left nothing of a reply: %s', async (preferStreaming) => {
    const { cloud, model, settingsFor } = await startModelClient()
    cloud.queueReply('*', { reasoning: '先写雨', isFiltered: true })
    const reply = model.aiGenerateTextWithUsage(await settingsFor(line), PROMPT, 100, undefined, { preferStreaming })
    await expect(reply).rejects.toMatchObject({ message: expect.stringContaining('内容审核'), status: 400 })
  })

  it.each([
    [
      'a refusal',
      { status: 429, body: { error: { message: '额度不足' } } },
      /^砚舟写作写作模型请求失败（429）：额度不足$/,
    ],
    [
      'a connection cut in the middle',
      { text: TEXT, chunkSize: 1, close: 'in-body', afterChunks: 8 },
      /^与模型的连接在回答途中断开/,
    ],
    [
      'an answer that is no model reply',
      { status: 200, body: 'data: {"choices":7\n\n', headers: { 'content-type': 'text/event-stream' } },
      /^模型线路/,
    ],
  ] as const)('fails on %s, readably and without asking twice', async (_, reply, message) => {
    const { cloud, model, settingsFor } = await startModelClient()
    cloud.queueReply('*', reply)

    const error = await model
      .aiStreamTextWithUsage(await settingsFor(line), PROMPT, listen().handlers)
      .catch((thrown) => thrown)

    expect(getErrorMessage(error)).toMatch(message)
    expect(cloud.requestsTo(WRITING_PATH)).toHaveLength(1)
  })
})

describe('the wire form of a review', () => {
  const DEEPSEEK_RESPONSES = 'openai-compatible:cloud-responses::deepseek-v4-flash'
  const notes = {
    type: 'array',
    items: expect.objectContaining({ required: ['text'], additionalProperties: false }),
    default: [],
  }
  const schema = {
    type: 'object',
    properties: { pass: { type: 'boolean' }, notes },
    required: ['pass', 'notes'],
    additionalProperties: false,
  }
  const strict = { name: 'short_drama_review', strict: true, schema }
  const format = { type: 'json_schema', ...strict }
  const sampling = { temperature: 0.7, top_p: 0.9 }
  const jsonObject = { response_format: { type: 'json_object' } }
  const jsonSchema = { response_format: { type: 'json_schema', json_schema: strict } }

  it.each([
    [
      WRITING_LINES.deepSeek,
      undefined,
      { ...sampling, ...jsonObject, reasoning_effort: 'max', thinking: { type: 'enabled' } },
    ],
    [WRITING_LINES.deepSeek, 'disabled', { ...sampling, ...jsonObject, thinking: { type: 'disabled' } }],
    [DEEPSEEK_RESPONSES, 'disabled', { ...sampling, reasoning: { effort: 'none' }, text: { format } }],
    [WRITING_LINES.solChat, 'high', { ...jsonSchema, reasoning_effort: 'high' }],
    [WRITING_LINES.solChat, 'disabled', { ...sampling, ...jsonSchema, reasoning_effort: 'none' }],
    [WRITING_LINES.solResponses, 'low', { reasoning: { effort: 'low' }, text: { format } }],
    [WRITING_LINES.chat, 'high', sampling],
  ] as const)('on %s with effort %s', async (line, deepSeekReasoningEffort, expected) => {
    const { cloud, model, settingsFor, sentBodies } = await startModelClient()
    cloud.models.llm.push({ value: DEEPSEEK_RESPONSES, label: 'DeepSeek', writing: { protocol: 'responses' } })
    cloud.queueReply('*', { json: { pass: true, notes: [] } })
    const settings = await settingsFor(line, 'chapter-audit', { temperature: 0.7, topP: 0.9 })
    const options = {
      schema: SCHEMA,
      deepSeekResponsesJsonSchema: true,
      deepSeekReasoningEffort,
      preferStreaming: false,
    }

    const { text } = await model.aiGenerateTextWithUsage(settings, PROMPT, undefined, undefined, options)

    const { model: sentModel, messages, input, stream, store, ...rest } = sentBodies()[0] ?? {}
    expect([sentModel, text]).toEqual([line, '{"pass":true,"notes":[]}'])
    expect(rest).toEqual(expected)
  })

  it('moves a review, and only a review, from the sol Responses line to its chat twin', async () => {
    const { settingsFor } = await startModelClient()
    expect(await settingsFor(WRITING_LINES.solResponses, 'short-drama-review-global')).toMatchObject({
      model: WRITING_LINES.solChat,
      writingRuntime: { protocol: 'chat-completions' },
    })
    expect((await settingsFor(WRITING_LINES.solResponses, 'chapter-memo')).model).toBe(WRITING_LINES.solResponses)
  })

  it('hands back a streamed object validated, and one cut at the limit as it came', async () => {
    const { cloud, model, settingsFor, sentBodies } = await startModelClient()
    cloud.queueReply('*', '{ "pass": true }', { text: '{"pass":tr', cutOff: true })
    const settings = await settingsFor(WRITING_LINES.solChat)
    const stream = () => model.aiStreamObjectWithUsage(settings, PROMPT, listen().handlers, undefined, SCHEMA)

    expect((await stream()).text).toBe('{"pass":true,"notes":[]}')
    expect(await stream()).toMatchObject({ text: '{"pass":tr', finishReason: 'length', rawFinishReason: 'length' })
    expect(sentBodies()[0]).toMatchObject({ response_format: { json_schema: { strict: true } } })
  })
})

describe('other calls', () => {
  it('does not take a stream that just stops for a whole reply', async () => {
    const { cloud, model, settingsFor } = await startModelClient()
    const body = `data: ${JSON.stringify({ choices: [{ index: 0, delta: { content: '{"pass":true,' } }] })}\n\n`
    cloud.queueReply('*', { status: 200, body, headers: { 'content-type': 'text/event-stream' } })
    await expect(model.aiGenerateTextWithUsage(await settingsFor(WRITING_LINES.chat), PROMPT)).rejects.toThrow(
      '回答还没结束',
    )
  })

  it('serves a stream from a line that cannot stream, under the role that the line asks for', async () => {
    const { cloud, model, settingsFor, sentBodies } = await startModelClient()
    cloud.models.llm.push({
      value: 'plain',
      label: '',
      writing: { protocol: 'chat-completions', systemRole: 'developer' },
    })
    cloud.queueReply('*', TEXT)
    const { heard, handlers } = listen()

    await model.aiStreamTextWithUsage(await settingsFor('plain'), PROMPT, handlers)

    expect(heard.text).toEqual([TEXT])
    expect(sentBodies()).toMatchObject([{ stream: false, messages: [{ role: 'developer' }, { role: 'user' }] }])
  })

  it.each([
    ['先想想{结构}。\n</think>\n\n雨停了。', '雨停了。'],
    ['屏幕上跳出一行 </think> 。', '屏幕上跳出一行 </think> 。'],
  ])('keeps thoughts that lack their opening tag out of the reply %j', async (reply, text) => {
    const { cloud, model, settingsFor } = await startModelClient()
    const settings = await settingsFor(WRITING_LINES.chat)
    for (const preferStreaming of [true, false]) {
      cloud.queueReply('*', reply)
      expect(await model.aiGenerateTextWithUsage(settings, PROMPT, 99, undefined, { preferStreaming })).toMatchObject({
        text,
      })
    }
  })

  it('tests the connection', async () => {
    const { cloud, model } = await startModelClient()
    cloud.queueReply('*', 'CONNECTED', ' \n')
    expect(await model.testAiConnection({})).toEqual({ provider: 'duskmere-cloud', model: WRITING_LINES.chat })
    await expect(model.testAiConnection({})).rejects.toThrow('模型连接成功，但没有返回可读内容。')
  })

  it('shows pictures to the best visual line', async () => {
    const { cloud, model, sentBodies } = await startModelClient()
    const picture = 'data:image/png;base64,iVBORw0KGgo='
    cloud.queueReply('*', '青灰色调')
    const input = {}
    await model.prepareGptVisualAnalysisModelSettings(input)
    const look = (...imageDataUrls: string[]) =>
      model.aiGenerateTextFromImages(
        model.normalizeSettings(input),
        { system: '分析', text: '看图', imageDataUrls },
        100,
      )

    await expect(look(' ')).rejects.toThrow('至少需要一张图片才能进行视觉分析')
    expect(await look('', picture)).toBe('青灰色调')
    expect(sentBodies()).toMatchObject([
      { model: WRITING_LINES.solResponses, input: [{}, { content: [{ text: '看图' }, { image_url: picture }] }] },
    ])
  })

  it('logs neither prompts nor secrets, whatever the provider echoes', async () => {
    const { cloud, model, settingsFor, readLog, consoleLines } = await startModelClient()
    const settings = await settingsFor(WRITING_LINES.chat)
    const token = String(cloud.requestsTo('/api/user/models')[0]?.headers.authorization).replace('Bearer ', '')
    const secrets = [token, AUTHOR.password, 'sk-0123456789abcdef', 'f00dfeed']
    const echo = `${token} 无效 ${JSON.stringify({ password: AUTHOR.password })} key sk-0123456789abcdef https://a.test/x?X-Signature=f00dfeed`
    const longReply = `${echo} ${'雨'.repeat(20_000)}结尾`
    cloud.queueReply('*', { status: 500, body: { error: { message: echo } } })

    model.log.logPrompt('TEST', settings, PROMPT, 'chapter-audit')
    const refusal = await model.aiGenerateText(settings, PROMPT).catch((error) => error)
    model.log.logError('TEST', settings, 'chapter-audit', refusal, 1)
    const cause = { statusCode: 401, responseBody: `${'.'.repeat(1170)} ${token}`, data: { echo } }
    model.log.logError('TEST', settings, 'chapter-audit', new Error(echo, { cause }), 1)
    model.log.logResponse('TEST', settings, 'chapter-audit', longReply, 1, {
      finishReason: 'stop',
      streamCompleted: true,
    })
    model.log.logAiStreamLifecycle('settled', { failureMessage: echo })

    const file = await readLog()
    for (const secret of [...secrets, PROMPT.user, token.slice(0, 20)])
      expect(file + consoleLines.join()).not.toContain(secret)
    expect(file).toContain('--- USER ---\n[用户及注入上下文已隐藏；字符数=6]\n===== END AI 提示词 TEST =====')
    expect(file).toContain('--- DETAILS ---\ncause: statusCode: 401\nresponseBody: ')
    expect(file).toContain('结束原因: stop | 流完整结束: 是\n--- BODY ---')
    expect(file).toContain('雨结尾\n===== END AI 响应 TEST =====')
    expect(file).toContain('事件: cloud-request-started')
  })
})

test('a chosen line that the account no longer has is answered for by the default one, which is told first', async () => {
  const { settingsFor, replacedLines, sentBodies } = await startModelClient()
  const [chosen, gone] = [WRITING_LINES.deepSeek, 'cloud::withdrawn']
  expect((await settingsFor(chosen)).model).toBe(chosen)
  expect((await settingsFor(gone, 'chapter-audit', { modelSelectionMode: 'cloud-default' })).model).toBe(
    WRITING_LINES.chat,
  )
  expect(replacedLines).toEqual([])
  expect((await settingsFor(gone)).model).toBe(WRITING_LINES.chat)
  expect(replacedLines).toEqual([{ model: gone, usedInstead: expect.stringContaining('默认线路') }])
  expect(sentBodies()).toEqual([])
})
