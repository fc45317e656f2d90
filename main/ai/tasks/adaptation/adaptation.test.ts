// The tasks that take a novel apart: what each asks in its kinds of passes, and which replies it sends back.
import { startModelClient } from '@main/ai/model/testing'
import { aTaskRequest, startTestAi } from '@main/ai/testing'
import { buildPromptInput } from '@main/skills/prompt-input'
import type { AiTaskKind } from '@shared/ai/task-kinds'
import type { AiTaskContext } from '@shared/ai/types'
import { asRecord } from '@shared/values'
import { expect, test } from 'vitest'
import { getTaskHandler } from '../registry'
import { adaptationHandlers } from './handlers'

const LEAD = 'adaptation-lead-identify'
const STAGES = 'adaptation-stage-map'
const TONE = 'adaptation-tone-profile'
const CARDS = 'adaptation-plot-cards'
const CHARACTERS = 'adaptation-character-bible'

const CHUNK = { adaptationChunkPass: true, adaptationChunkIndex: 2, adaptationChunkTotal: 5 }
const focusStage = {
  ...{ id: 'stage-3', index: 3, title: '归来', sourceChapterStart: 12, sourceChapterEnd: 30 },
  ...{ targetEpisodeStart: 21, targetEpisodeEnd: 40 },
}

const inputOf = (task: AiTaskKind, context: AiTaskContext) =>
  buildPromptInput({ task, context }, [], undefined, getTaskHandler(task))

