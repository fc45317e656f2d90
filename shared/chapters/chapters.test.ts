import { buildAssetExtractionRecord } from '@shared/extraction/state'
import { aChapter, anOutlineItem, aParallelDocument, aVersion, aVolume, aWorkspace } from '@shared/testing/builders'
import { EPOCH_ISO } from '@shared/values'
import { describe, expect, it } from 'vitest'
import { normalizeChapterParallelDocument, normalizeStoryboardContinuityInput } from '../storyboard/parallel-documents'
import {
  extractShortDramaEpisodeNumber,
  normalizeShortDramaUnitTitle,
  resolveShortDramaEpisodeTitle,
  withEpisodeNumber,
} from '../text/episode-titles'
import { assertChapterContentDoesNotBecomeEmpty } from './body-guards'
import { bookOf } from './book'
import { createChapterBatchDeletionPlan } from './deletion'
import { carryHeading, isSameStory, leavingTitle, underHeadingOf, withoutTitleLine } from './heading'
import { type ChapterContext, syncOutlineItemsToChapters } from './outline-sync'
import { matchStableChapterImportIds, overwriteChaptersFromImport } from './reimport'
import type { ChapterRecord } from './types'

/** Chapters whose id starts with "cold" have text in storage only. */
const drama: ChapterContext = {
  projectKind: 'short-drama',
  storedCharacterCount: (id) => (id.startsWith('cold') ? 9 : 0),
}

describe('episode titles', () => {
  it.each([
    ['第十二章 重逢', '第12集：重逢'],
    ['Episode 3 - Return', '第3集：Return'],
    ['EP03：重逢', '第3集：重逢'],
    ['第3集·重逢', '第3集：重逢'],
    ['**第3集：重逢**', '第3集：重逢'],
    ['【第三集】重逢', '第3集：重逢'],
    ['《第3集：重逢》', '第3集：重逢'],
    ['第3集：新章节', '第3集：新章节'],
    ['第3集：', '第3集：开篇'],
    ['第三集——重逢', '第3集：重逢'],
    ['第3集团圆', '第3集：团圆'],
    ['第三十一回：守灯人', '第31集：守灯人'],
    ['第二回相见', '第7集：第二回相见'],
    ['第二节课', '第7集：第二节课'],
    ['第三集团军', '第7集：第三集团军'],
    ['《第七封信》', '第7集：《第七封信》'],
    ['张**失踪案', '第7集：张**失踪案'],
    ['新章节', '第7集：开篇'],
    ['最后的章节', '第7集：最后的章节'],
  ])('%s becomes %s and stays so wherever it moves', (title, expected) => {
    expect(normalizeShortDramaUnitTitle(title, 6, '开篇')).toBe(expected)
    expect(normalizeShortDramaUnitTitle(expected, 0, '开篇')).toBe(expected)
  })

  it.each([
    ['第3集：夜渡', '第三集', '第3集：剧情节点', '第3集'],
    ['第3集：剧情节点', '归来', '第3集：归来', '第3集：归来'],
    ['第0集：楔子', '序幕', '第0集：序幕', '第0集：序幕'],
  ])('%s, retitled %s, is %s from then on, and its text begins with %s', (former, typed, expected, heading) => {
    const title = withEpisodeNumber(typed, extractShortDramaEpisodeNumber(former))
    expect([title, normalizeShortDramaUnitTitle(title, 8, '开篇')]).toEqual([expected, expected])
    const line = leavingTitle({ title: former, content: '' })
    expect(carryHeading(`<p>${line}</p>`, former, title)).toBe(`<p>${heading}</p>`)
  })

  it('resolves a title only when its number is unambiguous', () => {
    const titles = ['第2集：乙', '第3集：丙', '第3集：丁']
    const resolved = ['第二集', '第3集', ' 第3集：丁', '乙'].map((title) =>
      resolveShortDramaEpisodeTitle(title, titles),
    )
    expect(resolved).toEqual(['第2集：乙', '', '第3集：丁', ''])
  })
})

