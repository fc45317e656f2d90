import { constraintsOnLine, formatProjectConstraints } from '@shared/ai/constraint-lines'
import { noteWithin } from '@shared/ai/context-budget'
import { withoutStandIns } from '@shared/stand-ins/texts'
import { expect, test } from 'vitest'
import {
  formatCharacterRelationships,
  formatCharacters,
  formatOrganizationMemberships,
  formatOrganizations,
} from './cast'
import { formatProjectSkillsContext } from './references'
import {
  formatCurrentOutlineItem,
  formatOutlineChapterSplit,
  formatOutlineItems,
  formatPreviousChapterHandoff,
  formatRecentMessages,
  formatWaitingEdits,
  workflowDocumentBlocks,
} from './story'

test.each([
  [{ id: 'c1', name: '林晚' }, '姓名：林晚；功能位：未标注；人设：未填写'],
  [
    { name: '周总', role: '对手', description: '职场反派', tags: [{ label: '嘴贫' }, '', '旧识'] },
    '姓名：周总；功能位：对手；人设：职场反派；标签：嘴贫、旧识；声线：未显式填写，保守推断为句子短、压迫感强，少解释，多命令和威胁；反应快，常有轻巧的打断和反差式吐槽',
  ],
  [
    { name: '豆豆', description: '怕冷，受尽冷眼，被继母压迫长大，性子软，常照顾母亲' },
    '姓名：豆豆；功能位：未标注；人设：怕冷，受尽冷眼，被继母压迫长大，性子软，常照顾母亲',
  ],
  [
    { name: '周总', description: '反派', catchphrase: '不急', ageProfile: { lifeStage: 'young-adult' } },
    '姓名：周总；功能位：未标注；人设：反派；当前年龄：青年；声线：不急',
  ],
  [
    { name: '沈昭', formerNames: ['林晚'] },
    '姓名：沈昭；曾用名：林晚（别处用作此人姓名的，一律改写为“沈昭”；只是泛称，或剧情有意隐去身份的，照旧）；功能位：未标注；人设：未填写',
  ],
])('a character line: %j', (character, line) => {
  expect(formatCharacters([character])).toBe(line)
})

test('nobody is told of what the author has yet to write', () => {
  const organization = { name: '影卫', type: '密探', description: '隐秘。', motto: '待补充组织口号' }
  const untyped = { name: '血影门', type: '中立势力', description: '专杀朝廷命官。' }
  expect(formatOrganizations(withoutStandIns([organization, untyped]))).toBe(
    '影卫 / 密探：隐秘。\n血影门：专杀朝廷命官。',
  )
  expect(withoutStandIns({ title: '中立势力' })).toEqual({ title: '中立势力' })
  const character = { name: '秦九', role: '待设定', description: '刀客', tags: [{ label: '待完善' }] }
  expect(formatCharacters(withoutStandIns([character]))).toBe('姓名：秦九；功能位：未标注；人设：刀客')
})

test.each([
  [0, '0 1 2 3 4 5'],
  [5, '2 3 4 5 6 7'],
  [8, '3 4 5 6 7 8'],
  [undefined, '0 1 2 3 4 5'],
])('of nine outline items those around item %s are shown', (current, shown) => {
  const items = Array.from({ length: 9 }, (_, index) => ({ title: String(index), isCurrent: index === current }))
  expect(formatOutlineItems(items).match(/\d/g)?.join(' ')).toBe(shown)
})

test('ties show names where the ids are known', () => {
  const people = [{ id: 'a', name: '林晚' }]
  const relation = { fromCharacterId: 'a', toCharacterId: 'gone', type: '债主', description: '欠三万', intensity: 80 }
  const membership = { characterId: 'a', organizationId: 'o', role: '掌柜', notes: '挂名' }
  expect(formatCharacterRelationships([relation], people)).toBe('林晚 -> gone / 债主：欠三万（强度 80）')
  expect(formatOrganizationMemberships([membership], [{ id: 'o', name: '面馆' }], people)).toBe(
    '林晚 属于 面馆 / 身份：掌柜 / 备注：挂名',
  )
})

test('records without substance show nothing, and odd numbers read as 1', () => {
  expect(formatCurrentOutlineItem({ wordTarget: '3000' })).toBe('')
  expect(formatPreviousChapterHandoff({ title: '第一章', endingText: ' ' })).toBe('')
  expect(formatOutlineChapterSplit(null)).toBe('')
  const toldOfRest = [1, 2].map((currentPart) =>
    /后面的同纲段/.test(formatOutlineChapterSplit({ currentPart, totalParts: 2 })),
  )
  expect(toldOfRest).toEqual([true, false])
  expect(formatOutlineChapterSplit({ currentPart: 'x', totalParts: 0 })).toMatch(
    /^当前是同一大纲下的第 1 \/ 1 段。\n前面还没有同纲段/,
  )
})

