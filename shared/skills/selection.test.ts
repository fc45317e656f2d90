import { aSkill, aSkillCall } from '@shared/testing/skills'
import { describe, expect, it } from 'vitest'
import { isSkillAllowedForProjectKind } from './project-kind'
import {
  assertRequiredSkillsAvailable,
  assertRequiredSkillsLoaded,
  assertScriptSplitUsesAuthorizedCloudSkill,
} from './required'
import { computeScore } from './score'
import { selectSkills } from './selection'
import { collectActuallyUsedSkillIds, collectSkillKnowledgeIds } from './tool-calls'
import type { SkillDefinition, SkillExecutionPolicyInput, SkillTask } from './types'

const task = 'chapter-first-draft'
const tasks = [task]

function picked(catalogue: SkillDefinition[], request: Partial<SkillTask>, maxSkills?: number): string[] {
  return selectSkills(catalogue, { task, context: {}, ...request }, maxSkills).map(({ skill }) => skill.id)
}

function requiring(requiredSkillIds: string[], request: Partial<SkillTask> = {}): SkillTask {
  return { task, context: {}, skillExecutionPolicy: { mode: 'required', requiredSkillIds }, ...request }
}

it('scores task, stage, triggers, narrative, length and priority', () => {
  const triggers = ['剑', '一一', '二二', '三三', '四四', '五五', 'Boss']
  const skill = aSkill('short-combat', { tasks, stages: ['draft'], triggers, priority: 10 })
  const score = (context: SkillTask['context']) => computeScore(skill, { task, context })
  const userPrompt = '一一二二三三四四五五 BOSS'
  expect(
    score({ stageId: 'draft', userPrompt, currentOutlineConflict: '雨夜厮杀', projectNovelLength: 'long' }),
  ).toEqual({ total: 21, task: 10, stage: 5, trigger: 5, narrative: 3, length: -4, priority: 2 })
  expect(score({ chapterTitle: '剑与BOSS' }).trigger).toBe(1)
  expect(computeScore(skill, { task: 'chapter-memo', context: {} }).total).toBe(0)
})

describe('selection', () => {
  it('fills the cap with the best optional skills, and never cuts a mandatory one', () => {
    const optional = [1, 2, 3, 4, 5].map((priority) => aSkill(`p${priority}`, { tasks, priority }))
    expect(picked(optional, {}, 0)).toEqual(['p5', 'p4', 'p3', 'p2'])
    const catalogue = [...optional, aSkill('must', { tasks, required: true }), aSkill('unrelated')]
    expect(picked(catalogue, {}, 2)).toEqual(['must', 'p5'])
    expect(picked(catalogue, { context: { forcedSkillIds: ['p1', ' unrelated '] } }, 2)).toEqual([
      'unrelated',
      'p1',
      'must',
    ])
  })

  const listed = (entry: object, stageId?: string) => ({ projectSkills: [{ id: 's', ...entry }], stageId })
  const forced = { forcedSkillIds: ['s'] }
  it.each<[string, SkillDefinition, SkillTask['context'], boolean]>([
    ['off by default', aSkill('s', { tasks }, { enabled: false }), {}, false],
    ['switched on by the project', aSkill('s', { tasks }, { enabled: false }), listed({}), true],
    ['switched off by the project', aSkill('s', { tasks }), listed({ enabled: false }), false],
    ['required by its manifest', aSkill('s', { tasks, required: true }), listed({ enabled: false }), true],
    [
      'required for other tasks',
      aSkill('s', { tasks: ['x'], stages: ['draft'], required: true }),
      listed({}, 'draft'),
      false,
    ],
    ['bound to another stage', aSkill('s', { tasks }), listed({ stageIds: ['outline'] }, 'draft'), false],
    ['bound, in a task without stage', aSkill('s', { tasks }), listed({ stageIds: ['outline'] }), true],
    ['explicit only', aSkill('s', { tasks, invocationMode: 'explicit-only' }), {}, false],
    ['explicit only and forced', aSkill('s', { invocationMode: 'explicit-only' }), forced, true],
    ['forced against the project kind', aSkill('s', { tasks }), { ...forced, projectKind: 'short-drama' }, true],
    ['forced but external', aSkill('s', { tasks }, { compatibility: 'external-only' }), forced, false],
  ])('a skill that is %s', (_, skill, context, mounted) => {
    expect(picked([skill], { context })).toEqual(mounted ? ['s'] : [])
  })

  it.each<[SkillExecutionPolicyInput | undefined, string[]]>([
    [undefined, ['cloud', 'own']],
    [{ mode: 'disabled' }, ['own']],
    [{ mode: 'auto' }, ['cloud', 'own']],
    [{ mode: 'auto', allowedSkillIds: [] }, ['own']],
    [{ mode: 'auto', allowedSkillIds: [' cloud'] }, ['cloud', 'own']],
  ])('the policy %j restricts cloud skills only', (skillExecutionPolicy, ids) => {
    const catalogue = [aSkill('cloud', { tasks }, { scope: 'cloud' }), aSkill('own', { tasks })]
    expect(picked(catalogue, { skillExecutionPolicy })).toEqual(ids)
  })

  it('narrows a range review and a script split to their one skill', () => {
    const review = 'short-drama-review-story-contract'
    const split = 'short-drama-script-split'
    const catalogue = ['extra', 'short-drama-main'].map((id) => aSkill(id, { tasks: [review, split] }))
    expect(picked(catalogue, { task: review })).toEqual(['short-drama-main'])
    expect(() => picked(catalogue.slice(0, 1), { task: review })).toThrow(
      '深度审阅所需的 short-drama-main Skill 不可用',
    )
    expect(picked(catalogue, requiring(['extra'], { task: split }))).toEqual(['extra'])
  })
})

