import { toldDocuments } from '@shared/opening/told-documents'
import { createToComeTest } from '@shared/outline/told-documents'
import type { ProjectKind } from '@shared/projects/types'
import { aChapter, aCharacter, anOutlineItem, aVolume, aWorkspace } from '@shared/testing/builders'
import type { ProjectWorkspace } from '@shared/workspace/types'
import { expect, test } from 'vitest'
import { mergeStoryOpening } from './merge-opening'
import type { StoryOpeningResult } from './types'

function opening(...titles: string[]): StoryOpeningResult {
  return {
    workflowDocuments: { task_plan: '# 创作计划\n先写雨夜。', findings: '新的发现' },
    worldviewEntries: [{ type: '地理', title: '雾港', content: '终年有雾。' }],
    characters: ['林 晚', '周渡'].map((name) => ({ name, role: '主角', description: 'AI 的描述', tags: [] })),
    organizations: [],
    characterRelationships: ['周渡', '路人'].map((toName) => ({
      fromName: '林晚',
      toName,
      type: '旧识',
      description: '有旧账',
      intensity: 60,
    })),
    outlineVolumes: [{ title: '雾起', wordTarget: '', summary: '入港。' }],
    outlineItems: titles.map((title) => ({
      volumeTitle: '雾起',
      title,
      wordTarget: '',
      conflict: '冲突',
      summary: 'AI 的剧情',
    })),
    chapters: titles.map((title) => ({ outlineTitle: title, title, wordTarget: '', summary: 'AI 的摘要' })),
    plotThreads: [{ title: '铜铃', description: '谁埋的', openedInChapterTitle: titles.at(-1) ?? '', tags: [] }],
  }
}

const merge = (held: ProjectWorkspace, result: StoryOpeningResult, projectKind: ProjectKind = 'novel', stored = 0) =>
  mergeStoryOpening(held, result, { projectKind, storedCharacterCount: (id) => (id === 'c1' ? stored : 0) }, 'v1')

test('an opening fills blanks, keeps what the author wrote, and changes nothing the second time', () => {
  const held = aWorkspace({ characters: [aCharacter({ description: '待补充：她是养女' })], chapters: [aChapter()] })
  held.outlineVolumes[0]!.workflowDocuments[1]!.content = '# 发现\n\n凶手是船主，动机待补充'
  const result = opening('第1章：雨夜', '第2章：来信')
  const { workspace, counts } = merge(held, result)

  expect(counts).toMatchObject({ characters: 2, characterRelationships: 1, chapters: 2, workflowDocuments: 1 })
  expect(workspace.characters).toMatchObject([
    { name: '林晚', role: '主角', description: '待补充：她是养女' },
    { name: '周渡' },
  ])
  expect(workspace.outlineVolumes).toMatchObject([{ id: 'v1', title: '雾起' }])
  expect(workspace.outlineVolumes[0]?.workflowDocuments[1]?.content).toBe('# 发现\n\n凶手是船主，动机待补充')
  expect(workspace.chapters).toMatchObject(
    workspace.outlineItems.map(({ id, title }) => ({ outlineItemId: id, title })),
  )
  expect(workspace.plotThreads[0]?.openedInChapterId).toBe(workspace.chapters[1]?.id)
  expect(Object.values(merge(workspace, result).counts).filter(Boolean)).toEqual([])
  // Its author has said that the second one tells something else.
  const cut = workspace.chapters.map((chapter, at) => (at > 0 ? { ...chapter, outlineItemId: '' } : chapter))
  expect(merge({ ...workspace, chapters: cut }, result).workspace.chapters).toEqual(cut)
})

test('a plan that holds nothing but what the outline has noted is still written, once', () => {
  const held = aWorkspace()
  const notes = '## 分组补全：雾起\n- 节点1：来信\n'
  held.outlineVolumes[0]!.workflowDocuments[0]!.content = `# 创作计划\n\n${notes}`
  const { workspace } = merge(held, opening())
  expect(workspace.outlineVolumes[0]?.workflowDocuments[0]?.content).toBe(`# 创作计划\n先写雨夜。\n\n${notes}`)
  expect(merge(workspace, opening()).counts.workflowDocuments).toBe(0)
})

