import type { AiTaskHandler } from '@shared/ai/handler'
import { ReasoningOnlyOutputError } from '@shared/ai/reasoning-only'
import { describe, expect, it, vi } from 'vitest'
import { aTaskRequest, type ScriptedReply, startTestAi } from '../testing'
import { aJsonHandler } from './test-handlers'

async function generate(handler: AiTaskHandler, replies: ScriptedReply[], context = {}) {
  const ai = startTestAi([handler], replies)
  return { ...ai, answer: await ai.channels.invoke('generateAi', aTaskRequest(handler.name, { context })) }
}

const onlyReasoning = () => new ReasoningOnlyOutputError({ completionTokens: 700, totalTokens: 900 })

it('tells no model what the studio has put where the author wrote nothing', async () => {
  const handler = aJsonHandler('outline-item', {
    buildPrompt: ({ context }) => ({ system: '', user: JSON.stringify(context) }),
  })
  const chapters = [
    { summary: '从《旧稿.txt》导入，约 3,200 字。' },
    { summary: '待补充章节摘要' },
    { summary: '暂无证据，先放人' },
  ]
  const card = '【主角目标】待补充\n【冲突】夺船\n1. 上船'
  const said = { userPrompt: '待设定', selectedText: '待补充战斗场面', recentMessages: [{ content: '本集主事件' }] }
  const context = { chapters, card, tie: { type: '待定义关系' }, ...said }
  const { requests } = await generate(handler, ['{"title":"甲"}'], context)
  expect(JSON.parse(requests[0]?.user ?? '')).toMatchObject({
    chapters: [{ summary: '' }, { summary: '' }, { summary: '暂无证据，先放人' }],
    card: '【冲突】夺船\n1. 上船',
    tie: { type: '' },
    ...said,
  })
})

