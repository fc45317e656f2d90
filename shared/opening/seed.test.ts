import { describe, expect, test } from 'vitest'
import { createProjectWorkspaceSeed } from './blank-seed'
import { createProjectWorkspaceSeedFromStoryOpening } from './opening-seed'
import { describeOpenEnds } from './references'
import type { StoryOpeningResult, WizardValues } from './types'

const NOVEL: WizardValues = {
  title: ' 潮下盐 ',
  genre: '悬疑',
  projectKind: 'novel',
  novelLength: 'long',
  premise: '',
  shouldGenerate: false,
}
const SHORT_NOVEL: WizardValues = { ...NOVEL, novelLength: 'short' }
const DRAMA: WizardValues = { ...SHORT_NOVEL, projectKind: 'short-drama' }

const item = (title: string, volumeTitle = '') => ({ volumeTitle, title, wordTarget: '', conflict: '', summary: '' })
const chapter = (title: string, outlineTitle = '', summary = '') => ({ outlineTitle, title, summary, wordTarget: '' })

function seedOf(values: WizardValues, result: Partial<StoryOpeningResult>) {
  return createProjectWorkspaceSeedFromStoryOpening(values, {
    workflowDocuments: {},
    worldviewEntries: [],
    characters: [],
    organizations: [],
    characterRelationships: [],
    outlineVolumes: [],
    outlineItems: [],
    chapters: [],
    plotThreads: [],
    ...result,
  })
}

describe('a blank project', () => {
  test.each([
    [NOVEL, ['故事开端', '预估 10万字', /长线铺垫/], ['第1章：开篇', '预估 3000字', '待补充章节摘要']],
    [
      { ...SHORT_NOVEL, premise: ' 秤砣 ' },
      ['故事开端', '预估 3万字', /^秤砣$/],
      ['第1章：开篇', '预估 2000字', '待补充章节摘要'],
    ],
    [DRAMA, ['微短剧分集', '60集', /付费卡点/], ['第1集：开篇', '1000', '待补充分集集纲']],
  ] as const)('starts with one volume and one chapter (%#)', (values, volume, [title, wordTarget, summary]) => {
    const { project, outlineVolumes, chapters } = createProjectWorkspaceSeed(values)
    expect(project.title).toBe('潮下盐')
    expect(outlineVolumes).toMatchObject([
      { title: volume[0], wordTarget: volume[1], summary: expect.stringMatching(volume[2]) },
    ])
    expect(chapters).toMatchObject([{ title, wordTarget, summary, volumeId: outlineVolumes[0]?.id, content: '' }])
  })

  test('gets a chapter for each outline item of a bootstrap instead of the starter', () => {
    const { outlineItems, chapters } = createProjectWorkspaceSeed(DRAMA, {
      outlineItems: [{ title: '第9章 退婚' }, {}],
    })
    expect(chapters.map(({ title }) => title)).toEqual(['第1集：退婚', '第2集：剧情节点'])
    expect(chapters.map(({ outlineItemId }) => outlineItemId)).toEqual(outlineItems.map(({ id }) => id))
  })
})