test.each(['第1章：开篇', '第一回 开篇'])(
  'the written %s keeps its title, and gets no second one beside it',
  (written) => {
    const held = aWorkspace({ chapters: [aChapter({ title: written })] })
    const result = opening('第2章：来信', '第1章：雨夜')
    const { workspace } = merge(held, result, 'novel', 900)
    expect(workspace.plotThreads).toMatchObject([{ openedInChapterId: 'c1' }])
    expect(workspace.chapters.map(({ title, outlineItemId }) => [title, outlineItemId])).toEqual([
      [written, workspace.outlineItems[0]?.id],
      ['第2章：来信', workspace.outlineItems[1]?.id],
    ])
    expect(merge(workspace, result, 'novel', 900).counts.chapters).toBe(0)
  },
)

test.each(['novel', 'short-drama'] as const)(
  'the outline of an imported %s is taken, also where notes of its import stand',
  (kind) => {
    const note = '从《旧稿.txt》导入，约 90 字。'
    const [first, second] = kind === 'novel' ? ['第1章 雨夜', '第2章 来信'] : ['第1集：雨夜', '第2集：来信']
    const chapters = [first, second].map((title, index) => aChapter({ id: `c${index + 1}`, title, summary: note }))
    const spoilt = anOutlineItem({ title: first, summary: note, conflict: '待补充核心冲突' })
    const { workspace } = merge(aWorkspace({ chapters, outlineItems: [spoilt] }), opening(first, second), kind, 90)
    expect(workspace.outlineItems).toMatchObject([
      { title: first, summary: 'AI 的剧情', conflict: '冲突' },
      { title: second, summary: 'AI 的剧情' },
    ])
  },
)

test('two people may have two ties, and a name may stand for a place and for a guild', () => {
  const tie = (type: string) => ({ fromName: '林晚', toName: '周渡', type, description: type, intensity: 60 })
  const { workspace } = merge(aWorkspace(), { ...opening(), characterRelationships: [tie('师徒'), tie('仇人')] })
  const guild = { type: '势力', title: '雾港', content: '收过路钱的行会。' }
  const more = { ...opening(), characterRelationships: ['师徒关系', '关系'].map(tie), worldviewEntries: [guild] }
  const again = merge(workspace, more).workspace
  expect(again.characterRelationships.map(({ type }) => type)).toEqual(['师徒', '仇人'])
  expect(again.worldviewEntries.map(({ type }) => type)).toEqual(['地理', '势力'])
})

test('new episodes are numbered on from those of the project', () => {
  const title = '第7集：重逢'
  const held = aWorkspace({
    outlineItems: [anOutlineItem({ title, conflict: '旧怨', summary: '作者的集纲' })],
    chapters: [aChapter({ title, outlineItemId: 'o1' })],
  })
  const { workspace } = merge(held, opening('第1集：重逢', '第2集：摊牌'), 'short-drama', 900)
  expect(workspace.outlineItems).toMatchObject([{ title, summary: '作者的集纲' }, { title: '第8集：摊牌' }])
  expect(workspace.chapters).toMatchObject([
    { id: 'c1' },
    { title: '第8集：摊牌', id: workspace.plotThreads[0]?.openedInChapterId },
  ])
})

test('an unwritten episode keeps the plot that the author noted', () => {
  const episode = { title: '第1集：重逢', summary: '作者的想法' }
  const { workspace } = merge(
    aWorkspace({ chapters: [aChapter(episode)] }),
    opening('第1集：摊牌', '第2集：重逢'),
    'short-drama',
  )
  expect(workspace.chapters).toMatchObject([episode, { title: '第2集：摊牌' }])
})

test('episodes of one opening stay apart, also when they have one name or none', () => {
  const titles = ['第1集', '第2集', '第3集：反击', '第4集：反击']
  const merged = merge(aWorkspace(), opening(...titles), 'short-drama').workspace
  const own = ['第1集：剧情节点', '第2集：剧情节点', '第3集：反击', '第4集：反击']
  expect(merged.outlineItems.map(({ title }) => title)).toEqual(own)
  expect(merged.chapters.map(({ title }) => title)).toEqual(own)
  expect(merge(merged, opening(...titles), 'short-drama').counts).toMatchObject({ outlineItems: 0, chapters: 0 })

  const continued = merge(merged, opening('第5集', '第3集'), 'short-drama').workspace
  expect(continued.outlineItems.slice(4).map(({ title }) => title)).toEqual(['第5集：剧情节点', '第6集：剧情节点'])
})

