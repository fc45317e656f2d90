import { createProjectWorkspaceSeed } from '@shared/opening/blank-seed'
import { expect, test } from 'vitest'
import { extractOutlineItemsFromMarkdown, normalizeEpisodeTitle } from './drama-patches'
import { buildWizardValues, createWizardForm } from './form'
import { buildLocalShortDramaOpeningResult } from './local-drama-opening'

function build(patches: Record<string, Record<string, unknown>>) {
  const stages = Object.entries(patches).map(([id, structuredPatch]) => ({
    id,
    title: id,
    draftMarkdown: '## 第9集：草案里的一集\n正文',
    structuredPatch,
  }))
  return buildLocalShortDramaOpeningResult(stages, createWizardForm(), '未选择')
}

test.each([
  ['第3集 ： 背叛', '第5集：背叛'],
  ['Episode 2 - The Deal', '第5集：The Deal'],
  ['第3集：背叛', '第3集：背叛'],
  ['第7集 背叛', '第5集：背叛'],
  ['第一集：开端', '第5集：开端'],
  ['', '第5集：剧情节点'],
])('the fifth episode titled "%s"', (title, expected) => {
  expect(normalizeEpisodeTitle(title, 4)).toBe(expected)
})

test('a draft gives the episodes that have a body', () => {
  const draft = '参考落实\r\n## 第1集：开端\r\n- 退婚\r\n当众撕约\r\n## 第二集：空着\r\n\r\n### Episode 3. 反转\r\n真相'
  expect(extractOutlineItemsFromMarkdown(draft)).toMatchObject([
    { title: '第1集：开端', conflict: '退婚', summary: '- 退婚\n当众撕约' },
    { title: '第2集：反转' },
  ])
  const inBold = '### **第1集：开端**\n退婚\n**第2集**：夜查\n**账本**不见了'
  expect(extractOutlineItemsFromMarkdown(inBold)).toMatchObject([
    { title: '第1集：开端', summary: '退婚' },
    { title: '第2集：夜查', summary: '**账本**不见了' },
  ])
})

test('the cast is read under any of its names, once per person', () => {
  const result = build({
    'drama-plan': { decisions: { openingPacingMap: { 第1集: ['退婚'], 空: '' } }, storyPackage: '沈家酱园' },
    'drama-characters': {
      mainCharacters: [{ characterName: '林晚', 欲望: '拿回酱园' }, { role: '路人' }],
      relations: [{ from: '林晚', to: '沈砚', intensity: '80' }, { from: '林晚' }],
      decisions: { characters: [{ name: '林晚' }] },
    },
  })
  expect(result).toMatchObject({
    characters: [{ name: '林晚', role: '短剧角色', description: '- characterName: 林晚\n- 欲望: 拿回酱园' }],
    characterRelationships: [{ toName: '沈砚', intensity: 70 }],
    worldviewEntries: [{ content: '沈家酱园' }, { content: '- 第1集: 退婚' }],
    plotThreads: [{ openedInChapterTitle: '' }],
    outlineItems: [],
    chapters: [],
  })
})

test('listed episodes hold over the draft, and are numbered in their order', () => {
  const result = build({ 'drama-outline': { episodes: [{ title: '退婚' }, {}, { summary: '夜查账本' }] } })
  expect(result.chapters).toMatchObject([
    { title: '第1集：退婚', summary: '待补充分集集纲。' },
    { title: '第2集：剧情节点', summary: '夜查账本' },
  ])
  expect(result.workflowDocuments.progress).toMatch(/- 已写入 2 条分集集纲。$/)
})

test.each([
  ['short-drama', '抖音'],
  ['novel', ''],
] as const)('a %s is planned for the platform "%s"', (projectKind, expected) => {
  const values = buildWizardValues({ ...createWizardForm(), projectKind, dramaPlatform: '抖音' })
  expect(createProjectWorkspaceSeed(values).project.targetPlatform).toBe(expected)
})
