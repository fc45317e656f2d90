/*
 * Tests the soft check of a storyboard from both ends: the schema that a request yields, and the
 * call that turns a model's reply into findings. The fixtures build on each other: PICTURE stands
 * in the storyboard, REQUEST wraps that with its source, and GOOD quotes from both, so rewording
 * one breaks the others. `check` runs the real function with a generator that answers from the
 * test. Exact reviews come first, then freely worded ones, then refusals, and repairs last.
 */
import type { AiGenerationResult } from '@shared/ai/generation'
import { ReasoningOnlyOutputError } from '@shared/ai/reasoning-only'
import { normalizeSettings } from '@shared/ai/settings'
import { parseStoryboardSemanticCheck } from '@shared/storyboard/semantic-check'
import { STORYBOARD_CHECK_DIMENSIONS, type StoryboardSoftCheckPhase } from '@shared/storyboard/types'
import { expect, it, vi } from 'vitest'
import { runStoryboardSoftCheckModel } from './soft-check-model'
import { semanticCheckSchema, semanticSchemaForRequest } from './soft-check-schema'

/**
 * 25 characters long, so the slice(0, 24) used as a quote below leaves off just the final 。 and is
 * still a whole clause.
 */
const PICTURE = '- 0–3秒｜林晚把欠条推到周叔面前，手没有松开。'
/**
 * Shots are numbered from 1 under video 01, so the first is cited as 01-01 and the second as
 * 01-02.
 */
const storyboard = (shots: string[]) =>
  ['## 视频编号 01', ...shots.map((text, index) => `### 镜头${index + 1}（0–3秒｜近景）\n${text}`)].join('\n')
const request = (source: string, output: string) => JSON.stringify({ source, output })
/**
 * The second shot is there so that a true quote can be pinned to the wrong shot.
 */
const REQUEST = request('林晚推门。她说：该还了！', storyboard([PICTURE, '- 3–6秒｜周叔低下头，没有去看那张纸。']))

const evidence = (shotId: string, quote: string) => [{ shotId, quote }]
/**
 * The same proof serves every dimension, and `issue` is spread last so that a test can override
 * single fields of the finding.
 */
const review = (proof: object[], issue = {}) => ({
  checks: STORYBOARD_CHECK_DIMENSIONS.map((id) => ({ id, status: 'checked', summary: '核对过', evidence: proof })),
  issues: [
    {
      category: 'source',
      shotIds: ['01-01'],
      outputQuote: PICTURE.slice(0, 24),
      sourceQuote: '林晚推门。',
      message: '先后错了',
      ...issue,
    },
  ],
})
const GOOD = review(evidence('01-01', PICTURE.slice(0, 24)))

// Missing proof passes, as the second row shows with empty evidence and an empty sourceQuote;
// wrong proof does not. The last two rows fail on form alone: one dimension too few, one key too
// many.
it.each<[boolean, object]>([
  [true, GOOD],
  [true, review([], { sourceQuote: '' })],
  // A quote of another shot, an invented one, and one that is no whole clause.
  [false, review(evidence('01-02', PICTURE.slice(0, 24)))],
  [false, review([], { outputQuote: '林晚笑了起来' })],
  [false, review([], { sourceQuote: '林晚推' })],
  [false, { ...GOOD, checks: GOOD.checks.slice(1) }],
  [false, { ...GOOD, note: '' }],
])('takes only evidence that stands in the storyboard: %s (%#)', (isAccepted, reply) => {
  expect(semanticSchemaForRequest(REQUEST).safeParse(reply).success).toBe(isAccepted)
})

it.each([
  ['no JSON', '核对一下'],
  ['101 shots', request('', storyboard(Array(101).fill(PICTURE)))],
  [
    '501 clauses',
    request(Array.from({ length: 501 }, (_, index) => `第${index}句话。`).join(''), storyboard([PICTURE])),
  ],
  ['a table shot without words to quote', request('', '## 视频编号 1\n| 1 | 3秒 | 近景 | 空镜 | 无 |')],
])('leaves the form open for %s', (_name, prompt) => {
  // toBe asks for the very same object, which shows that no narrower schema was built for the
  // request.
  expect(semanticSchemaForRequest(prompt)).toBe(semanticCheckSchema)
})