it('knows an episode’s title however its number is written', () => {
  const bodies = ['第三集 退婚', '第3集', '第3集：新分集', '第4集：退婚', '第3集：重逢'].map(
    (line) => `<p>${line}</p><p>甲</p>`,
  )
  const left = bodies.map((body) => withoutTitleLine(body, '第3集：退婚'))
  expect(left).toEqual(['<p>甲</p>', '<p>甲</p>', '<p>甲</p>', ...bodies.slice(3)])
})

it.each([
  ['第4集：新分集', '第四集 示例剧本', '第4集：示例剧本'],
  ['第4集：新分集', '第5集：示例剧本', '第4集'],
  ['第5章：新章节', '她走了。', '第5章'],
  ['第4集：退婚', '第4集：示例剧本', '第4集：退婚'],
  ['新章节', '她走了。', '新章节'],
])('%s that begins with %s leaves as %s, which stands there once', (title, line, expected) => {
  const content = `<p>${line}</p><p>甲</p>`
  expect(leavingTitle({ title, content })).toBe(expected)
  expect(withoutTitleLine(content, expected)).toBe(expected.endsWith('剧本') ? '<p>甲</p>' : content)
})

it.each([
  ['第3集：退婚', '第4集：退婚'],
  ['第三集', '第四集'],
  ['第3集 夜渡', '第4集 夜渡'],
  ['第3集的退婚书还在桌上。', '第3集的退婚书还在桌上。'],
  ['第2集', '第2集'],
])('an episode that moves on from 第3集 and begins with %s then begins with %s', (line, expected) => {
  expect(carryHeading(`<p>${line}</p><p>甲</p>`, '第3集：退婚', '第4集：退婚')).toBe(`<p>${expected}</p><p>甲</p>`)
})

it('rebuilds a parallel document from its valid members', () => {
  const document = normalizeChapterParallelDocument({
    id: 'd',
    chapterId: 'c',
    skillId: ' shots ',
    skillScope: 'other',
    modelProtocol: 'other',
    storyboardDuration: 60,
    storyboardOptions: { duration: '45' },
    storyboardUserPrompt: ` ${'字'.repeat(5000)}`,
    storyboardContinuitySource: { chapterId: 'c0' },
    sourceChapterCharacterCount: -3,
    generatedAt: 'T1',
    stray: true,
  })
  expect(document).toStrictEqual({
    id: 'd',
    chapterId: 'c',
    kind: 'script-split',
    title: '拆分稿 · shots',
    content: '',
    skillId: 'shots',
    skillName: 'shots',
    storyboardUserPrompt: '字'.repeat(4000),
    skillScope: 'builtin',
    modelKey: '',
    sourceChapterContentHash: '',
    sourceChapterCharacterCount: 0,
    createdAt: 'T1',
    generatedAt: 'T1',
    updatedAt: 'T1',
  })
  expect(normalizeChapterParallelDocument(document)).toStrictEqual(document)
  const input = { kind: 'formal-source', chapterId: 'c', title: '', sourceHash: 'h', sourceText: '文' }
  expect(normalizeStoryboardContinuityInput(input)).toEqual(input)
  expect(normalizeStoryboardContinuityInput({ ...input, sourceText: ' ' })).toBeUndefined()
})