describe('reading and repairing a reply', () => {
  it('ends with a sentence and an error run, and delivers nothing, after nonsense twice', async () => {
    const { answer, runs, requests, channels } = await generate(aJsonHandler('outline-item'), ['胡言', '乱语'])
    expect(answer).toEqual({ success: false, error: expect.stringMatching(/\p{Script=Han}/u), meta: expect.anything() })
    expect(runs).toMatchObject([
      {
        status: 'error',
        repairTriggered: true,
        usage: { totalTokens: 20 },
        diagnostic: { stage: 'model-or-response' },
      },
    ])
    expect(runs[0]?.output).toBeUndefined()
    expect(channels.events('onAiRunEvent')).toEqual([{ projectId: 'p1', meta: answer.meta }])
    expect(requests).toHaveLength(2)
    expect(requests[1]?.user).toContain('模型原始回复：\n胡言')
    expect(requests[1]?.user).not.toContain('校验失败的具体原因：')
  })

  it('tells the repair pass what was wrong, and answers its finalized result', async () => {
    const handler = aJsonHandler('outline-item', {
      buildPrompt: ({ capabilityPreamble: { user } }) => ({
        system: '任务规则',
        user: `${user}\n\n${'字'.repeat(401)}返回格式：{"title":""}`,
      }),
      finalizeWithInput: (result, { context }) => ({ ...result, projectId: context.projectId }),
      validateWithInput: () => undefined,
      describeValidationErrors: () => ['title 缺失'],
    })
    const { answer, requests } = await generate(handler, ['{"summary":"甲"}', '{"title":"乙"}'])
    expect(answer).toMatchObject({
      success: true,
      result: { title: '乙', projectId: 'p1' },
      meta: { status: 'success', repairTriggered: true, responsePreview: '{"title":"乙"}' },
    })
    expect(requests[1]).toMatchObject({ effort: 'low', maxTokens: requests[0]?.maxTokens })
    expect(requests[1]?.user).toContain(`\n${'字'.repeat(400)}\n…（已截断）`)
    expect(requests[1]?.user).toContain('返回格式：{"title":""}')
    expect(requests[1]?.user).toContain('校验失败的具体原因：\n1. title 缺失')
  })

  const lenient = aJsonHandler('outline-item', { repairOnValidationFailure: false })
  const cut = { text: '想到一半', finishReason: 'length' }
  it.each<[string, AiTaskHandler, ScriptedReply[], object]>([
    ['returns an invalid result of a kind without repair', lenient, ['{"a":1}'], { result: { a: 1 } }],
    ['still repairs what such a kind cannot read', lenient, ['胡言', '{"a":1}'], { result: { a: 1 } }],
    ['fails when the repair is invalid too', aJsonHandler('outline-item'), ['{"a":1}', '{"a":2}'], { success: false }],
    [
      'pays for no repair of a refusal',
      aJsonHandler('outline-item'),
      ['抱歉，我无法生成这个节点。'],
      { error: '模型拒绝了这次请求：抱歉，我无法生成这个节点。' },
    ],
    [
      'nor of one that keeps to the form of a record',
      aJsonHandler('outline-item'),
      ['{"error":"抱歉，我无法生成这个节点。"}'],
      { error: '模型拒绝了这次请求：抱歉，我无法生成这个节点。' },
    ],
    [
      'nor of what the filter has broken off',
      aJsonHandler('outline-item'),
      [{ text: '{"b":"她上了', finishReason: 'content-filter' }],
      { error: expect.stringContaining('内容审核拒绝了这次请求') },
    ],
    ['invents nothing for a blank reply', aJsonHandler('outline-item'), [' '], { success: false }],
    [
      'mends plain quotation marks',
      aJsonHandler('outline-item'),
      ['{"title":"说"走""}'],
      { result: { title: '说"走"' } },
    ],
    [
      'asks again for what a slip has cost',
      aJsonHandler('outline-item'),
      ['{"title":"甲","b":[{"c":1]}', '{"title":"乙"}'],
      { result: { title: '乙' } },
    ],
    [
      'asks for nothing again where only the last brace is missing',
      aJsonHandler('outline-item'),
      ['```json\n{"title":"甲","b":[{"c":1}],"d":"江心"\n```'],
      { result: { title: '甲', b: [{ c: 1 }], d: '江心' } },
    ],
    [
      'nor where the model then goes on to talk',
      aJsonHandler('outline-item'),
      ['```json\n{"title":"甲","d":"信上写着\n```\n江心"\n```\n需要调整的话，请告诉我。'],
      { result: { title: '甲', d: '信上写着\n```\n江心' } },
    ],
    [
      'asks again where more than that is missing',
      aJsonHandler('outline-item'),
      ['{"title":"甲","d"', '{"title":"甲","d":"江心"}'],
      { result: { title: '甲', d: '江心' } },
    ],
    [
      'keeps what is left when the model then hands in less',
      aJsonHandler('outline-item'),
      ['{"title":"甲","a":[1,2,3],"b":[{"c":1]}', '{"title":"乙","a":[1]}'],
      { result: { title: '甲', a: [1, 2, 3], truncated: true } },
    ],
    [
      'keeps what is left when that fails, and says so',
      aJsonHandler('outline-item'),
      ['{"title":"甲","b":[{"c":1]}', new Error('断线')],
      { result: { title: '甲', truncated: true } },
    ],
    [
      'has a cut answer written to its end',
      aJsonHandler('outline-item'),
      [
        { text: '{"b":"她上了', finishReason: 'length' },
        { text: '船","c":"江', finishReason: 'length' },
        '心","title":"甲"}',
      ],
      { result: { b: '她上了船', c: '江心', title: '甲' } },
    ],
    [
      'takes the answer of a model that begins anew instead',
      aJsonHandler('outline-item'),
      [{ text: '{"title":"甲","b":"她上了', finishReason: 'length' }, '{"title":"乙","b":"船"}'],
      { result: { title: '乙', b: '船' } },
    ],
    [
      'says that the end is missing where the line takes no more, whatever the repair has made up',
      aJsonHandler('outline-item'),
      [
        { text: '{"b":"她上了', finishReason: 'length' },
        Object.assign(new Error('太长'), { status: 413 }),
        '{"title":"乙"}',
      ],
      { result: { title: '乙', truncated: true } },
    ],
    [
      'takes what came before a cut',
      aJsonHandler('outline-item'),
      [{ text: '{"title":"甲","b":"写到' }],
      { result: { title: '甲', truncated: true } },
    ],
    [
      'pays for no repair of a missing review packet',
      aJsonHandler('short-drama-review-story', {
        resolveLocalReviewPacket: () => ({ kind: 'semantic', isPresent: () => false }),
      }),
      ['{"title":"甲"}'],
      { error: expect.stringContaining('AI 没有返回可解析的语义证据') },
    ],
    [
      'keeps a cut character extraction as an empty partial one',
      aJsonHandler('fulltext-character-extract', { isPartialExtraction: (result) => result.truncated === true }),
      [cut],
      { result: { complete: false, truncated: true, characters: [] } },
    ],
    ['gives up a cut prop extraction', aJsonHandler('fulltext-prop-extract'), [cut], { success: false }],
    [
      'hands over the cards of a failed adaptation',
      aJsonHandler('adaptation-plot-cards'),
      ['{"cards":[1]}', '胡言'],
      { success: false, result: { cards: [1], __partial: true } },
    ],
  ])('%s', async (_name, handler, replies, expected) => {
    const { answer, requests } = await generate(handler, replies)
    expect(answer).toMatchObject(expected)
    expect(requests).toHaveLength(replies.length)
  })
})