const settings = normalizeSettings({ model: 'test-model' }, 'http://127.0.0.1')

/**
 * `outcome` is returned without being awaited, so that a test can expect its rejection and still
 * look at the mocks.
 */
function check(reply: AiGenerationResult | Error, userPrompt = REQUEST, phase: StoryboardSoftCheckPhase = 'review') {
  const generate = vi.fn(async () => {
    if (reply instanceof Error) throw reply
    return reply
  })
  const onTextDelta = vi.fn()
  const call = { phase, settings, systemPrompt: '', userPrompt, handlers: { onTextDelta }, ctx: {} }
  return { generate, onTextDelta, outcome: runStoryboardSoftCheckModel(call, generate) }
}

it('hands over a whole reply in one piece', async () => {
  const json = JSON.stringify(GOOD)
  // Fits the schema just as GOOD does, and comes first, wrapped in a list. Only the rule that the
  // last answer counts can tell them apart.
  const draft = JSON.stringify({ ...GOOD, issues: [] })
  const { outcome, onTextDelta } = check({
    text: `[${draft}]\n再核对：\n\`\`\`json\n${json}\n\`\`\``,
    finishReason: 'stop',
  })
  expect(await outcome).toMatchObject({ finalText: json, iterations: 1, streamCompleted: true })
  expect(onTextDelta.mock.calls).toEqual([[json]])
})

it('takes a review that quotes freely, and says more than was asked', async () => {
  // The reply strays on purpose: a bare string for shotIds, evidence without a shot, a null
  // suggestion, an extra severity, and quotes that are only parts of clauses.
  const source = '林晚推门。她说：“这笔钱该还了！”周叔没有回答。'
  const output = storyboard([`${PICTURE}桌上的灯晃了一下。`])
  const reply = (sourceQuote: string) => {
    const found = { shotIds: '01-01', sourceQuote, outputQuote: '灯晃了一下', suggestion: null, severity: '高' }
    return { text: JSON.stringify(review([...evidence('01-01', '手没有松开'), ...evidence('', '无')], found)) }
  }
  const { outcome } = check(reply('这笔钱该还了'), request(source, output))
  // Quotes are expected back as whole clauses of the texts: 手没有松开 returns as these 24 characters,
  // and 这笔钱该还了 returns with 她说 and its marks.
  const quote = PICTURE.slice(0, 24)
  expect(JSON.parse((await outcome).finalText)).toMatchObject({
    checks: STORYBOARD_CHECK_DIMENSIONS.map((id) => ({ id, evidence: [{ shotId: '01-01', quote }] })),
    issues: [{ shotIds: ['01-01'], outputQuote: quote, sourceQuote: '她说：“这笔钱该还了！' }],
  })
  // What nothing bears out costs only itself.
  const invented = await check(reply('这笔钱不用还'), request(source, output)).outcome
  // The call itself still succeeds. The invented quote costs the finding, and the parsed check
  // then counts as incomplete.
  expect(parseStoryboardSemanticCheck(invented.finalText, source, output)).toMatchObject({
    status: 'incomplete',
    issues: [],
  })
})