it.each<[string, SkillTask['context'], string[]]>([
  ['outline-item', { projectKind: 'novel' }, ['story-long-write', 'story-short-write', 'house-style', 'general']],
  ['outline-item', { projectKind: 'short-drama' }, ['short-drama-main', 'general']],
  ['short-drama-audit', {}, ['short-drama-main']],
  ['screenplay-review', {}, ['screenplay-doctor']],
  ['reference-screenplay-deep-analyze', {}, ['short-drama-main', 'screenplay-doctor', 'general']],
  [
    'reference-deconstruct',
    { requestedWorkKind: 'novel-long', projectKind: 'short-drama' },
    ['story-long-write', 'house-style', 'screenplay-doctor', 'general'],
  ],
  ['reference-deconstruct', {}, ['story-short-write', 'house-style', 'screenplay-doctor', 'general']],
  [
    'reference-deconstruct',
    { sourceText: '1-1 日 内 渡口\n1-2 夜 外 长街\n1-3 日 内 米铺', projectKind: 'novel' },
    ['short-drama-main', 'screenplay-doctor', 'general'],
  ],
])('%s with %j admits only skills of its kind', (kind, context, ids) => {
  const catalogue = [
    ...['short-drama-main', 'story-long-write', 'story-short-write'].map((id) => aSkill(id)),
    aSkill('house-style', { category: 'polish', tasks: ['chapter-summarize'] }),
    ...['screenplay-doctor', 'general'].map((id) => aSkill(id)),
  ]
  const allowed = catalogue.filter((skill) => isSkillAllowedForProjectKind(skill, { task: kind, context }))
  expect(allowed.map(({ id }) => id)).toEqual(ids)
})

describe('required skills', () => {
  const catalogue = [
    aSkill('a'),
    aSkill('cloud', {}, { scope: 'cloud' }),
    aSkill('tool', {}, { compatibility: 'external-only', compatibilityNote: '需要浏览器' }),
  ]

  it('must be installed and usable, and switched on where the page sends a list', () => {
    const check = (id: string, projectSkills?: unknown[]) => () =>
      assertRequiredSkillsAvailable(catalogue, requiring([id], { context: { projectSkills } }))
    expect(check('a')).not.toThrow()
    expect(check('a', [{ id: 'a' }])).not.toThrow()
    expect(check('a', [{ id: 'a', enabled: false }])).toThrow('必需 Skill 尚未在当前项目启用：a')
    expect(check('gone')).toThrow('必需 Skill 尚未安装或已被云端取消授权：gone')
    expect(check('tool')).toThrow('必需 Skill 与当前 Agent Runtime 不兼容：tool（需要浏览器）')
  })

  it('are exactly one cloud skill in a script split', () => {
    const check = (ids: string[]) => () =>
      assertScriptSplitUsesAuthorizedCloudSkill(catalogue, requiring(ids, { task: 'short-drama-director-script' }))
    expect(check(['cloud', 'cloud '])).not.toThrow()
    expect(check([])).toThrow('只能选择一个主云端 Skill')
    expect(check(['cloud', 'a'])).toThrow('只能选择一个主云端 Skill')
    expect(check(['a'])).toThrow('所选 Skill 不可用')
  })

  it('must be loaded before the run does anything else', () => {
    const [a, b] = [aSkillCall('a'), aSkillCall('b')]
    const other = aSkillCall('', 'ok', 'read_chapter')
    const request = requiring(['a', 'b'])
    expect(() => assertRequiredSkillsLoaded(request, [b, a, other], [])).not.toThrow()
    expect(() => assertRequiredSkillsLoaded(request, [a, other, b], [])).toThrow('按要求加载 b，')
    expect(() => assertRequiredSkillsLoaded(request, [aSkillCall('a', 'error'), a, b], [])).toThrow('按要求加载 a、b，')
    expect(() => assertRequiredSkillsLoaded(request, [other, b], ['a'])).toThrow('按要求加载 b，')
    expect(() => assertRequiredSkillsLoaded(request, [], ['a', 'b'])).not.toThrow()
  })
})

it('tells the skills that a run reached for from those that it has read', () => {
  const all = ['a', 'b', 'c', 'd', 'e']
  const calls = [aSkillCall('c', 'ok', 'skill_glob'), aSkillCall('b', 'error'), aSkillCall(' a'), aSkillCall('foreign')]
  expect(collectActuallyUsedSkillIds(all, ['d'], calls)).toEqual(['a', 'b', 'c', 'd'])
  expect(collectSkillKnowledgeIds(all, ['d'], calls)).toEqual(['a', 'd'])
})
