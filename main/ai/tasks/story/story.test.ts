// The handlers of a story's material and of a first design.
import { startModelClient } from '@main/ai/model/testing'
import { aTaskRequest, startTestAi } from '@main/ai/testing'
import { buildPromptInput } from '@main/skills/prompt-input'
import { filterRefusal } from '@shared/ai/refusal'
import { EMPTY_EXPAND, EMPTY_VALIDATE } from '@shared/ai/spiral'
import type { AiTaskKind } from '@shared/ai/task-kinds'
import type { AiTaskContext, CutMark } from '@shared/ai/types'
import { PROJECT_GENRE_OPTIONS } from '@shared/projects/options'
import { expect, test } from 'vitest'
import { bootstrapHandlers } from '../bootstrap/handlers'
import { resolveProjectBootstrapPromptParts } from '../bootstrap/strategies'
import { getTaskHandler } from '../registry'
import { storyHandlers } from './handlers'

const HANDLERS = [...storyHandlers, ...bootstrapHandlers]
const DRAMA = { projectKind: 'short-drama' }
const PAIR = { mode: 'relationship' }
const inputOf = (task: AiTaskKind, context: AiTaskContext) =>
  buildPromptInput({ task, context }, [], undefined, getTaskHandler(task))

// The task, its context, what the prompt holds, and what it must not hold.
test.each<[AiTaskKind, AiTaskContext, string[], string[]]>([
  [
    'worldview-entry',
    {
      worldviewEntries: [{ title: '雾港', content: '终年有雾' }],
      worldviewTitles: ['雾港', '北境'],
      plotThreads: [{ title: '铜铃', description: '谁埋的' }],
    },
    ['雾港：终年有雾', '其他世界观词条：北境', '铜铃：谁埋的'],
    [],
  ],
  ['character-card', {}, ['已有组织：\n暂无', '已有成员归属：\n暂无'], []],
  ['chapter-analysis', DRAMA, ['相关分集集纲：', '\n7. '], []],
  ['chapter-analysis', {}, ['相关大纲：'], ['\n7. ']],
  ['inspiration-pack', {}, ['灵感焦点：场景火花'], ['主文风参考：', '当前挂载 skills']],
  [
    'relation-enhance',
    { ...PAIR, toCharacterName: '周衡', currentForm: { type: '旧识' } },
    ['角色乙：周衡', '关系类型：旧识'],
    ['motto'],
  ],
  ['story-deep-audit', {}, ['当前进度：第 0 章', '状态库为空'], ['## 项目启用 skills']],
  [
    'story-deep-audit',
    {
      ...DRAMA,
      currentChapterIndex: 12,
      storyStateBlock: '沈砚',
      outlineItems: [{ title: '第1集：雨', conflict: '', summary: '她上了船。' }],
      userPrompt: '只查她的年龄',
    },
    ['第 12 集', '结构化状态库）\n沈砚', '- 第1集：雨 ｜ 她上了船。', '作者的要求：只查她的年龄'],
    ['伏笔健康度'],
  ],
  [
    'character-appearance',
    { characterRole: '女主', characterIdentityAnchors: { face: '泪痣' } },
    ['按 5 级', '面部锚点：泪痣'],
    ['群体总述'],
  ],
  [
    'character-appearance',
    { characterTags: ['动物'], characterIdentityAnchors: { hair: '黑毛' } },
    ['外被或毛发锚点：黑毛', '不是人类'],
    [],
  ],
  ['character-appearance', { assetKind: 'crowd' }, ['群体总述'], ['肌肤与面部']],
  ['project-bootstrap', { projectNovelLength: 'short' }, ['短篇节奏：', '自定义题材处理："未指定"'], ['参考资产输入']],
  [
    'spiral-validate',
    { spiralExpandResult: EMPTY_EXPAND },
    ['【核心骨架】\n（无）', '配角：\n大纲节拍：\n补充设定：'],
    [],
  ],
])('the prompt of %s with %j', (task, context, held, absent) => {
  const { system, user } = getTaskHandler(task).buildPrompt(inputOf(task, context))
  for (const text of held) expect(system + user).toContain(text)
  for (const text of absent) expect(system + user).not.toContain(text)
})