it.each<[string, (json: string) => string]>([
  ['shots as 1-1', (json) => json.replaceAll('01-01', '1-1')],
  ['shots in words', (json) => json.replaceAll('01-01', '视频01镜头01')],
  ['quotes with other marks', (json) => json.replaceAll('，', ',').replaceAll('–', '-').replaceAll('｜', '|')],
  ['quotes with dots', (json) => json.replaceAll('周叔面前，', '……')],
  ['a verdict of its own', (json) => json.replaceAll('"checked"', '"pass"')],
  ['a name around it', (json) => `{"result":${json}}`],
  ['findings that name no shot', (json) => json.replace('"shotIds":["01-01"],', '')],
  [
    'findings that quote a single word',
    (json) =>
      json
        .replace(/"outputQuote":"[^"]*"/, '"outputQuote":"欠条"')
        .replace(/"sourceQuote":"[^"]*"/, '"sourceQuote":"推门"'),
  ],
  ['Chinese names', (json) => json.replaceAll('"source"', '"原文忠实"').replaceAll('"emotion"', '"情绪"')],
])('keeps the findings of a review with %s', async (_name, restyled) => {
  // Quotes the shot without its time mark and without the final 。, so even before restyling it is
  // no exact copy of the line.
  const found = { outputQuote: '林晚把欠条推到周叔面前，手没有松开', sourceQuote: '林晚推门。' }
  // Restyling works on the JSON text, so a replaceAll changes evidence and finding alike.
  const text = restyled(JSON.stringify(review(evidence('01-01', '林晚把欠条推到周叔面前，手没有松开'), found)))
  const { finalText } = await check({ text }).outcome
  // Parsed against the untouched request: the restyled ids, quotes and names must have been led
  // back to its own wording.
  const { source, output } = JSON.parse(REQUEST)
  expect(parseStoryboardSemanticCheck(finalText, source, output)).toMatchObject({
    status: 'completed',
    issues: [{ category: 'source', shotIds: ['01-01'] }],
  })
})

// The second row is sound JSON that ended with 'stop', yet it used the full 16,384 tokens. The
// padded row is sound too, but spaces count towards the length.
it.each<[string, AiGenerationResult | Error]>([
  ['达到输出上限', { text: '{}', rawFinishReason: 'MAX_TOKENS' }],
  ['达到输出上限', { text: JSON.stringify(GOOD), finishReason: 'stop', usage: { completionTokens: 16_384 } }],
  ['回包为空或超出容量', { text: ' ' }],
  ['回包为空或超出容量', { text: JSON.stringify(GOOD).padEnd(100_001) }],
  ['回包为空或超出容量', new ReasoningOnlyOutputError()],
  ['未返回完整且符合结构的JSON', { text: JSON.stringify({ ...GOOD, checks: [] }) }],
  ['未返回完整且符合结构的JSON', { text: JSON.stringify({ ...GOOD, issues: ['第1镜的先后错了'] }) }],
  ['未返回完整且符合结构的JSON', { text: JSON.stringify({ ...GOOD, issues: { '01-01': '先后错了' } }) }],
])('refuses with %s (%#)', async (message, reply) => {
  const { outcome, onTextDelta } = check(reply)
  await expect(outcome).rejects.toThrow(message)
  // Nothing of a refused reply may have reached the page.
  expect(onTextDelta).not.toHaveBeenCalled()
})

it('mends one issue alone, and asks no model without one', async () => {
  const windowed = (issues: object[], targetShotIds = ['01-01']) =>
    JSON.stringify({ windowed: true, issues, targetShotIds })
  // Called with several ids, it makes one edit that claims several issues.
  const edits = (...issueIds: string[]) => ({
    text: JSON.stringify({ edits: [{ oldText: '甲', newText: '乙', issueIds }] }),
  })
  const one = windowed([{ id: 'a' }])
  await expect(check(edits('a'), one, 'repair').outcome).resolves.toBeDefined()
  // An edit with an empty issue id and a surplus reason. With a single issue in the window its id
  // is filled in, and the reason is dropped.
  const unnamed = { text: edits('').text.replace('"oldText"', '"reason":"接不上","oldText"') }
  expect(await check(unnamed, one, 'repair').outcome).toMatchObject({ finalText: edits('a').text })
  // Refused are an edit that names a second issue, one that names only a foreign issue, and a
  // reply without edits.
  for (const reply of [edits('a', 'b'), edits('b'), { text: '{"note":"不用改"}' }]) {
    await expect(check(reply, one, 'repair').outcome).rejects.toThrow('符合结构的JSON')
  }

  // Two issues, or no target shot, leave open what is to be mended, so the call fails before the
  // generator runs.
  for (const unclear of [windowed([{ id: 'a' }, { id: 'b' }]), windowed([{ id: 'a' }], [])]) {
    const { outcome, generate } = check(edits('a'), unclear, 'repair')
    await expect(outcome).rejects.toThrow('窗口化修正缺少唯一问题或目标镜头。')
    expect(generate).not.toHaveBeenCalled()
  }
})
