/*
 * Runs agent tasks against a test AI with scripted model replies and checks the tools, step limits
 * and prompt rules they get, and what becomes of drafts, documents and script approvals. The
 * `stream` helper starts a streamed run and picks apart its first model request, while one-shot
 * cases go through `generateAi` and look at the answer's `meta`. Where the model has to act, the
 * scripted reply is a function that calls the tool handlers itself.
 */
import type { AiTaskKind } from '@shared/ai/task-kinds'
import type { AgentTool } from '@shared/ai/tools'
import type { AiTaskPayload } from '@shared/ai/types'
import { FOCUSED_BATCH_RULES_MARKER } from '@shared/storyboard/focused-prompt'
import { waitUntil } from '@tests/waits'
import { expect, it, vi } from 'vitest'
import { aTextHandler } from '../runner/test-handlers'
import { aTaskRequest, type ModelRequest, startTestAi } from '../testing'
import { withoutAsides } from './agent-task'
import type { AgentToolGroup, AgentToolScope } from './tool-groups'

/**
 * The action runs when the handler is called, not when the tool is built, so a test can record or
 * delay a call.
 */
function aTool(name: string, action: () => void | Promise<void> = () => {}): AgentTool {
  const handler = async () => {
    await action()
    return { content: '' }
  }
  return { definition: { name, description: '', inputSchema: {} }, handler }
}

/**
 * Takes the scope first because tools are created per run: the document lands in the run whose
 * scope created the tool.
 */
const saveDocument = (scope: AgentToolScope) => () =>
  scope.collectDocument({ title: '文风', sourceType: 'reference-style-profile', content: '短句' })

/**
 * The order counts, since some cases pick a tool by its position.
 */
const toolGroups: AgentToolGroup[] = [
  { id: 'setting-proposal', createTools: () => [aTool('propose')] },
  { id: 'skills', createTools: () => [aTool('skill_load'), aTool('skill_run_script')] },
  { id: 'knowledge', createTools: (scope) => [aTool('save', saveDocument(scope))] },
  { id: 'chapter', createTools: () => [aTool('read_chapter'), aTool('edit_chapter')] },
  { id: 'project-data', createTools: () => [aTool('read')] },
]