describe('a project from an opening', () => {
  const person = (name: string, ...tags: string[]) => ({ name, role: '', description: '', tags: ['盐场', ...tags] })
  const tie = (fromName: string, toName: string) => ({ fromName, toName, type: '', description: '', intensity: 70 })

  test('turns names and titles into ids, and tells of a relationship with a stranger', () => {
    const { seed, openEnds } = seedOf(NOVEL, {
      workflowDocuments: { findings: ' 线索 ', progress: ' ' },
      characters: [person('闻度'), person('阿汐'), person(' 闻度')],
      characterRelationships: [tie('闻度', ' 阿汐'), tie('闻度', '何鼎')],
      outlineVolumes: ['南汊', '入京'].map((title) => ({ title, wordTarget: '', summary: '' })),
      outlineItems: [item('夜航', '南汊'), { ...item('夜航', '入京'), wordTarget: '4500' }],
      chapters: [chapter('第1章：起锚', '夜航'), chapter('夜 航')],
      plotThreads: [{ title: '秤砣', description: '', openedInChapterTitle: '第1章:起锚', tags: [] }],
    })
    const [wendu, axi] = seed.characters
    const [first, second] = seed.outlineVolumes

    expect(seed.characters).toMatchObject([{ name: '闻度', tags: [{ label: '盐场' }] }, { name: '阿汐' }])
    expect(seed.characterRelationships).toMatchObject([{ fromCharacterId: wendu?.id, toCharacterId: axi?.id }])
    expect(seed.chapters).toMatchObject([
      { outlineItemId: seed.outlineItems[0]?.id, volumeId: first?.id, wordTarget: '预估 3000字' },
      { outlineItemId: seed.outlineItems[1]?.id, volumeId: second?.id, wordTarget: '4500' },
    ])
    expect(seed.plotThreads).toMatchObject([{ openedInChapterId: seed.chapters[0]?.id, status: 'open' }])
    const ownDocuments = first?.workflowDocuments.filter(({ content }) => !content.includes('待补充'))
    expect(ownDocuments).toMatchObject([{ key: 'findings', content: '线索' }])
    expect(describeOpenEnds(openEnds, 'novel')).toBe('这些关系找不到对应的人物，没有写入：闻度 → 何鼎')
  })

  test('gives a chapter the plot that it tells alone, and each part of one its own', () => {
    const plots = ['葬礼', '遗嘱', '第4-9章：出海'].map((title) => ({ ...item(title), summary: `${title}的经过。` }))
    const { seed } = seedOf(NOVEL, {
      outlineItems: plots,
      chapters: [
        ['葬礼', '那天。'],
        ['遗嘱', '上。'],
        ['遗嘱', '下。'],
        ['第4-9章：出海', '买票。'],
      ].map(([name = '', part]) => chapter(name, name, part)),
    })
    expect(seed.chapters.map(({ summary }) => summary)).toEqual(['葬礼的经过。', '上。', '下。', '买票。'])
  })

  test('has the premise word for word, also where the first volume has a summary of its own', () => {
    const overviewOf = (current_status: string) =>
      seedOf(
        { ...NOVEL, premise: ' 秤砣轻了二两。 ' },
        {
          workflowDocuments: { current_status },
          outlineVolumes: [{ title: '南汊', wordTarget: '', summary: '闻度掂出秤砣不对' }],
        },
      ).seed.outlineVolumes[0]?.workflowDocuments.find(({ key }) => key === 'current_status')?.content
    expect(overviewOf('# 概况\n盐课案')).toBe('# 项目概况\n\n秤砣轻了二两。\n\n盐课案')
    expect(overviewOf('秤砣轻了二两。盐课案')).toBe('秤砣轻了二两。盐课案')
  })

  test('knows volumes, people and chapters by their short names too', () => {
    const { seed, openEnds } = seedOf(NOVEL, {
      characters: [person('闻度', '别名：秤子'), person('顾九（船匠）')],
      characterRelationships: [tie('闻度（主角）', '顾九'), tie('顾九', '秤子')],
      outlineVolumes: ['第一卷：南汊场', '第二卷：北境风雪'].map((title) => ({ title, wordTarget: '', summary: '' })),
      outlineItems: [item('第1章：出关', '第二卷'), item('第2章：旧账', '北境'), item('第3章：雪夜', '北境风雪')],
      chapters: [chapter('第一章 出关')],
      plotThreads: [{ title: '秤砣', description: '', openedInChapterTitle: '第1章', tags: [] }],
    })
    const [first, second] = seed.outlineVolumes
    expect(seed.characterRelationships).toHaveLength(2)
    expect(seed.outlineItems.map(({ volumeId }) => volumeId)).toEqual([second?.id, first?.id, second?.id])
    expect(seed.plotThreads[0]?.openedInChapterId).toBe(seed.chapters[0]?.id)
    expect(seed.chapters[0]?.outlineItemId).toBe(seed.outlineItems[0]?.id)
    expect(openEnds).toEqual({ relationships: [], outlineItems: ['第2章：旧账'] })
  })

  test('calls people and chapters as the book does', () => {
    const names = ['谭九（老谭）', '顾九（船匠）', '沈舟（少年）', '沈舟（老年）', '林晚（掌灯人）', '护卫（甲）']
    const { seed, openEnds } = seedOf(NOVEL, {
      characters: names.map((name) => ({ name, role: '', description: '', tags: [] })),
      characterRelationships: [tie('老谭', '掌灯人'), tie('护卫', '老谭'), tie('护卫（乙）', '老谭')],
      outlineItems: [item('第3章：夜渡')],
      chapters: [chapter('夜渡', '第3章：夜渡')],
      plotThreads: [{ title: '秤砣', description: '', openedInChapterTitle: '夜渡', tags: [] }],
    })
    expect(seed.characters.map(({ name, tags }) => [name, ...tags.map(({ label }) => label)].join())).toEqual([
      '谭九,别名：老谭',
      '顾九,船匠',
      '沈舟（少年）',
      '沈舟（老年）',
      '林晚,别名：掌灯人',
      '护卫（甲）',
    ])
    expect(seed.characterRelationships).toHaveLength(2)
    expect(openEnds.relationships).toEqual(['护卫（乙） → 老谭'])
    expect(seed.chapters).toMatchObject([{ title: '第3章：夜渡' }])
    expect(seed.plotThreads[0]?.openedInChapterId).toBe(seed.chapters[0]?.id)
  })

  test.each([
    [DRAMA, '微短剧分集', '60集', ['第1集：退婚', '第2集：开篇'], '待补充分集集纲'],
    [NOVEL, '故事开端', '预估 5万字', ['章节草稿', '第2章：开篇'], '待补充章节摘要'],
    [SHORT_NOVEL, '故事开端', '预估 5万字', ['章节草稿', '第2节'], '待补充章节摘要'],
  ])('takes placeholders for missing text only in a short drama (%#)', (values, title, wordTarget, titles, summary) => {
    const { seed } = seedOf(values, {
      outlineVolumes: [{ title: '故事开端', wordTarget: '预估 5万字', summary: '' }],
      outlineItems: [item('退婚')],
      chapters: [chapter('章节草稿', '退婚', '待补充章节摘要'), chapter('')],
    })
    expect(seed.outlineVolumes).toMatchObject([{ title, wordTarget }])
    expect(seed.chapters.map((entry) => entry.title)).toEqual(titles)
    expect(seed.chapters[0]?.summary).toBe(summary)
  })

  test('can be written in even when the opening is empty', () => {
    const { outlineVolumes, chapters } = seedOf(NOVEL, {}).seed
    expect(chapters).toMatchObject([{ title: '第1章：开篇', volumeId: outlineVolumes[0]?.id }])
  })
})