/** Items by their titles; chapters by theirs, with the place of the item that each tells. Those of v2 begin with a blank. */
it.each<[string, string[], [title: string, item?: number][], string[]]>([
  [
    'an inserted chapter moves what is behind it',
    ['第1章：渡口', '第2章：灯船', '第3章：归航'],
    [['第1章', 0], ['第4章：夜宴'], ['第3章', 1]],
    ['第1章：渡口', '第3章：灯船', '第5章：归航'],
  ],
  [
    'the author’s own at the end is counted, too',
    ['第1章：渡口', '第2章：灯船', '第3章：归航'],
    [['第1章', 0], ['第2章：夜宴']],
    ['第1章：渡口', '第3章：灯船', '第4章：归航'],
  ],
  [
    'the rest of the plan that its author has numbered anew stays so',
    ['第1章：渡口', '第2章：灯船', '第4章：归航', '第5章：灯塔'],
    [['第1章', 0], ['第2章：夜宴'], ['第3章', 1]],
    ['第1章：渡口', '第3章：灯船', '第4章：归航', '第5章：灯塔'],
  ],
  [
    'a moved one moves nothing',
    ['第1章', '第4章', '第2章', '第3章', '第5章'],
    [
      ['第1章', 0],
      ['第2章', 1],
      ['第3章', 2],
      ['第4章', 3],
    ],
    ['第1章', '第2章', '第3章', '第4章', '第5章'],
  ],
  [
    'an item may tell several',
    ['第1-3章', '第4-6章', '第7-9章'],
    [['第1章', 0], ['第2章', 0], ['第3章'], ['第4章', 0], ['第5章', 1]],
    ['第1-4章', '第5-7章', '第8-10章'],
  ],
  [
    'which may not all be there',
    ['第1章', '第2-11章'],
    [
      ['第1章', 0],
      ['第5章', 1],
    ],
    ['第1章', '第2-11章'],
  ],
  [
    'and under their names, but for a stand-in',
    ['第1集：来信', '第2集：灯船'],
    [
      ['第1集：收信人', 0],
      ['第2集：新分集', 1],
    ],
    ['第1集：收信人', '第2集：灯船'],
  ],
  [
    'one that its author has put in with the number of the next',
    ['第1章', '第2章：灯船', '第2章：归航', ' 第3章'],
    [['第1章', 0]],
    ['第1章', '第2章：灯船', '第3章：归航', ' 第4章'],
  ],
  [
    'a plot that was put off is no second one of a written number',
    ['第1章', '第3章：来信', '第2章：决裂', '第4章', '第5章'],
    [
      ['第1章', 0],
      ['第2章：来信', 1],
      ['第5章', 4],
    ],
    ['第1章', '第2章：来信', '第3章：决裂', '第4章', '第5章'],
  ],
  [
    'the next volume counts anew',
    ['第1章', '第2章', ' 第1章', ' 第5章'],
    [['第1章', 0], ['第2章'], ['第3章', 1], [' 第1章', 2]],
    ['第1章', '第3章', ' 第1章', ' 第5章'],
  ],
])('the plan is told under the numbers of the text: %s', (_, titles, told, expected) => {
  const volumeOf = (title: string) => (title.startsWith(' ') ? 'v2' : 'v1')
  const items = titles.map((title, at) => anOutlineItem({ id: `o${at}`, title, volumeId: volumeOf(title) }))
  const chapters = told.map(([title, item], at) =>
    aChapter({ id: `c${at}`, title, volumeId: volumeOf(title), outlineItemId: `o${item}` }),
  )
  expect(
    bookOf({ chapters, outlineItems: items })
      .presentPlan()
      .map(({ title }) => title),
  ).toEqual(expected)
})

it.each([
  ['written ahead', '第5章', ['第2章', '第3章', '第4章', '第5章', '第6章']],
  ['behind plots that were dropped', '第2章', ['第2章', '第5章']],
])('the first chapter of a volume, %s, is told what must have happened before it', (_, title, expected) => {
  const volumeOf = (at: number) => (at < 4 ? 'v1' : 'v2')
  const titles = ['第1章', '第2章', '第3章', '第4章', '第5章', '第6章']
  const outlineItems = titles.map((each, at) => anOutlineItem({ id: `o${at}`, title: each, volumeId: volumeOf(at) }))
  const written = aChapter({ id: 'c0', title: '第1章', outlineItemId: 'o0' })
  const next = aChapter({ id: 'c4', title, outlineItemId: 'o4', volumeId: 'v2' })
  const around = bookOf({ chapters: [written, next], outlineItems }).planAround(next)
  expect(around.map((item) => item.title)).toEqual(expected)
})