// The task, its context, what the prompt holds in this order, and what it must not hold.
test.each<[AiTaskKind, AiTaskContext, string[], string[]]>([
  [LEAD, {}, ['参考作品：未命名作品', '章节索引：[]', '正文/分块：（未提供正文）', '<LEAD>'], []],
  [
    STAGES,
    { ...CHUNK, leadSelection: { name: '甲' } },
    ['分块 2/5', '目标集数：80', '"name":"甲"', '<STAGE>'],
    ['<TONE>', '<BOOK_UNDERSTANDING>'],
  ],
  [
    STAGES,
    { adaptationSynthesis: true, targetEpisodeCount: 100 },
    ['最终聚合', '4-5 个故事阶段', '主角确认：{}', '第1集至第100集', '<STAGE>', '<TONE>', '<BOOK_UNDERSTANDING>'],
    [],
  ],
  [
    STAGES,
    {
      focusStage,
      stages: [{ id: 'stage-2', endState: '被逐出师门' }, focusStage, { id: 'stage-4', goal: '夺回渡口' }],
    },
    ['完整原文扫描', '阶段 3“归来”，只返回这一个阶段', '被逐出师门', '夺回渡口', '保持第21集至第40集'],
    ['4-5 个故事阶段', '首尾相接', '<TONE>', '<BOOK_UNDERSTANDING>'],
  ],
  [TONE, { ...CHUNK, stages: [focusStage] }, ['分块 2/5', '"title":"归来"', '<TONE>'], ['<STAGE>']],
  [
    CARDS,
    { focusStage, leadSelection: { name: '甲' }, coverageGaps: [{ start: 14, end: 16 }] },
    ['第12章至第30章', '{"start":14,"end":16}', '唯一主角视角：甲', '全书基调记忆：null', 'STAGE_ID: stage-3'],
    [],
  ],
  [
    CARDS,
    {
      focusStage,
      focusCard: { title: '退婚', sourceChapterStart: 14, sourceChapterEnd: 16, userNote: '让她先开口' },
    },
    ['只重写剧情卡“退婚”', '章节范围仍是第14章至第16章', '让她先开口'],
    ['不要延伸到其他阶段'],
  ],
  [CARDS, {}, ['只处理输入中给出的章节范围', 'STAGE_ID: 阶段编号或标题'], ['缺口补拆']],
  [CHARACTERS, { ...CHUNK, adaptationAssetSynthesis: true }, ['分块 2/5', '<RELATIONSHIP>'], ['最多补充 20 条']],
  [
    CHARACTERS,
    { adaptationAssetSynthesis: true, characterCandidates: ['甲'] },
    ['主角证据包', '候选角色名（脚本从剧情卡提取）：["甲"]', '最多补充 20 条'],
    [],
  ],
])('%s, prompt %#', (task, context, inOrder, absent) => {
  const { system, user } = getTaskHandler(task).buildPrompt(inputOf(task, context))
  let rest = `${system}\n${user}`
  for (const text of absent) expect(rest).not.toContain(text)
  expect(rest).not.toMatch(/undefined|\[object/)
  for (const text of inOrder) {
    expect(rest).toContain(text)
    rest = rest.slice(rest.indexOf(text))
  }
})

test.each([
  ['<CHARACTER>\nNAME: 甲\n</CHARACTER>', 0],
  ['没有角色', 1],
  ['{"characters":[{"name":"甲"}]}', 1],
  ['{"characters":[{"name":" "}],"relationships":[{}]}', 2],
])('a cast is sent back for what it lacks: %s', (reply, errors) => {
  const handler = getTaskHandler(CHARACTERS)
  const result = handler.normalize(reply, inputOf(CHARACTERS, {}))
  expect(handler.validate(result)).toBe(errors === 0)
  expect(handler.describeValidationErrors?.(result)).toHaveLength(errors)
})

test("every task accepts the local cloud's answer at the first try, and finds it whole", async () => {
  const { model, cloud } = await startModelClient()
  const skills = { ...startTestAi([], []).skills, buildPromptInput }
  const asked = () => cloud.requestsTo(({ taskType }) => taskType !== '').length
  const chapterManifest = [101, 102, 103, 104, 105, 106, 107, 108].map((number) => ({
    id: `chapter-${number}`,
    number,
  }))
  const sourceText = '【chapter-103｜第103章】\n雨\n\n【chapter-104｜第104章】\n停'

  async function run(task: AiTaskKind, context: AiTaskContext) {
    const ai = startTestAi(adaptationHandlers, [], { model, skills })
    const before = asked()
    await ai.startStream(aTaskRequest(task, { context: { leadSelection: { name: '甲' }, ...context }, settings: {} }))
    const end = await ai.streamEnd()
    expect(end, task).toMatchObject({ type: 'done', result: { __partial: false } })
    expect(asked() - before, task).toBe(1)
    return asRecord(asRecord(end).result)
  }

  expect(await run(LEAD, { chapterManifest })).toMatchObject({
    candidates: [{ evidenceRefs: [{ chapterNumber: 101 }] }],
  })
  expect(await run(STAGES, { chapterManifest, targetEpisodeCount: 40 })).toMatchObject({
    stages: [
      { sourceChapterStart: 101, targetEpisodeEnd: 10 },
      {},
      {},
      { sourceChapterEnd: 108, targetEpisodeEnd: 40 },
    ],
    toneProfile: { darknessLevel: 40 },
    bookUnderstanding: { majorStoryLines: [expect.stringContaining('示例')] },
  })
  expect(await run(STAGES, { chapterManifest, focusStage })).toMatchObject({
    stages: [{ title: '归来', targetEpisodeStart: 21, targetEpisodeEnd: 40 }],
  })
  expect(await run(TONE, {})).toMatchObject({ profile: { emotionalPalette: ['示例：压抑', '示例：痛快'] } })
  const beats = {
    storyBeats: [expect.any(String), expect.any(String)],
    participatingCharacterIds: ['甲', expect.any(String)],
  }
  expect(await run(CARDS, { focusStage, sourceText })).toMatchObject({
    cards: [
      { ...beats, sourceChapterStart: 103, stageId: 'stage-3', targetEpisodeStart: 21 },
      { ...beats, sourceChapterEnd: 104 },
    ],
  })
  expect(await run(CARDS, { focusStage, sourceText, coverageGaps: [{ start: 104, end: 104 }] })).toMatchObject({
    cards: [{ sourceChapterStart: 104 }],
  })
  expect(await run(CHARACTERS, { adaptationAssetSynthesis: true })).toMatchObject({
    characters: [{ name: '甲' }, {}, { mergeCandidates: ['示例盟友'], mergeConfidence: 0.7 }],
    relationships: [{ fromCharacterId: '甲', intensity: 70 }, {}],
  })
})
