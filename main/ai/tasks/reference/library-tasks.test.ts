// The two tasks that the reference library starts by itself.
import { buildPromptInput } from '@main/skills/prompt-input'
import type { AiTaskKind } from '@shared/ai/task-kinds'
import type { AiTaskContext } from '@shared/ai/types'
import { expect, test } from 'vitest'
import { getTaskHandler } from '../registry'

const DIALOGUE = '他说：“走吧。”\n'.repeat(60)
const PLOT = 'reference-plot-deconstruct'
const STYLE = 'style-fingerprint-extract'

test.each<[AiTaskKind, AiTaskContext, string[], string[]]>([
  [
    PLOT,
    { plotGranularity: 'single', plotGroupSize: 10, unitLabel: ' ', chapterTitles: ['起', ' ', '承'] },
    [
      '节点范围：未指定',
      '拆解粒度：十章情节',
      '章节/分集标题：起、承',
      '600 到 720 字',
      '（未提供正文。）',
      '{"nodeText":""}',
    ],
    ['280 到 340'],
  ],
  [
    PLOT,
    { unitLabel: '集', chapterTitles: '起', sourceText: '雨停了。' },
    ['拆解粒度：逐集情节', '章节/分集标题：\n', '280 到 340 字', '小说/剧本片段：\n雨停了。'],
    ['600 到 720', '（未提供正文。）'],
  ],
  // Sixty lines of speech count as a screenplay, and are none in a novel.
  [
    STYLE,
    { referenceTitle: '灯船', sourceText: DIALOGUE, requestedWorkKind: 'novel-long' },
    ['### 《灯船》｜风格指纹：语言与视角', '体裁：小说', '检测格式：短剧/剧本', DIALOGUE.trim()],
    ['剧本格式与台词'],
  ],
  [STYLE, { requestedWorkKind: 'short-drama' }, ['｜风格指纹：剧本格式与台词', '（未提供原文。'], ['语言与视角']],
])('%s, case %#', (task, context, inOrder, absent) => {
  const handler = getTaskHandler(task)
  const { system, user } = handler.buildPrompt(buildPromptInput({ task, context }, [], undefined, handler))
  let rest = `${system}\n${user}`
  for (const text of [...absent, 'undefined', '[object Object]']) expect(rest).not.toContain(text)
  for (const text of inOrder) {
    expect(rest).toContain(text)
    rest = rest.slice(rest.indexOf(text))
  }
})

test.each([
  ['{"nodeText":"她追上船。\\n钥匙没了。"}', '她追上船。\n钥匙没了。'],
  ['```json\n{"nodeText":"舱底是个"哑巴"，\n不会说话。"}\n```', '舱底是个"哑巴"，\n不会说话。'],
  ['她追上船。'.repeat(20), '她追上船。'.repeat(20)],
  [`{"情节节点":"${'她追上船。'.repeat(20)}"}`, '她追上船。'.repeat(20)],
])('a plot node is taken as a model tells it, case %#', (reply, nodeText) => {
  const handler = getTaskHandler(PLOT)
  const input = buildPromptInput({ task: PLOT, context: {} }, [], undefined, handler)
  expect(handler.normalize(reply, input)).toEqual({ nodeText })
  expect(() => handler.normalize('抱歉，我无法处理这段内容。', input)).toThrow()
})