it.each([
  ['with a plot', 'o4', 'v1'],
  ['without one', '', 'v1'],
  ['in a volume without a plan', '', 'v2'],
])('an epilogue that is written early is told how the story ends: %s', (_, own, volumeId) => {
  const titles = ['第1章', '第2章', '第3章', '第4章', ...(own ? ['尾声'] : [])]
  const outlineItems = titles.map((title, at) => anOutlineItem({ id: `o${at}`, title, volumeId: 'v1' }))
  const written = aChapter({ id: 'c0', title: '第1章', outlineItemId: 'o0', volumeId: 'v1' })
  const epilogue = aChapter({ id: 'c4', title: '尾声', outlineItemId: own, volumeId })
  const around = bookOf({ chapters: [written, epilogue], outlineItems }).planAround(epilogue)
  expect(around.map(({ title }) => title)).toEqual(titles.slice(-4))
})

it('the epilogue of a first volume that nobody has planned is told what comes next, not how the novel ends', () => {
  const titles = ['第3章', '第4章', '第5章', '第6章', '第7章', '第8章']
  const outlineItems = titles.map((title, at) => anOutlineItem({ id: title, title, volumeId: at < 3 ? 'v2' : 'v3' }))
  const [first, epilogue] = ['第1章', '尾声'].map((title) => aChapter({ id: title, title }))
  const chapters = [first!, epilogue!, aChapter({ id: 'c3', title: '第3章', outlineItemId: '第3章', volumeId: 'v2' })]
  const around = bookOf({ chapters, outlineItems }).planAround(epilogue)
  expect(around.map(({ title }) => title)).toEqual(titles.slice(0, 3))
})

it('a plot whose chapter was joined with the one before it is still told to those far behind', () => {
  const outlineItems = [1, 2, 3, 4, 5, 6, 7].map((at) => anOutlineItem({ id: `o${at}`, title: `第${at}章` }))
  const chapters = outlineItems
    .filter(({ id }) => id !== 'o3')
    .map(({ id, title }) => aChapter({ id, title, outlineItemId: id }))
  const around = bookOf({ chapters, outlineItems }).planAround(chapters.at(-1))
  expect(around.map(({ title }) => title)).toEqual(['第3章', '第5章', '第6章', '第7章'])
})

it.each([
  ['她逃了。船没有等她。', '她逃了', ''],
  ['- **核心事件**：她逃了。', '核心事件：她逃了', ''],
  ['她回来了。', '她逃了', '她逃了'],
])('beside the plot “%s”, the conflict “%s” is told as “%s”', (summary, conflict, expected) => {
  const [item] = bookOf({ chapters: [], outlineItems: [] }).withOutcomes(
    [anOutlineItem({ summary, conflict })],
    () => undefined,
  )
  expect(item?.conflict).toBe(expected)
})

