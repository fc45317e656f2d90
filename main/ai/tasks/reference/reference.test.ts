// What the tasks on reference works ask, and what they make of a reply.
import { startModelClient } from '@main/ai/model/testing'
import { aTaskRequest, startTestAi } from '@main/ai/testing'
import { buildPromptInput } from '@main/skills/prompt-input'
import type { AiTaskKind } from '@shared/ai/task-kinds'
import type { AiTaskContext } from '@shared/ai/types'
import { expect, test } from 'vitest'
import { getTaskHandler } from '../registry'
import { referenceStyleAnalysisHandler, referenceStyleChunkHandler } from './style'

const SCRIPT = '1-1 日 内 渡口\n1-2 夜 外 长街\n1-3 日 内 米铺'
const projectSkills = [{ id: 'own', name: '自家拆法', content: '先看账本' }]

function promptOf(task: AiTaskKind, context: AiTaskContext, skillsBlock = '') {
  const input = buildPromptInput({ task, context }, [], undefined, getTaskHandler(task))
  const { system, user } = getTaskHandler(task).buildPrompt({ ...input, skillsBlock })
  return `${system}\n${user}`
}

// The task, its context, the mounted skills, what the prompt holds, and what it must not hold.
test.each<[AiTaskKind, AiTaskContext, string, string[], string[]]>([
  [
    'reference-style-chunk',
    { chunkText: '雨停了。', chunkTotal: 8 },
    '',
    [
      '小说拆书分块分析助手',
      '分块顺序： / 8',
      '分块局部统计：[]',
      '分块正文：\n雨停了。',
      '\n9. ',
      '"styleRules":[""]}',
    ],
    ['方法论', '\n10. '],
  ],
  [
    'reference-style-chunk',
    { chunkText: SCRIPT, requestedWorkKind: 'novel-long' },
    '[skills]',
    ['短剧剧本拆解分块分析助手', '## 剧本拆解方法论（来自当前项目已启用 skills）', '[skills]'],
    ['## 补充命中 Skills'],
  ],
  [
    'reference-style-analysis',
    { chunkSummaries: SCRIPT, projectSkills },
    '[skills]',
    ['短剧剧本拆解分析助手', '先看账本\n\n## 补充命中 Skills\n\n[skills]', '\n7. '],
    ['\n8. '],
  ],
  [
    'reference-deep-analyze',
    { referenceTitle: '长夜行' },
    '',
    ['参考作品：长夜行', '（未提供原文文本——', '（参考 system prompt 顶部的 skill 索引）'],
    ['源文件'],
  ],
  [
    'reference-deconstruct',
    { sourceText: SCRIPT, deconstructionPass: 'chunk-pass', chunkStart: 11, referenceTitle: '长夜行' },
    '',
    [
      '先加载 `short-drama-main`',
      'pass: 真实分块拆解\nchunkPassIndex: \n',
      'chunkStart: 11',
      '{"sourceForm":"screenplay","workKind":"short-drama","deconstructionMode":"full-contract","contractVersion":"screenplay-v1"}',
      'episodeMap（',
      '参考作品：长夜行',
      '  "contractStatus": "partial"',
    ],
    ['structureCounts（'],
  ],
  [
    'reference-deconstruct',
    { sourceText: '雨停了。', deconstructionMode: 'quick-style', deconstructionPass: 'whole' },
    '[skills]',
    [
      '先加载 `story-short-analyze`',
      'pass: 单次完整契约',
      '"contractStatus": "legacy"',
      '当前项目启用 skills：\n[skills]',
    ],
    [],
  ],
  [
    'reference-screenplay-deep-analyze',
    { requestedWorkKind: 'screenplay' },
    '',
    [
      '参考作品：未命名剧本',
      '路由判断：{"sourceForm":"screenplay","workKind":"screenplay"',
      '{"sourceForm":"screenplay","workKind":"short-drama"',
    ],
    [],
  ],
])('the prompt of %s, case %#', (task, context, skillsBlock, held, absent) => {
  const prompt = promptOf(task, context, skillsBlock)
  for (const text of held) expect(prompt).toContain(text)
  for (const text of [...absent, 'undefined', '[object Object]']) expect(prompt).not.toContain(text)
})

test('a style analysis has every text and every list, however loosely the model answers', () => {
  const input = buildPromptInput({ task: 'reference-style-analysis', context: {} }, [], undefined, {
    defaultCapabilities: [],
  })
  const reply = { overview: ['冷峻', '克制'], styleRules: '对峙时只写手', avoidRules: ['', '标志性桥段'], 附注: '' }
  expect(referenceStyleAnalysisHandler.normalize(JSON.stringify(reply), input)).toEqual({
    overview: '冷峻；克制',
    sentenceStyle: '',
    dialogueRatio: '',
    pacingControl: '',
    emotionExpression: '',
    narrativePerspective: '',
    styleRules: ['对峙时只写手'],
    plotOutline: '',
    reusableStylePrompt: '',
    avoidRules: ['标志性桥段'],
  })
})

test("the style tasks take the local cloud's sample at the first try", async () => {
  const { model, cloud } = await startModelClient()
  const handlers = [referenceStyleChunkHandler, referenceStyleAnalysisHandler]
  const { channels } = startTestAi(handlers, [], { model, skills: { ...startTestAi([], []).skills, buildPromptInput } })
  for (const { name } of handlers) {
    const { result } = await channels.invoke('generateAi', aTaskRequest(name, { settings: {} }))
    expect(result, name).toMatchObject({
      overview: expect.stringContaining('示例'),
      styleRules: [expect.stringContaining('示例')],
    })
  }
  expect(cloud.requests.filter(({ taskType }) => taskType)).toHaveLength(handlers.length)
})