async function stream(task: AiTaskKind, more: Partial<AiTaskPayload>, groups = toolGroups, system = '任务规则') {
  const handler = aTextHandler(task, { buildPrompt: () => ({ system, user: '任务输入' }) })
  const ai = startTestAi([handler], ['正文'], { toolGroups: groups })
  await ai.startStream(aTaskRequest(task, more), 'startAiAgentStream')
  const end = await ai.streamEnd()
  // Undefined when no request went out, which is why the reads below use optional chaining.
  const agent = ai.requests[0]?.agent
  // `blocks` condenses the prompt to its outline: lines that consist of a bracketed marker, and
  // the text of second-level headings, joined in the order in which they appear.
  return {
    ...ai,
    end,
    agent,
    tools: agent?.tools.map(({ definition }) => definition.name).join(' '),
    blocks: agent?.systemPrompt.match(/^\[.+\]$|(?<=^## ).+/gm)?.join(' | '),
  }
}

const required = { skillExecutionPolicy: { mode: 'required' as const, requiredSkillIds: ['s'] } }
/**
 * A split with an execution profile counts as staged in `planAgentRun`, so the host loads the
 * skill and no tools are offered. `more` adds to the context, not to the request.
 */
const staged = (scriptSplitExecutionProfile: string, scriptSplitPhase: string, more = {}) => ({
  ...required,
  context: { scriptSplitExecutionProfile, scriptSplitPhase, ...more },
})
const ALL = 'skill_load skill_run_script save read_chapter edit_chapter read'
const CHAT = '可用工具 | 工具使用规则 | [index] | Agent 行为规则'

// The columns are task, extra request fields, step limit, tool names and prompt outline. The first
// draft goes without `edit_chapter` and `skill_run_script`. In the last row the profile is
// unknown, yet being set is enough to make the split staged: the tool list is empty and the skill
// is preloaded.
it.each<[AiTaskKind, Partial<AiTaskPayload>, number, string, string]>([
  [
    'chapter-first-draft',
    {},
    4,
    'skill_load save read_chapter read',
    '[preload] | Agent 行为规则 | 章节初稿 Agent 行为约束',
  ],
  ['chapter-assistant', {}, 20, ALL, CHAT],
  ['global-assistant', {}, 12, `${ALL} propose`, `${CHAT} | 全局助手规则 | 设定提案规则`],
  ['chapter-assistant', required, 20, 'skill_load read', '[index] | Agent 行为规则 | [load-rules]'],
  ['short-drama-script-split', required, 20, 'skill_load', '[index] | [load-rules]'],
  ['short-drama-script-split', staged('unknown', 'unknown'), 20, '', '[authority] | 工具调用边界'],
])('gives %s %j its steps, tools and rules', async (task, more, maxSteps, tools, blocks) => {
  expect(await stream(task, more)).toMatchObject({ agent: { maxSteps }, tools, blocks })
})

it.each([
  ['chapter-assistant', { chapterId: 'c1' }, true],
  ['global-assistant', {}, false],
] as const)('tells %s of edits only where a chapter is open', async (task, context, isTold) => {
  expect((await stream(task, { context })).agent?.systemPrompt.includes('edit_chapter')).toBe(isTold)
})

// With no groups on offer, `planAgentRun` sets `preloadsSkills`. The check that the model has
// loaded its skills must then be left out, as no tool call could satisfy it.
it('lays required skills into the prompt while no tool could load them', async () => {
  const run = await stream('chapter-assistant', required, [])
  expect(run).toMatchObject({ blocks: '[authority] | Agent 行为规则 | 本次没有工具', agent: { disableTools: true } })
  expect(run.skills.assertRequiredSkillsLoaded).not.toHaveBeenCalled()
})

it('does the same when the line refuses the tools', async () => {
  const prompts: string[] = []
  // Records two prompts from one request: the one sent with tools, then the one to fall back on
  // without them.
  const reply = async ({ agent }: ModelRequest) => {
    prompts.push(agent?.systemPrompt ?? '', (await agent?.promptWithoutTools?.()) ?? '')
    return '正文'
  }
  const ai = startTestAi([aTextHandler('global-assistant')], [reply], { toolGroups })
  await ai.startStream(aTaskRequest('global-assistant', required), 'startAiAgentStream')
  expect(await ai.streamEnd()).toMatchObject({ type: 'done' })
  // The first prompt tells the model to load the skill, the second carries it. Neither may hold
  // both markers.
  expect(prompts.map((prompt) => [prompt.includes('[load-rules]'), prompt.includes('[authority]')])).toEqual([
    [true, false],
    [false, true],
  ])
  expect(ai.skills.assertRequiredSkillsLoaded).not.toHaveBeenCalled()
})

it('keeps what a model says on its way to a tool out of a draft, but not the draft itself', () => {
  // Six characters forty times make 240, long enough to count as part of the draft although it was
  // said before a tool call.
  const opening = '雨下了一夜。'.repeat(40)
  const asides = ['我先查设定。', opening, '再看一眼大纲。']
  expect(withoutAsides({ finalText: `${asides.join('')}天亮了。`, asides })).toBe(`${opening}天亮了。`)
  // A text that consists of nothing but one aside is kept, or the draft would come out empty.
  expect(withoutAsides({ finalText: '雨停了。', asides: ['雨停了。'] })).toBe('雨停了。')
})

// The semantic index is updated once, while the pipeline that follows other generation must not
// start.
it('only indexes an episode', async () => {
  const run = await stream('short-drama-episode-draft', { context: { projectKind: 'short-drama' } }, [])
  expect(run.blocks).toContain('单集剧本 Agent 行为约束')
  expect(run.knowledge.runSemanticIndexPipeline).toHaveBeenCalledOnce()
  expect(run.knowledge.runPostGenerationPipeline).not.toHaveBeenCalled()
})

// The two profiles count differently: segment 0 is named 001, so one is added, while unit '7'
// becomes SL07 with padding alone. The second value is a string on purpose, to show that it is
// accepted too.
it.each([
  [staged('fenwei-resumable-batches', 'fenwei-continuation', { scriptSplitFenweiNextSegment: 0 }), '片段 001'],
  [staged('shotlist-resumable-v1', 'shotlist-continuation', { scriptSplitShotlistNextUnit: '7' }), 'SL07'],
])('names where a continued split starts (%#)', async (more, start) => {
  expect((await stream('short-drama-script-split', more)).agent?.systemPrompt).toContain(start)
})

it('keeps the scope of a focused batch behind the skill, and sends none without a scope', async () => {
  const batch = staged('storyboard-focused-batched-v1', 'storyboard-focused-batch')
  const scoped = await stream('short-drama-script-split', batch, [], `任务规则\n${FOCUSED_BATCH_RULES_MARKER}`)
  expect(scoped.blocks).toMatch(/^\[authority\] \| 本批.+ \| 当前 Skill 的可靠传输阶段 \| 工具调用边界$/)
  // The default system prompt lacks the scope marker, so the run has to end with an error before a
  // model request is made.
  const unscoped = await stream('short-drama-script-split', batch)
  expect(unscoped).toMatchObject({ requests: [], end: { error: '聚焦批次缺少尾部范围约束，未发送生成请求。' } })
})

it('answers a one-shot agent task with the documents that it saved, whatever it says at the end', async () => {
  // The closing words claim failure, yet the saved document decides the outcome. `at(-1)` has to
  // hit the saving tool, so the tools offered to this task must end with it.
  const saveAndReport = async ({ agent }: ModelRequest) => {
    await agent?.tools.at(-1)?.handler({}, agent.ctx)
    return '抱歉，样本太短，其余维度无法完成。'
  }
  const ai = startTestAi([aTextHandler('reference-deconstruct', { texts: undefined })], [saveAndReport], { toolGroups })
  const answer = await ai.channels.invoke('generateAi', aTaskRequest('reference-deconstruct'))
  expect(answer).toMatchObject({ success: true, meta: { producedKnowledgeDocuments: [{ title: '文风' }] } })
  expect(ai.requests[0]?.agent?.maxSteps).toBe(16)
})

// Both lines get the same reply; in the second the tools are there but go unused, so the documents
// must be read from the text either way.
it.each([
  ['a line without tools', []],
  ['a model that uses none', toolGroups],
])('stores the documents that %s has written into its reply', async (_, groups) => {
  // The summary runs over two lines and the body contains its own heading, so a parser that stops
  // at a line break or at a heading would cut them short.
  const document = (name: string) =>
    `【文档】《灯船》｜风格指纹：${name}\n【类型】reference-style-profile\n【关键词】风格指纹、短句\n【摘要】句长：短\n对白：少\n【正文】\n## 句长\n十字上下。\n【文档完】`
  const reply = `好的。\n${document('语言与视角')}\n\n${document('情绪')}`
  const ai = startTestAi([aTextHandler('style-fingerprint-extract')], [reply], { toolGroups: groups })
  const answer = await ai.channels.invoke('generateAi', aTaskRequest('style-fingerprint-extract'))
  // The written form is explained in the prompt even when saving tools are on offer.
  expect(ai.requests[0]?.agent?.systemPrompt).toContain('【文档】标题')
  const stored = {
    sourceType: 'reference-style-profile',
    summary: '句长：短\n对白：少',
    content: '## 句长\n十字上下。',
  }
  expect(answer).toMatchObject({
    success: true,
    meta: {
      producedKnowledgeDocuments: [
        { ...stored, title: '《灯船》｜风格指纹：语言与视角', keywords: ['风格指纹', '短句'] },
        { ...stored, title: '《灯船》｜风格指纹：情绪' },
      ],
    },
  })
})

/**
 * 29 characters twenty times make 580, enough to pass for an analysis and not for a closing
 * remark.
 */
const ANALYSIS = '句子短，多在十字上下；对白不加提示语，靠动作分出是谁在说。'.repeat(20)

// The rows go from near the form to far from it: bold markers, a traditional character and another
// end mark; plain headings whose titles decide the source type; a long text without a title, kept
// as a summary; and a short remark that yields no document.
it.each([
  [
    '**【文档】《灯船》｜节奏索引**\n- **【類型】**：reference-rhythm-index\n### 【正文】\n三章一放。\n**【文档结束】**',
    [{ title: '《灯船》｜节奏索引', sourceType: 'reference-rhythm-index', content: '三章一放。' }],
  ],
  [
    '以下是分析：\n\n### 《灯船》｜风格指纹：语言\n短句。\n\n**《灯船》｜情绪模块**\n先压后放。',
    [
      { title: '《灯船》｜风格指纹：语言', sourceType: 'reference-style-profile', content: '短句。' },
      { title: '《灯船》｜情绪模块', sourceType: 'reference-emotion-module', content: '先压后放。' },
    ],
  ],
  [ANALYSIS, [{ sourceType: 'reference-summary', content: ANALYSIS }]],
  ['两份文档都已保存。', undefined],
])('reads documents that are not in the form (%#)', async (reply, documents) => {
  const ai = startTestAi([aTextHandler('reference-deconstruct')], [reply])
  const answer = await ai.channels.invoke('generateAi', aTaskRequest('reference-deconstruct'))
  // A failed answer would give false here, which differs from the undefined expected in the last
  // row, so a failure cannot pass for "no documents".
  expect(answer.success && answer.meta.producedKnowledgeDocuments).toEqual(
    documents?.map((document) => expect.objectContaining(document)),
  )
})

// An error after a save still counts as success, so the saved work is not lost; `truncated` tells
// the caller that it is incomplete.
it('hands over what a one-shot agent task has saved before it broke off, marked as cut', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const saveAndBreakOff = async ({ agent }: ModelRequest) => {
    await agent?.tools.at(-1)?.handler({}, agent.ctx)
    throw new Error('余额不足')
  }
  const ai = startTestAi([aTextHandler('style-fingerprint-extract')], [saveAndBreakOff], { toolGroups })
  expect(await ai.channels.invoke('generateAi', aTaskRequest('style-fingerprint-extract'))).toMatchObject({
    success: true,
    result: { truncated: true },
    meta: { producedKnowledgeDocuments: [{ title: '文风' }] },
  })
})

it('runs a script on the word of the page that asked for the conversation, and of no other', async () => {
  const answers: unknown[] = []
  const script = { skillId: 'story-deslop', script: 'scripts/check.js', args: ['/books/夜渡.txt'] }
  const skills: AgentToolGroup = {
    id: 'skills',
    // Pushes the answer once the approval settles, so the length of `answers` shows how many
    // proposals have been decided.
    createTools: ({ approveScript }) => [
      aTool('skill_run_script', async () => void answers.push(await approveScript?.(script))),
    ],
  }
  const callTwice = async ({ agent }: ModelRequest) => {
    // The calls run one after the other: the second proposal appears after the first has been
    // answered.
    for (const _ of [1, 2]) await agent?.tools[0]?.handler({}, agent.ctx)
    return '好了'
  }
  const ai = startTestAi([aTextHandler('chapter-assistant')], [callTwice], { toolGroups: [skills] })
  await ai.startStream(aTaskRequest('chapter-assistant'), 'startAiAgentStream')
  for (const isAllowed of [true, false]) {
    // `answers.length` picks the proposal still open: index 0 in the first round, 1 in the second.
    const asked = await waitUntil(
      () => ai.streamEvents().filter(({ type }) => type === 'script_proposed')[answers.length],
    )
    expect(asked).toMatchObject(script)
    const answer = { approvalId: 'approvalId' in asked ? asked.approvalId : '', isAllowed }
    // The other window tries first and is refused. The right page's answer to the same id then
    // still works, so the refusal has not used up the proposal.
    expect(await ai.channels.invoke('answerSkillScript', answer, 'another-window')).toMatchObject({ success: false })
    expect(await ai.channels.invoke('answerSkillScript', answer)).toEqual({ success: true })
    // Waits for one answer in the first round and two in the second. Without it the next round
    // could pick the proposal that was just decided.
    await waitUntil(() => answers.length > Number(!isAllowed))
  }
  expect(answers).toEqual([true, false])
})
