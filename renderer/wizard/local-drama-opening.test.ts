import { startStore } from '@renderer/testing/store-fixture'
import { createProjectWorkspaceSeed } from '@shared/opening/blank-seed'
import { mergeStoryOpening } from '@shared/opening/merge-opening'
import { createProjectWorkspaceSeedFromStoryOpening } from '@shared/opening/opening-seed'
import { readOpeningStageDraft } from '@shared/opening/stage-draft'
import { writtenText } from '@shared/stand-ins/texts'
import { aWorkspace } from '@shared/testing/builders'
import { asRecord } from '@shared/values'
import { expect, test, vi } from 'vitest'
import { ref } from 'vue'
import { extractOutlineItemsFromMarkdown, normalizeEpisodeTitle } from './drama-patches'
import { buildWizardValues, createWizardForm } from './form'
import { buildLocalShortDramaOpeningResult } from './local-drama-opening'
import { applyStageResult, CAST_STAGE, createOpeningStages } from './opening-stages'
import { createProjectCreation } from './project-creation'
import { reviseSettled } from './revise-settled'

function build(patches: Record<string, Record<string, unknown>>, draftMarkdown = '', isCut = false) {
  const stages = Object.entries(patches).map(([id, structuredPatch]) => ({
    id,
    title: id,
    draftMarkdown,
    structuredPatch,
    isCut,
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
  const loose = '## 第 1 集：开端\n退婚\n## 第2集《夜查》\n承接 第1集：账本\n## 第3集｜真相\n船沉了\n## 第4集\n灯灭'
  expect(extractOutlineItemsFromMarkdown(loose).map(({ title }) => title)).toEqual([
    '第1集：开端',
    '第2集：夜查',
    '第3集：真相',
    '第4集：剧情节点',
  ])
  const leftOut = '## 第1集：开端\n退婚\n## 第2集：夜查\n（同上，略）\n## 第3集：真相\n船沉了\n（第4-80集略）'
  expect(extractOutlineItemsFromMarkdown(leftOut).map(({ title, summary }) => [title, writtenText(summary)])).toEqual([
    ['第1集：开端', '退婚'],
    ['第2集：夜查', ''],
    ['第3集：真相', '船沉了'],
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
    characterRelationships: [{ toName: '沈砚', intensity: 70, description: '' }],
    worldviewEntries: [{ content: '沈家酱园' }, { content: '- 第1集: 退婚' }],
    plotThreads: [{ openedInChapterTitle: '' }],
    outlineItems: [],
    chapters: [],
  })
})

test('the draft of the plan is told once', () => {
  const [plan, draft] = [{ storyPackage: '沈家酱园', wholeSeriesStageOutline: '前十集退婚' }, '方案全文']
  const { task_plan, novel_setting } = build({ 'drama-plan': plan }, draft).workflowDocuments
  expect(task_plan).toContain(draft)
  expect(novel_setting).toBe('# 短剧世界与规则\n\n沈家酱园\n\n前十集退婚')
  expect(build({ 'drama-plan': {} }, draft).workflowDocuments.novel_setting).toContain(draft)
})

test('the plan alone tells the episodes, unless it lacks them', () => {
  const hooksOf = (draft: string) => build({ 'drama-outline': {} }, draft).workflowDocuments.pending_hooks
  expect(hooksOf('## 第1集：雨夜\n当众退婚')).toBe('# 钩子与付费卡点')
  expect(hooksOf('先退婚，再夜查。')).toContain('先退婚，再夜查。')
})

test('listed episodes are numbered in their order', () => {
  const result = build({ 'drama-outline': { episodes: [{ title: '退婚' }, {}, { summary: '夜查账本' }] } })
  expect(result.chapters).toMatchObject([
    { title: '第1集：退婚', summary: '待补充分集集纲。' },
    { title: '第2集：剧情节点', summary: '夜查账本' },
  ])
  expect(result.workflowDocuments.progress).toMatch(/- 已写入 2 条分集集纲。$/)
})

test('what a list leaves out or tells otherwise is as the draft has it', () => {
  const draft = ['雨夜', '旧账（付费卡点）', '真相']
    .map((name, index) => `## 第${index + 1}集：${name}\n剧情${index}`)
    .join('\n')
  const episodeOutlines = [
    { title: '旧账', summary: '列出的剧情' },
    { title: '第3集：船票', summary: '改掉了' },
  ]
  const { outlineItems } = build({ 'drama-outline': { episodeOutlines } }, draft)
  expect(outlineItems).toMatchObject([
    { title: '第1集：雨夜', summary: '剧情0' },
    { title: '第2集：旧账', summary: '列出的剧情' },
    { title: '第3集：真相', summary: '剧情2' },
  ])
  const unnamed = build({ 'drama-outline': { episodeOutlines } }, '## 第1集\n草案\n## 第2集\n草案')
  expect(unnamed.outlineItems).toMatchObject([
    { title: '第1集：旧账', summary: '列出的剧情' },
    { title: '第2集：剧情节点', summary: '草案' },
    { title: '第3集：船票', summary: '改掉了' },
  ])
})

test.each([
  [
    'a table',
    '| 集数 | 集名 | 主事件 |\n|---|---|---|\n| 第1集 | 雨夜 | 退婚 |\n| 第2集 | 旧账 | 夜查 |\n\n## 参考落实\n无',
  ],
  ['a line each', '- 第1集：雨夜——退婚\n- 第2集：旧账——夜查\n\n## 参考落实\n无'],
  ['dots', '### 第 1 集 · 雨夜\n退婚\n### 第 2 集 · 「旧账」\n夜查'],
])('a draft that tells its episodes in %s gives all of them, listed or not', (_, draft) => {
  const episodeOutlines = [
    { title: '第1集：雨夜', summary: '退婚' },
    { title: '第2集：旧账', summary: '夜查' },
  ]
  for (const patch of [{ episodeOutlines }, {}])
    expect(build({ 'drama-outline': patch }, draft).outlineItems).toMatchObject(episodeOutlines)
})

test.each(['林晚——酱园少东家', '林晚 / 女主', '林晚，女主', '“林晚”', '林晚【女主】'])(
  'the heading 角色：%s is about one person, listed or not',
  (heading) => {
    const draft = `## 角色：${heading}\n拿回酱园\n## 角色：林晚的母亲\n病重`
    const people = [{ name: '林晚' }, { name: '林晚的母亲' }]
    for (const characters of [people, people.slice(0, 1), []])
      expect(build({ 'drama-characters': { characters } }, draft).characters).toMatchObject(people)
  },
)

test('an answer that was cut in its list still gives everybody of its draft', () => {
  const draft = '## 角色：林晚（主角）\n### 欲望\n拿回酱园\n## 角色：老高\n掌柜，知道账本在哪\n## 参考落实\n无'
  const characters = [
    { name: '林晚', role: '女主', description: '酱园少东家' },
    { name: '老高', description: '掌柜' },
  ]
  expect(build({ 'drama-characters': { characters } }, draft, true).characters).toMatchObject([
    { name: '林晚', role: '女主', description: '酱园少东家' },
    { name: '老高', description: '掌柜，知道账本在哪' },
  ])
  expect(build({ 'drama-characters': {} }, draft).characters).toMatchObject([
    { name: '林晚', role: '主角', description: '### 欲望\n拿回酱园' },
    { name: '老高' },
  ])
  const unmarked = `${draft.replaceAll('角色：', '')}\n老高怕林晚。`
  expect(
    build({ 'drama-characters': { characters: characters.slice(0, 1) } }, unmarked, true).characters,
  ).toMatchObject([{ name: '林晚' }, { name: '老高' }])
})

test.each([
  ['only its changes', []],
  ['somebody as he was beside them', ['林晚']],
])('a revision that lists %s keeps whom its draft still tells', (_, repeated) => {
  const person = (name: string, description = '') => ({ name, description })
  const settled = {
    coreRules: ['账不过夜'],
    characters: [person('林晚'), person('老高'), person('沈砚'), person('周屿')],
  }
  const revised = { characters: [...repeated.map((name) => person(name)), person('沈砚', '改成账房'), person('陈默')] }
  const draft = '## 角色：林晚\n老高的戏份并入陈默。\n**沈砚**：账房\n- 陈默\n1. 周屿（盟友）'
  const { characters, coreRules } = asRecord(reviseSettled(settled, revised, draft))
  const told = [person('林晚'), person('周屿'), person('沈砚', '改成账房'), person('陈默')]
  expect(characters).toHaveLength(told.length)
  expect(characters).toEqual(expect.arrayContaining(told))
  expect(coreRules).toEqual(['账不过夜'])
})

test.each([
  ['whole', ['周屿', '林昭', '陈默']],
  ['of the changes', ['林昭', '陈默']],
])('whoever was deleted or renamed does not come back by a note, in a list that is %s', (_, listed) => {
  const stage = createOpeningStages('short-drama').find(({ id }) => id === CAST_STAGE)!
  const person = (name: string) => ({ name, description: name === '陈默' ? '掌柜的戏并到他身上' : '' })
  const answer = (draftMarkdown: string, names: string[], stages: object) =>
    applyStageResult(
      stage,
      readOpeningStageDraft({ draftMarkdown, structuredPatch: { characters: names.map(person), stages } }),
      { isRevision: true, isCut: false, basis: '' },
    )
  answer('1. 林晚：女主\n2. 老高：掌柜\n3. 周屿：盟友', ['林晚', '老高', '周屿'], { 一: '退婚', 二: '夜查' })
  answer('- 林晚 → 林昭\n- 老高：已删除，戏份并入陈默\n2. 周屿：盟友', listed, { 一: '退婚', 终: '真相' })
  const { characters, stages } = asRecord(stage.structuredPatch)
  expect(characters).toEqual(['周屿', '林昭', '陈默'].map(person))
  expect(stages).toEqual({ 一: '退婚', 终: '真相' })
})

test('whoever is revised keeps the relationships that the revision does not list', () => {
  const stage = createOpeningStages('short-drama').find(({ id }) => id === CAST_STAGE)!
  const made = { isRevision: true, isCut: false, basis: '' }
  const answer = (draftMarkdown: string, structuredPatch: object) =>
    applyStageResult(stage, readOpeningStageDraft({ draftMarkdown, structuredPatch }), made)
  const characterRelationships = ['沈砚', '老高'].map((toName) => ({ fromName: '林晚', toName, type: '旧识' }))
  const characters = ['林晚', '沈砚', '老高'].map((name) => ({ name }))
  answer('- 林晚\n- 沈砚：东家\n- 老高', { characters, characterRelationships })
  answer('- 林晚\n- 沈砚：账房\n- 老高：已删除', { characters: [{ name: '沈砚', description: '改成账房' }] })
  expect(asRecord(stage.structuredPatch).characterRelationships).toEqual(characterRelationships.slice(0, 1))
})

test('a revision keeps the episodes that its draft still tells, however it sets them', () => {
  const told = ['第1集：雨夜', '第2集：旧账', '第3集：船票'].map((title) => ({ title, summary: '原来的剧情' }))
  const settled = { episodeOutlines: [...told, { title: '第4集：删去', summary: '' }] }
  const revised = { episodeOutlines: [{ title: '第5集：真相', summary: '新的剧情' }] }
  const draft = '| 第1集 | 雨夜 | 退婚 |\n## 第2集《旧账》\n### 第 3 集 · 船票\n## 第5集：真相'
  expect(reviseSettled(settled, revised, draft)).toEqual({ episodeOutlines: [...told, ...revised.episodeOutlines] })
})

const episodes = (told: string, ...names: string[]) =>
  names.map((name, at) => ({ title: `第${at + 1}集：${name}`, summary: `${name}${told}` }))

// The names of the episodes before and after, which of them the revision lists, and what is told of each in the end.
test.each([
  ['shortened', '雨夜 旧账 信 对质 背叛 大结局', '雨夜 旧账 对质 大结局', '1234', '新新新新'],
  ['shortened, with only its changes', '雨夜 旧账 信 对质 大结局', '雨夜 旧账 对质 大结局', '34', '旧旧新新'],
  ['put in another order', '雨夜 对质 背叛', '雨夜 背叛 对质', '123', '新新新'],
  ['lengthened', '雨夜 旧账 对质', '雨夜 码头 旧账 对质', '2', '旧新旧旧'],
  ['changed where two have one name', '雨夜 对质 信 对质', '雨夜 对质 信 对质', '2', '旧新旧旧'],
  ['changed where the draft sets no comma', '雨夜，渡口 对质', '雨夜渡口 对质', '2', '旧新'],
])('a list of episodes that was %s tells the revised ones', (_, before, after, listed, told) => {
  const names = after.split(' ')
  const revised = episodes('新', ...names)
  const draft = revised.map(({ title }) => `### ${title}\n一句话`).join('\n\n')
  const patch = reviseSettled(
    { episodeOutlines: episodes('旧', ...before.split(' ')) },
    { episodeOutlines: revised.filter((_episode, at) => listed.includes(String(at + 1))) },
    draft,
  )
  const { outlineItems } = build({ 'drama-outline': asRecord(patch) }, draft)
  expect(outlineItems.map(({ title, summary }) => [title[1], summary.at(-1)].join(''))).toEqual(
    names.map((_name, at) => `${at + 1}${told[at]}`),
  )
})

test('a revised episode is told anew, also where only the first list had numbers', () => {
  const draft = '### 第1集：雨夜\n一句话\n### 第2集：对质\n一句话'
  const revised = { episodeOutlines: [{ title: '对质', summary: '新' }] }
  const patch = asRecord(reviseSettled({ episodeOutlines: episodes('旧', '雨夜', '对质') }, revised, draft))
  expect(build({ 'drama-outline': patch }, draft).outlineItems).toMatchObject([
    { summary: '雨夜旧' },
    { summary: '新' },
  ])
})

test('an episode that is listed by its number, or with another comma, keeps its outline', () => {
  const episodeOutlines = [
    { title: '第1集', summary: '退婚', conflict: '婚书' },
    { title: '第2集：旧账，新仇', summary: '夜查' },
  ]
  const draft = '### 第1集：雨夜\n一句话\n### 第2集：旧账 新仇\n一句话'
  expect(build({ 'drama-outline': { episodeOutlines } }, draft).outlineItems).toMatchObject([
    { title: '第1集：雨夜', summary: '退婚', conflict: '婚书' },
    { title: '第2集：旧账，新仇', summary: '夜查' },
  ])
})

test.each([
  ['short-drama', '抖音'],
  ['novel', ''],
] as const)('a %s is planned for the platform "%s"', (projectKind, expected) => {
  const values = buildWizardValues({ ...createWizardForm(), projectKind, dramaPlatform: '抖音' })
  expect(createProjectWorkspaceSeed(values).project.targetPlatform).toBe(expected)
})

test.each([
  ['1分钟以内', '600'],
  ['1-2分钟', '1000'],
  ['3-5分钟', '1800'],
])('an episode of %s has %s characters, also where it is planned later', (dramaEpisodeDuration, expected) => {
  const values = buildWizardValues({ ...createWizardForm(), projectKind: 'short-drama', dramaEpisodeDuration })
  const opening = (title: string) => build({ 'drama-outline': { episodeOutlines: [{ title, summary: title }] } })
  const { seed } = createProjectWorkspaceSeedFromStoryOpening(values, opening('第1集：退婚'))
  const held = { ...aWorkspace(), ...seed }
  const context = { projectKind: 'short-drama', storedCharacterCount: () => 0 } as const
  const { workspace } = mergeStoryOpening(held, opening('第2集：夜查'), context, held.outlineVolumes[0]!.id)
  expect(workspace.outlineItems.map(({ wordTarget }) => wordTarget)).toEqual([expected, expected])
})

test('what the author has chosen stands in the constraint alone, where he can change it', async () => {
  const { store } = await startStore()
  const form = ref({
    ...createWizardForm(),
    ...({ projectKind: 'short-drama', dramaAudience: '中老年', dramaEnding: '悲剧' } as const),
    dramaProductionScale: '只有两个室内景',
  })
  const message = { info: vi.fn(), success: vi.fn(), warning: vi.fn(), error: vi.fn() }
  const creation = createProjectCreation(form, store, message)
  creation.createFromDramaStages('new', [])
  expect(store.knowledgeDocuments.map(({ title, content }) => [title, content])).toEqual([
    ['短剧规格', '受众：中老年\n结局：悲剧\n制作约束：只有两个室内景'],
  ])
  const documents = JSON.stringify(store.outlineVolumes)
  expect(documents).not.toMatch(/中老年|室内景|题材：/)
})