describe('deleting chapters', () => {
  const ledgerOf = (ids: string[]) =>
    Object.fromEntries(ids.map((id) => [id, buildAssetExtractionRecord({ id, title: id }, EPOCH_ISO)]))
  const workspace = aWorkspace({
    chapters: [...'abcd'].map((id) => ({ id })),
    chapterVersions: [aVersion({ id: 'va', chapterId: 'a' }), aVersion({ id: 'vb', chapterId: 'b' })],
    chapterParallelDocuments: [aParallelDocument({ id: 'db', chapterId: 'b' })],
    plotThreads: [
      { id: 't1', openedInChapterId: 'a', closedInChapterId: 'b', status: 'resolved' },
      { id: 't2', openedInChapterId: 'b', closedInChapterId: 'c', status: 'resolved' },
    ],
  })

  it.each([
    ['b', 'b', 'a'],
    ['a', 'a', 'b'],
    ['bc', 'c', 'd'],
    ['ac', 'b', 'b'],
    ['a', '', 'b'],
    ['abcd', 'a', undefined],
    ['x', 'a', undefined],
  ])('deleting %s with "%s" selected selects %s', (ids, selected, fallback) => {
    expect(createChapterBatchDeletionPlan(workspace, [...ids], selected)?.fallbackChapterId).toBe(fallback)
  })

  it('takes versions and documents along and reopens threads', () => {
    const plan = createChapterBatchDeletionPlan(workspace, [' b '], 'a')
    expect(plan).toMatchObject({
      chapterVersions: [{ id: 'va' }],
      chapterParallelDocumentIds: ['db'],
      plotThreads: [
        { status: 'open', openedInChapterId: 'a' },
        { status: 'resolved', openedInChapterId: '' },
      ],
    })
    expect(plan?.plotThreads[0]).not.toHaveProperty('closedInChapterId')
  })

  it('leaves threads with the text that was joined with another chapter first', () => {
    const content = Array.from({ length: 20 }, (_, at) => `<p>第${at}盏灯在雾里亮了又灭了。</p>`).join('')
    const chapters = [aChapter({ id: 'a', content: '<p>船还没有来。</p>' }), aChapter({ id: 'b', content })]
    const joined = aChapter({ id: 'c', content: `<p>她上了船。</p>${content}` })
    const plan = createChapterBatchDeletionPlan({ ...workspace, chapters: [...chapters, joined] }, ['b'], 'c')
    expect(plan?.plotThreads).toMatchObject([
      { status: 'resolved', openedInChapterId: 'a', closedInChapterId: 'c' },
      { status: 'resolved', openedInChapterId: 'c', closedInChapterId: 'c' },
    ])
  })

  it.each([
    ['', 'planned'],
    ['<p></p>', 'done'],
  ])(
    'tells by an earlier version where the text is only if the chapter is known to be empty: "%s"',
    (content, status) => {
      const text = Array.from({ length: 20 }, (_, at) => `<p>第${at}盏灯在雾里亮了又灭了。</p>`).join('')
      const chapters = [aChapter({ id: 'a', content: text }), aChapter({ id: 'b', content, outlineItemId: 'o' })]
      const chapterVersions = [aVersion({ chapterId: 'b', content: text })]
      const book = aWorkspace({ chapters, chapterVersions, outlineItems: [anOutlineItem({ id: 'o', status: 'done' })] })
      expect(createChapterBatchDeletionPlan(book, ['b'], 'a')?.outlineItems).toMatchObject([{ status }])
      // The episode comes back blank, to be written again.
      const drama = createChapterBatchDeletionPlan(book, ['b'], 'a', 'short-drama')
      expect(drama?.outlineItems).toMatchObject([{ status: 'planned' }])
    },
  )

  it('makes a plan again of what no chapter tells any more', () => {
    const chapters = [
      aChapter({ id: 'a', outlineItemId: 'o1' }),
      aChapter({ id: 'b', outlineItemId: 'o1' }),
      aChapter({ id: 'c', outlineItemId: 'o2' }),
      aChapter({ id: 'd', title: '后记' }),
    ]
    const told = [anOutlineItem({ status: 'done' }), anOutlineItem({ id: 'o2', status: 'done' })]
    const book = aWorkspace({
      chapters,
      outlineItems: [...told, anOutlineItem({ id: 'o3', title: '终章', status: 'done' })],
    })
    const after = (...ids: string[]) =>
      createChapterBatchDeletionPlan(book, ids, 'd')?.outlineItems.map(({ status }) => status)
    expect(after('a', 'c')).toEqual(['done', 'planned', 'done'])
    expect(after('a', 'b')).toEqual(['planned', 'done', 'done'])
  })

  it('forgets that the chapter was read for assets, but no import of them', () => {
    const read = ledgerOf(['a', 'b'])
    const receipt = { jobId: 'j', resultId: 'r', targets: [], pendingPaths: ['props.0'], reasons: [] }
    const assetExtractionState = {
      characters: read,
      scenes: read,
      props: read,
      autoReceipts: { '[]': { props: receipt } },
    }
    const plan = createChapterBatchDeletionPlan({ ...workspace, assetExtractionState }, ['b'], 'a')
    const left = ledgerOf(['a'])
    expect(plan?.assetExtractionState).toEqual({ ...assetExtractionState, characters: left, scenes: left, props: left })
  })
})

