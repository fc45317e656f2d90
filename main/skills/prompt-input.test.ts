import type { RetrievedKnowledgeItem } from '@shared/ai/types'
import { resolveCapabilities } from '@shared/skills/capabilities'
import type { PromptCapabilityId, SkillTask } from '@shared/skills/types'
import { expect, it } from 'vitest'
import { buildPromptInput } from './prompt-input'

function inputFor(task: string, context: SkillTask['context'] = {}, usedKnowledge: RetrievedKnowledgeItem[] = []) {
  return buildPromptInput({ task, context }, [], { usedKnowledge }, { defaultCapabilities: ['versioning'] })
}

function item(sourceType: RetrievedKnowledgeItem['sourceType'], sourceLabel: string): RetrievedKnowledgeItem {
  return { documentId: 'd', title: '题', sourceType, sourceLabel, snippet: '摘', keywords: [] }
}

it.each<[PromptCapabilityId[], SkillTask['context'], string[]]>([
  [[], { chapterTitle: '一', characters: [{}] }, ['settings', 'characters', 'chapters']],
  [['outline', 'analysis'], { outlineItems: [{}], stageId: '' }, ['outline', 'analysis', 'workflow']],
  [['analysis'], { writingStyleLabel: ' ', projectSkills: [], worldviewTitles: [], characters: 3 }, ['analysis']],
  [
    ['analysis'],
    { currentOutlineItem: null, writingStylePrompt: '冷峻', projectSkills: [{}] },
    ['analysis', 'outline', 'writing-style', 'project-skills'],
  ],
])('adds to %j what %j implies', (defaults, context, ids) => {
  expect(resolveCapabilities(context, defaults)).toEqual(ids)
})

it('names the task in the preamble, and all specialties of a range review alike', () => {
  expect(inputFor('chapter-memo').capabilityPreamble).toEqual({
    system: expect.stringMatching(
      /工作。\n本次任务类型：chapter-memo。\n本次任务相关的已实现功能模块：\n- 版本与回写：可以.*。$/,
    ),
    user: '当前任务必须遵守以下功能适配规则：\n- 版本与回写：输出应尽量适配软件现有回写方式。',
  })
  expect(inputFor('short-drama-review-story-contract').capabilityPreamble.system).toContain(
    '本次任务类型：short-drama-review-range-specialty。',
  )
})

it('shows project memory before references, counting all and showing five', () => {
  const facts = Array(7).fill({ ...item('canon-fact', '设定'), keywords: ['剑', '雨'] })
  const { knowledgeBlock } = inputFor('outline-item', {}, [item('reference-chunk', '主文风参考'), ...facts])
  expect(knowledgeBlock).toMatch(
    /^项目记忆（7 条）：\n\n用法说明：.+\n{4}【项目记忆 1】题\n· 类型：项目 canon\n· 来源：设定\n· 关键词：剑、雨\n内容：\n摘\n\n【项目记忆 2】/,
  )
  expect(knowledgeBlock).toMatch(
    /【项目记忆 5】[^【]+\n\n参考资料（1 条）：[^【]+【参考资料 1】题\n· 类型：拆书分块\/原文\n/,
  )
})

it.each([
  ['chapter-first-draft', 'novel', true],
  ['chapter-assistant', 'novel', true],
  ['chapter-assistant', 'short-drama', false],
  ['outline-item', 'short-drama', true],
  ['short-drama-episode-draft', 'short-drama', false],
  ['short-drama-review-continuity-ledger', 'short-drama', false],
])('%s in a %s project sees the beat pool: %s', (task, projectKind, sees) => {
  const { knowledgeBlock } = inputFor(task, { projectKind }, [item('reference-beat-unit', '桥段池参考 · 某书')])
  expect(knowledgeBlock).toEqual(sees ? expect.stringContaining('某书') : '')
})
