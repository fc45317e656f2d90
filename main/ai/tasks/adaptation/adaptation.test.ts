// The tasks that take a novel apart: what each asks in its kinds of passes, and which replies it sends back.
import { buildPromptInput } from '@main/skills/prompt-input'
import type { AiTaskKind } from '@shared/ai/task-kinds'
import type { AiTaskContext } from '@shared/ai/types'
import { expect, test } from 'vitest'
import { getTaskHandler } from '../registry'

const LEAD = 'adaptation-lead-identify'
const STAGES = 'adaptation-stage-map'
const TONE = 'adaptation-tone-profile'
const CARDS = 'adaptation-plot-cards'
const CHARACTERS = 'adaptation-character-bible'

const CHUNK = { adaptationChunkPass: true, adaptationChunkIndex: 2, adaptationChunkTotal: 5 }
const focusStage = { id: 'stage-3', index: 3, title: '归来', sourceChapterStart: 12, sourceChapterEnd: 30 }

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
  [STAGES, { focusStage }, ['完整原文扫描', '阶段 3“归来”，只返回这一个阶段'], ['4-5 个故事阶段']],
  [TONE, { ...CHUNK, stages: [focusStage] }, ['分块 2/5', '"title":"归来"', '<TONE>'], ['<STAGE>']],
  [
    CARDS,
    { focusStage, leadSelection: { name: '甲' }, coverageGaps: [{ start: 14, end: 16 }] },
    ['第12章至第30章', '{"start":14,"end":16}', '唯一主角视角：甲', '全书基调记忆：null', 'STAGE_ID: stage-3'],
    [],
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