describe('matching outline items to episodes', () => {
  const item = anOutlineItem({ title: '第3集：重逢', summary: '再见面', wordTarget: '1200' })
  const outlineVolumes = [aVolume({ id: 'v2' }), aVolume()]
  const sync = (chapters: ChapterRecord[], items = [item], outlineItems = items) =>
    syncOutlineItemsToChapters({ outlineVolumes, outlineItems, chapters, chapterVersions: [] }, items, drama).chapters

  it.each<[string, Partial<ChapterRecord>, string | undefined]>([
    ['a bound empty episode follows its item', { outlineItemId: 'o1', title: '旧' }, item.title],
    ['a written one keeps its title', { outlineItemId: 'o1', title: '旧', content: '<p>文</p>' }, '旧'],
    ['so does one whose body is not loaded', { id: 'cold', outlineItemId: 'o1', title: '旧' }, '旧'],
    ['the same title in another form', { title: '第３集: 重逢', content: '文' }, '第３集: 重逢'],
    ['an empty unbound one of another group', { volumeId: 'v2', title: '第3集：开篇' }, item.title],
    ['an empty one of a lost group', { volumeId: 'gone', outlineItemId: 'x', title: '第三集' }, item.title],
    ['not a written one with the number', { id: 'cold', title: '第3集：开篇' }, undefined],
    ['a bound one of another group', { volumeId: 'v2', outlineItemId: 'o1', title: '旧' }, item.title],
  ])('%s', (_name, members, title) => {
    const chapter = aChapter(members)
    const bound = { outlineItemId: 'o1', volumeId: 'v1', wordTarget: '1200' }
    const chapters = sync([chapter])
    expect(chapters).toMatchObject(
      title
        ? [{ ...bound, id: chapter.id, title, content: chapter.content }]
        : [chapter, { ...bound, title: item.title }],
    )
    expect(sync(chapters)).toEqual(chapters)
  })

  it.each<[string, Partial<ChapterRecord>]>([
    ['a written one with its title', { title: item.title, content: '<p>文</p>' }],
    ['an empty one with its number', { title: '第3集：决裂', summary: '吵架' }],
  ])('takes no episode away from another item: %s', (_name, members) => {
    const owner = anOutlineItem({ id: 'owner', title: members.title })
    const chapter = aChapter({ ...members, outlineItemId: owner.id })
    expect(sync([chapter], [item], [owner, item])).toMatchObject([chapter, { outlineItemId: item.id }])
  })

  it('puts the new episode of a deleted one where that was', () => {
    const others = ['第2集', '第4集'].map((title) => aChapter({ id: title, title, content: '<p>文</p>' }))
    expect(sync(others).map(({ title }) => title)).toEqual(['第2集', item.title, '第4集'])
  })

  it('gives one episode to one item only', () => {
    const chapters = sync([aChapter({ title: item.title })], [item, { ...item, id: 'o2' }])
    expect(chapters.map(({ outlineItemId }) => outlineItemId)).toEqual(['o1', 'o2'])
  })
})