test('a second volume gets a prologue and a first chapter of its own', () => {
  const titles = ['序章', '第1章', '尾声']
  const first = merge(aWorkspace(), opening(...titles)).workspace
  const result = opening(...titles)
  const volume = { title: '第二卷：潮落', wordTarget: '', summary: '' }
  const second = {
    ...result,
    outlineVolumes: [volume],
    outlineItems: result.outlineItems.map((item) => ({ ...item, volumeTitle: '第二卷' })),
    plotThreads: [{ title: '船票', description: '谁的', openedInChapterTitle: '尾声', tags: [] }],
  }
  const { workspace, counts } = merge(first, second)
  expect(counts).toMatchObject({ outlineVolumes: 1, outlineItems: 3, chapters: 3 })
  const [, added] = workspace.outlineVolumes
  const chapters = workspace.chapters.filter(({ volumeId }) => volumeId === added?.id)
  expect(chapters.map(({ title }) => title)).toEqual(titles)
  expect(workspace.plotThreads.at(-1)?.openedInChapterId).toBe(chapters[2]?.id)
  expect(Object.values(merge(workspace, second).counts).filter(Boolean)).toEqual([])
})

test('a new chapter stands by its number, before the epilogue, and a prologue before all', () => {
  const titles = ['第1章', '第9章', '尾声将至', '尾声', '番外：旧灯']
  const held = merge(aWorkspace(), opening(...titles)).workspace
  const { workspace } = merge(held, opening('第10章', '第2章：來信', '尾聲', '后记', '楔子'))
  const expected = ['楔子', '第1章', '第2章：來信', '第9章', '尾声将至', '第10章', '尾声', '番外：旧灯', '后记']
  for (const list of [workspace.outlineItems, workspace.chapters])
    expect(list.map(({ title }) => title)).toEqual(expected)
})

test('the plot of a written chapter goes into its volume, whatever the answer says', () => {
  const outlineVolumes = ['雾起', '潮落'].map((title, at) => aVolume({ id: `v${at + 1}`, title }))
  const chapters = [aChapter({ title: '第9章：归航', volumeId: 'v2' })]
  const { workspace } = merge(
    aWorkspace({ outlineVolumes, chapters }),
    opening('第8章：夜渡', '第9章：归航'),
    'novel',
    900,
  )
  expect(workspace.outlineItems.map(({ volumeId }) => volumeId)).toEqual(['v1', 'v2'])
})

test('people and chapters are called as the book calls them', () => {
  const volumes = ['v1', 'v2'].map((id) => aVolume({ id, title: id }))
  const held = aWorkspace({
    characters: ['林晚（女主）', '沈舟（少年）', '李牧（少年）'].map((name) => aCharacter({ id: name, name })),
    outlineVolumes: volumes,
    chapters: [aChapter({ title: '第9章：归航', volumeId: 'v2' })],
  })
  const result = opening('第1章：夜渡')
  const [someone] = result.characters
  const names = ['林晚', '沈舟（老年）', '李牧', '李牧（老年）', '谭九（老谭）']
  result.characters = names.map((name) => ({ ...someone!, name }))
  result.characterRelationships = result.characterRelationships.slice(0, 1).map((tie) => ({ ...tie, toName: '老谭' }))
  result.outlineVolumes = []
  result.chapters[0]!.title = '夜渡'
  const { workspace, openEnds } = merge(held, result)
  expect(workspace.characters.map(({ name }) => name)).toEqual([
    '林晚（女主）',
    '沈舟（少年）',
    '李牧（少年）',
    '沈舟（老年）',
    '李牧',
    '谭九',
  ])
  expect(openEnds.relationships).toEqual([])
  expect(merge(workspace, result).counts.characters).toBe(0)
  expect(workspace.chapters.map(({ title }) => title)).toEqual(['第1章：夜渡', '第9章：归航'])
})