test.each<AiTaskKind>([
  'worldview-entry',
  'worldview-enhance',
  'character-card',
  'character-enhance',
  'relation-enhance',
  'inspiration-pack',
])('%s is told what the author has ruled', (task) => {
  const knowledgeDocuments = [{ title: '禁区', content: '死者不复活' }]
  const { user } = getTaskHandler(task).buildPrompt(inputOf(task, { knowledgeDocuments }))
  expect(user).toContain('死者不复活')
})

test('every common genre has a strategy of its own', () => {
  for (const { label } of PROJECT_GENRE_OPTIONS.filter(({ group }) => group === 'common')) {
    expect(resolveProjectBootstrapPromptParts({ projectGenre: label }).strategyBlock).not.toContain('自定义题材处理')
  }
})

test.each<[AiTaskKind, object, object]>([
  ['relation-enhance', { 关系类型: '宿敌', 关系强度: '150', name: null }, { type: '宿敌', intensity: 100 }],
  ['relation-enhance', { 组织类型: '宗门', 关系类型: '宿敌', intensity: -5 }, { type: '宗门', intensity: 0 }],
  ['relation-enhance', { intensity: 0 }, { intensity: 50 }],
  ['relation-enhance', { intensity: '很强' }, { intensity: 50 }],
  ['relation-enhance', { 关系描述: '夺位' }, { description: '夺位', notes: '夺位' }],
  ['inspiration-pack', { entries: [{ title: ' ', content: '灯' }, {}] }, { entries: [{ content: '灯', tags: [] }] }],
  ['spiral-validate', {}, EMPTY_VALIDATE],
  [
    'spiral-expand',
    { outlineBeats: [{ wordTarget: 3000 }] },
    { ...EMPTY_EXPAND, outlineBeats: [expect.objectContaining({ title: '剧情节拍', wordTarget: '3000' })] },
  ],
])('%s reads %j', (task, reply, result) => {
  expect(getTaskHandler(task).normalize(JSON.stringify(reply), inputOf(task, PAIR))).toEqual(result)
})

test.each<[AiTaskKind, string]>([
  ['worldview-entry', '{"title":"只有标题"}'],
  ['relation-enhance', '{"answer":"不知道"}'],
  ['spiral-seed', '{"worldRules":[]}'],
  ['spiral-seed', '{"worldRules":["一句话"]}'],
  ['spiral-expand', '{"supportingCharacters":[{}]}'],
])('%s fails when the answer is twice %s', async (task, reply) => {
  const { channels, requests } = startTestAi(HANDLERS, [reply, reply])
  expect(await channels.invoke('generateAi', aTaskRequest(task))).toMatchObject({ success: false })
  expect(requests).toHaveLength(2)
})

test.each<[AiTaskKind, string, 'length' | 'content-filter' | 'stop', CutMark]>([
  ['inspiration-pack', '{"entries":[{"title":"灯"},{"ti', 'stop', { truncated: true }],
  ['inspiration-pack', '{"entries":[{"title":"灯"}]}', 'stop', {}],
  ['story-deep-audit', '### 审计', 'length', { truncated: true }],
  ['story-deep-audit', '### 审计', 'content-filter', { truncated: true, refusal: filterRefusal() }],
])('the result of %s says whether %s was cut', async (task, text, finishReason, mark) => {
  const { channels } = startTestAi(HANDLERS, [{ text, finishReason }])
  const { truncated, refusal }: CutMark = (await channels.invoke('generateAi', aTaskRequest(task))).result ?? {}
  expect({ truncated, refusal }).toEqual(mark)
})

test("each takes the local cloud's sample at the first try", async () => {
  const { model, cloud } = await startModelClient()
  const { channels } = startTestAi(HANDLERS, [], { model, skills: { ...startTestAi([], []).skills, buildPromptInput } })
  const results: Record<string, unknown> = {}
  for (const { name } of HANDLERS) {
    const request = aTaskRequest(name, { context: { ...PAIR, focusType: '人物动机' }, settings: {} })
    results[name] = (await channels.invoke('generateAi', request)).result
    expect(results[name], name).toBeDefined()
  }
  expect(cloud.requests.filter(({ taskType }) => taskType)).toHaveLength(HANDLERS.length)
  expect(results).toMatchObject({
    'worldview-entry': { type: '法则' },
    'relation-enhance': { intensity: 50 },
    'inspiration-pack': { entries: Array(4).fill({ type: '人物动机' }) },
    'story-deep-audit': { content: expect.stringMatching(/^### 审计概要\n\n【示例】.*### 改进建议/s) },
  })
})