describe('importing chapters again', () => {
  const imported = (...chapters: Partial<ChapterRecord>[]) => aWorkspace({ chapters: chapters.map(aChapter) })

  it('leaves an ambiguous number to the later keys', () => {
    const existing = [aChapter({ id: 'a', title: '第3集 上' }), aChapter({ id: 'b', title: '第3集 下' })]
    const incoming = [aChapter({ id: 'x', title: '第3集下' })]
    expect([...matchStableChapterImportIds(existing, incoming, 'short-drama')]).toEqual([['x', 'b']])
  })

  it('replaces the matched, keeps their old text and the rest of the book, and drops only what holds nothing', () => {
    const existing = aWorkspace({
      chapters: [
        aChapter({ id: 'starter', title: '第1集：开篇' }),
        aChapter({ id: 'match', title: '第2集：旧', summary: '自己的', content: '<p>旧文</p>' }),
        aChapter({ id: 'cold', title: '第3集' }),
        aChapter({ id: 'planned', title: '第4集', outlineItemId: 'o1' }),
        aChapter({ id: 'versioned', title: '第5集' }),
        aChapter({ id: 'summarized', title: '第6集', summary: '想法' }),
      ],
      chapterVersions: [aVersion({ chapterId: 'versioned' })],
    })
    const incoming = imported({ id: 'x', title: '第二集：新', content: '<p>新文</p>' }, { id: 'y', title: '第9集' })
    incoming.chapterParallelDocuments.push(aParallelDocument({ chapterId: 'x' }))
    const result = overwriteChaptersFromImport(existing, incoming, drama)
    expect(result.chapters.map(({ id }) => id)).toEqual(['match', 'cold', 'planned', 'versioned', 'summarized', 'y'])
    expect(result.chapters[0]).toMatchObject({ title: '第二集：新', summary: '自己的', content: '<p>新文</p>' })
    expect(result).toMatchObject({
      importedChapterIds: ['match', 'y'],
      removedChapterIds: ['starter'],
      chapterVersions: [{ chapterId: 'match', content: '<p>旧文</p>' }, { chapterId: 'versioned' }],
      chapterParallelDocuments: [{ chapterId: 'match' }],
    })
    expect(() => overwriteChaptersFromImport(existing, imported({ title: '第3集', content: '新' }), drama)).toThrow(
      '正文尚未读取',
    )
  })
})

it.each([
  ['第3集：夜渡\n他走了。', '第3集：归来\n他走了。', true],
  ['第3集：夜渡\n3-1 渡口 夜 外', '第4集：夜渡\n4-1 渡口 夜 外', true],
  ['第一章\n他走了。', '第一章 夜渡\n　　他走了。', true],
  ['第二天交了文章 他走了。', '第二天交了文章 他回来了。', false],
  [`第一章 ${'他走了。'.repeat(20)}`, `第一章 ${'他回来了。'.repeat(20)}`, false],
  ['', '第一章 他走了。', false],
])('takes texts that differ in their headings alone for one story: %j and %j', (one, other, isSame) => {
  expect(isSameStory(one, other)).toBe(isSame)
})

it('puts a heading in the place of a heading, and of no first sentence', () => {
  const under = (version: string) => underHeadingOf('<p>第3集：归来</p><p>他走了。</p>', version)
  expect(under('<p>第3集：夜渡</p><p>他离开了。</p>')).toBe('<p>第3集：归来</p><p>他离开了。</p>')
  expect(under('<p>第二天交了文章，他离开了。</p>')).toBe('<p>第二天交了文章，他离开了。</p>')
  const inOneLine = (sentence: string) => `<p>第3章 夜渡 ${sentence.repeat(20)}</p>`
  expect(underHeadingOf(inOneLine('他走了。'), inOneLine('他离开了。'))).toBe(inOneLine('他离开了。'))
})

it('refuses only a write that would empty stored text', () => {
  const write = (stored: string | undefined, incoming: string) => () =>
    assertChapterContentDoesNotBecomeEmpty(() => stored, 'p1', 'c1', incoming)
  expect(write('<p>文</p>', '<p>&nbsp;</p>')).toThrow('拒绝清空已有剧本正文：c1')
  for (const allowed of [write('<p>文</p>', '新'), write('<p></p>', ''), write(undefined, '')]) allowed()
})