describe('replies of mere reasoning', () => {
  it('asks an extraction once more with twice the room, and counts both', async () => {
    const { answer, requests } = await generate(aJsonHandler('fulltext-prop-extract'), [
      onlyReasoning(),
      onlyReasoning(),
    ])
    expect(requests.map(({ maxTokens, effort }) => [maxTokens, effort])).toEqual([
      [12_000, 'disabled'],
      [24_000, 'disabled'],
    ])
    expect(answer).toMatchObject({
      error: expect.stringMatching(/^AI 上游本次只返回了思考过程，没有返回最终正文（output_text=0/),
      meta: { usage: { totalTokens: 1800 } },
    })
  })

  it.each([
    ['short-drama-review-global', {}, ['max', 'high', 'low']],
    ['short-drama-review-story', {}, ['high', 'low']],
    ['short-drama-review-global', { reviewRecovery: { reason: 'empty-final-output', attempt: 1 } }, ['high', 'low']],
    ['outline-item', {}, [undefined]],
  ] as const)('lowers the effort of %s %j', async (task, context, efforts) => {
    const { requests } = await generate(aJsonHandler(task), Array.from({ length: 4 }, onlyReasoning), context)
    expect(requests.map(({ effort }) => effort)).toEqual(efforts)
  })

  it('recovers a review whose stream ends blank', async () => {
    const ai = startTestAi([aJsonHandler('short-drama-review-story')], ['', '{"title":"甲"}'])
    await ai.startStream(aTaskRequest('short-drama-review-story'))
    expect(await ai.streamEnd()).toMatchObject({
      type: 'done',
      result: { title: '甲' },
      meta: { usage: { totalTokens: 20 }, repairTriggered: false },
    })
  })
})

describe('failures before the model', () => {
  it('records a kind without a handler, and shows no secret of a provider', async () => {
    const echo = Object.assign(new Error('请求失败'), { status: 401, responseBody: 'bad key sk-abcdefghijklmnop' })
    const ai = startTestAi([aJsonHandler('outline-item')], [echo])
    await ai.channels.invoke('generateAi', aTaskRequest('spiral-seed'))
    await ai.channels.invoke('generateAi', aTaskRequest('outline-item'))
    expect(ai.runs.map(({ diagnostic }) => diagnostic)).toMatchObject([
      { stage: 'local-preparation', source: 'local' },
      { stage: 'model-or-response', source: 'provider', statusCode: 401 },
    ])
    expect(JSON.stringify(ai.channels.sent)).not.toContain('sk-abcdefghijklmnop')
  })

  it('records a failed retrieval only for a task that names a project', async () => {
    const ai = startTestAi([], [])
    vi.spyOn(ai.knowledge, 'retrieveKnowledgeContext').mockImplementation(() => {
      throw new Error('读取失败')
    })
    const send = (projectId: string) =>
      ai.channels.invoke('generateAi', aTaskRequest('outline-item', { context: { projectId } }))
    expect(await send(' ')).toEqual({ success: false, error: '读取失败' })
    expect(await send('p1')).toMatchObject({ meta: { diagnostic: { stage: 'local-preparation' } } })
    expect(ai.runs).toHaveLength(1)
  })
})