test('an invalid skill frees its place, an empty workflow document does not', () => {
  const nine = Array.from({ length: 9 }, (_, at) => ({ id: `s${at}`, name: `n${at}`, content: at ? `文${at}` : ' ' }))
  expect(formatProjectSkillsContext(nine)).toContain('项目 Skill 8：n8\n内容摘录：\n文8')
  expect(workflowDocumentBlocks('资料', { workflowDocuments: nine })).toMatch(
    /^说法不一致时.*\n\n资料：\n【流程文档】\n文1\n\n.*文7$/s,
  )
})

test('of long notes the newest part is told too, and what is left out is named', () => {
  const hooks = Array.from({ length: 900 }, (_, at) => `- 钩子${at + 1}：${'悬'.repeat(20)}`).join('\n')
  const told = workflowDocumentBlocks('资料', {
    workflowDocuments: [
      { title: '伏笔悬念', content: hooks },
      { title: '设定', content: '雾港' },
    ],
  })
  expect(told).toMatch(/- 钩子1：悬+\n(?:- 钩子\d+：悬{20}\n)+\n（中间约 \d+ 字没有列出）\n\n- 钩子/)
  expect(told).toMatch(/- 钩子900：悬+\n\n【设定】\n雾港$/)
  const cutTwice = workflowDocumentBlocks(
    '资料',
    { workflowDocuments: [{ title: '伏笔悬念', content: noteWithin(hooks, 4000) }] },
    { characters: 3000 },
  )
  expect(Number(/中间约 (\d+) 字/.exec(cutTwice)?.[1])).toBeGreaterThan(hooks.length - 3200)
})

test('every locked constraint is told, however many there are, and a long one costs no other', () => {
  const rule = (title: string, content: string, locked = true) => ({ title, content, metadata: { locked, weight: '' } })
  const rules = Array.from({ length: 60 }, (_, at) => rule(`铁律${at}`, `她左手有疤${at}。`))
  const told = formatProjectConstraints(
    [rule('长', '字'.repeat(30_000)), rule('偏好', '甜', false), ...rules],
    'tagged',
  )
  expect(told.match(/左手有疤\d+。/g)).toHaveLength(60)
  expect(told.length).toBeLessThan(20_000)
  const onSmallLine = constraintsOnLine([rule('长', '字'.repeat(30_000)), ...rules], 32_000)
  for (const small of [formatProjectConstraints(onSmallLine, 'tagged'), constraintsOnLine(told, 32_000)]) {
    expect(small.match(/左手有疤\d+。/g)).toHaveLength(60)
    expect(small.length).toBeLessThan(8000)
  }
})

test.each([
  [
    'tagged',
    '【参考】口味（important / unlocked）：偏甜\n【硬约束】身世（全书 / core / unlocked）：孤儿\n【硬约束】结局（locked）：团圆',
  ],
  [
    'chapter-assistant',
    '【参考】口味（important / unlocked）：\n【硬约束】身世（全书 / core / unlocked）：孤儿\n【硬约束】结局（locked）：团圆',
  ],
  ['global-assistant', '口味 / important / unlocked：\n身世 / 全书 / core / unlocked：孤儿\n结局 / locked：团圆'],
  [
    'first-draft',
    '【硬约束：必须遵守，不得覆盖】\n身世（全书 / core / unlocked）：孤儿\n结局（locked）：团圆\n\n【参考约束：优先吸收，允许按剧情取舍】\n口味（important / unlocked）：偏甜',
  ],
] as const)('constraints for %s', (variant, text) => {
  const constraints = [
    { title: '口味', content: '', summary: '偏甜', metadata: { weight: 'important', locked: false } },
    { title: '身世', content: '孤儿', metadata: { scope: '全书', weight: 'core', locked: false } },
    { title: '结局', content: '团圆' },
  ]
  expect(formatProjectConstraints(constraints, variant)).toBe(text)
})

test('a conversation binds nobody, and what was said of another chapter names it', () => {
  const said = { role: 'user', content: '本章不写林晚' }
  expect(formatRecentMessages([])).toBe('')
  expect(formatRecentMessages([said])).toMatch(/^助理说过的.*为准。\n作者：本章不写林晚$/)
  expect(formatRecentMessages([{ ...said, saidIn: '雨夜' }])).toMatch(/都指那里。\n作者（在《雨夜》里）：本章不写林晚$/)
})

test('waiting edits are told as the paragraphs that they would write', () => {
  const body = '<p>雨停了。</p><p>船夫没有抬头。</p>'
  const edits = [
    { oldContent: body, newContent: body.replace('雨停了', '雨还在下') },
    { oldContent: body, newContent: `${body}<p>灯亮了。</p><p>有人敲门。</p>` },
    { oldContent: '', newContent: '<p>开船。</p>' },
  ]
  expect(formatWaitingEdits(edits)).toBe('雨还在下。\n\n灯亮了。\n有人敲门。\n\n开船。')
})