test('chapters that tell one outline item together all come, once', () => {
  const titles = ['第1章：登船', '第2章：江心', '第3章：上岸']
  const result = opening('夜渡')
  result.chapters = titles.map((title) => ({ outlineTitle: '夜渡', title, wordTarget: '', summary: `${title}的摘要` }))
  result.plotThreads[0]!.openedInChapterTitle = '第3章：上岸'
  const { workspace, counts } = merge(aWorkspace(), result)
  expect([counts.chapters, workspace.chapters.map(({ title }) => title)]).toEqual([3, titles])
  expect(workspace.plotThreads[0]?.openedInChapterId).toBe(workspace.chapters[2]?.id)
  expect(merge(workspace, result).counts.chapters).toBe(0)
})

test('an opening of a later volume leaves the rules of the first in force, and tells how things stand by now', () => {
  const texts = { novel_setting: '# 世界与设定\n没有穿越。', current_status: '# 项目概况\n沈舟在渡口做账房。' }
  const documentsOf = (id: string) => aVolume({ id, title: id }).workflowDocuments
  const written = documentsOf('v1').map((document) => ({
    ...document,
    content: Object.entries(texts).find(([key]) => key === document.key)?.[1] ?? document.content,
    updatedAt: '2026-03-01T08:00:00.000Z',
  }))
  const held = aWorkspace({
    outlineVolumes: [
      aVolume({ id: 'v1', title: 'v1', workflowDocuments: written }),
      aVolume({ id: 'v2', title: 'v2' }),
    ],
    chapters: ['灯船', '铜哨', '通缉'].map((name, at) =>
      aChapter({ id: name, title: `第${at + 1}章：${name}`, volumeId: at ? 'v2' : 'v1' }),
    ),
  })
  const supplement = (workspace: ProjectWorkspace, writtenTo: string, status: string) =>
    mergeStoryOpening(
      workspace,
      {
        ...opening(),
        workflowDocuments: { task_plan: '查船主。', novel_setting: '另一套规则。', current_status: status },
      },
      { projectKind: 'novel', storedCharacterCount: (id) => (id === writtenTo ? 900 : 0) },
      'v2',
    ).workspace
  const toldIn = (workspace: ProjectWorkspace, chapterId?: string) =>
    toldDocuments(workspace, undefined, 'v2', chapterId).map(({ key, content, when }) => [key, content, when])

  const first = supplement(held, '灯船', '# 项目概况\n## 处境\n沈舟上了灯船。')
  const second = supplement(first, '铜哨', '沈舟已知真凶是船主。')
  const settled = [
    ['task_plan', '查船主。', undefined],
    ['novel_setting', texts.novel_setting, undefined],
  ]
  const stateAfter = (...state: string[]) => [settled[0], ['current_status', ...state], settled[1]]
  expect(toldIn(second)).toEqual(stateAfter('沈舟已知真凶是船主。', '写到《第2章：铜哨》'))
  expect(toldIn(second, '铜哨')).toEqual(stateAfter('### 处境\n沈舟上了灯船。', '写到《第1章：灯船》'))
  const renamed = second.chapters.map((chapter) => ({ ...chapter, title: `${chapter.title}（改）` }))
  const moved = second.chapters.map((chapter, at) => ({ ...chapter, title: `第${at + 2}章：${chapter.id}` }))
  for (const chapters of [second.chapters, renamed, moved])
    expect(toldIn({ ...second, chapters }, '灯船')).toEqual(stateAfter(texts.current_status, '开书'))
  const titles = ['第1章：归来', '第2章：新章节', '第3章：新章节', '第4章：归来']
  const alike = titles.map((title) => ({ id: title, title }))
  expect(titles.filter(createToComeTest(alike, '第3章：新章节'))).toEqual(titles.slice(2))
  expect(toldIn(held)).toEqual([['current_status', texts.current_status, '2026-03-01写下这些'], settled[1]])
  expect(second.outlineVolumes[0]).toEqual(held.outlineVolumes[0])
})
