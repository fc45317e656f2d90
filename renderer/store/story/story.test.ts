import { libraryOf, startStore } from '@renderer/testing/store-fixture'
import { bookOf } from '@shared/chapters/book'
import { toldDocuments } from '@shared/opening/told-documents'
import { noteExpansion } from '@shared/outline/expansion-notes'
import { isPlaceholderWorkflowDocument } from '@shared/stand-ins/workflow-documents'
import { aChapter, anOutlineItem, aPayload, aProject, aVolume } from '@shared/testing/builders'
import { expect, it } from 'vitest'
import { settle, useFakeClock } from '../testing'

useFakeClock()

it('keeps outline items grouped by volume and numbered', async () => {
  const { store } = await startStore()
  const volumeId = store.createOutlineVolume()
  const late = store.createOutlineItem({ volumeId, title: '后卷' })
  const first = store.createOutlineItem({ volumeId: 'gone' })
  store.moveOutlineItem(late, first)
  store.createOutlineItemsAfter(first, [{}, { title: '插入' }])
  store.updateOutlineItem(first, { volumeId, title: ' ' })

  expect(store.outlineItems.map((item) => [item.sortOrder, item.title, item.volumeId])).toEqual([
    [0, '后卷', 'p1-v1'],
    [1, '第3章：新剧情节点', 'p1-v1'],
    [2, '插入', 'p1-v1'],
    [3, '第4章：新剧情节点', volumeId],
  ])
  expect([store.deleteOutlineVolume(volumeId), store.chapters.length]).toEqual([false, 3])
  const [untouched] = store.outlineItems
  store.updateOutlineItem(first, { title: '终卷' })
  expect(store.outlineItems[0]).toBe(untouched)
})

it('keeps the plan in the order of the volumes, in whatever order they are planned', async () => {
  const { store } = await startStore(libraryOf(0))
  const [second, third] = ['第二卷', '第三卷'].map((title) => store.createOutlineVolume({ title }))
  const titles = () => store.outlineItems.map(({ title }) => title)
  store.createOutlineItem({ title: '开端' })
  store.createOutlineItem({ title: '结局', volumeId: third })
  const middle = store.createOutlineItem({ title: '转折', volumeId: third })
  // It is the last one either way.
  store.updateOutlineItem(middle, { volumeId: second })
  expect(titles()).toEqual(['开端', '转折', '结局'])
  store.createOutlineItem({ title: '相认', volumeId: second })
  expect(titles()).toEqual(['开端', '转折', '相认', '结局'])
})

it('leaves the book as it was when an item goes into the next volume and back', async () => {
  const { store } = await startStore(libraryOf(0))
  const next = store.createOutlineVolume({ title: '第二卷' })
  for (const [at, title] of ['雨', '账本', '真相', '归航'].entries()) {
    const id = store.createOutlineItem({ title, ...(at > 1 && { volumeId: next }) })
    store.createChapterFromOutlineItem(store.outlineItems.find((item) => item.id === id)!)
    store.updateChapterContent(`<p>${title}</p>`)
  }
  const shown = () =>
    [store.outlineItems, store.chapters].map((list) => list.map(({ title, volumeId }) => [title, volumeId]))
  const before = shown()
  const [, last] = store.outlineItems
  store.moveOutlineItemIntoVolume(last!.id, next, 'first')
  const inNext = before.map((list) => list.map(([title, volumeId]) => [title, title === '账本' ? next : volumeId]))
  expect(shown()).toEqual(inNext)
  store.moveOutlineItemIntoVolume(last!.id, 'p1-v1', 'last')
  expect(shown()).toEqual(before)
})

it.each(['novel', 'short-drama'] as const)(
  'a volume of a %s goes with its plan, but with no written chapter',
  async (projectKind) => {
    const library = libraryOf(1)
    library.projects[0]!.projectKind = projectKind
    const { store } = await startStore(library)
    const volumeId = store.createOutlineVolume({ title: '误导入的一卷' })
    for (const title of ['雨', '账本']) {
      const id = store.createOutlineItem({ title, volumeId })
      if (projectKind === 'novel')
        store.createChapterFromOutlineItem(store.outlineItems.find((item) => item.id === id)!)
    }
    const [, second, third] = store.chapters
    store.updateChapterContent('<p>写了一句</p>', third!.id)
    expect(await store.deleteVolumeWithOutline(volumeId)).toBe(false)
    expect([store.outlineItems.length, store.chapters.length]).toEqual([2, 3])
    store.updateChapterContent('', third!.id)
    expect((await store.chaptersOfVolume(volumeId)).going).toMatchObject([{ id: second!.id }, { id: third!.id }])
    expect(await store.deleteVolumeWithOutline(volumeId)).toBe(true)
    expect([store.outlineVolumes.length, store.outlineItems.length, store.chapters.length]).toEqual([1, 0, 1])
    expect(await store.deleteVolumeWithOutline(store.outlineVolumes[0]!.id)).toBe(false)
  },
)

it('gives every new item of a short drama its episode', async () => {
  const library = libraryOf(0)
  library.projects[0]!.projectKind = 'short-drama'
  const { store } = await startStore(library)
  const outlineItemId = store.createOutlineItem()
  expect(store.chapters).toMatchObject([{ outlineItemId, title: '第1集：新剧情节点', wordTarget: '1000' }])

  // Numbers are given at once: the next load would count places.
  store.updateOutlineItem(outlineItemId, { title: '第8集：雨' })
  store.createOutlineItem({ title: '重逢' })
  store.updateOutlineItem(outlineItemId, { title: '雪' })
  store.updateChapter(store.chapters[1]!.id, { title: '决裂' })
  expect(store.chapters.map(({ title }) => title)).toEqual(['第8集：雪', '第9集：决裂'])
  store.updateOutlineVolume(store.createOutlineVolume({ title: '高潮' }), { title: '第二卷' })
  expect(store.outlineVolumes[1]).toMatchObject({ title: '分集组 2' })
})

it('lets an episode follow its item, in its place and its number', async () => {
  const library = libraryOf(0)
  library.projects[0]!.projectKind = 'short-drama'
  const { store } = await startStore(library)
  const [, second, third] = ['雨', '账本', '真相'].map((title) => store.createOutlineItem({ title }))
  const chapterOf = (itemId = '') => store.chapters.find(({ outlineItemId }) => outlineItemId === itemId)!
  const written = chapterOf(second).id
  store.updateChapterContent('<p>第2集：账本</p><p>2-1 渡口</p><p>2-3 名黑衣人冲出来。</p>', written)
  store.updateChapterContent('<p>3-1 江上</p>', chapterOf(third).id)
  store.updateChapter(chapterOf(third).id, { title: '第3集：章里改的' })
  const titles = () => store.chapters.map(({ title }) => title)

  const inserted = store.createOutlineItem({ title: '管家' })
  store.moveOutlineItem(inserted, second!)
  expect(titles()).toEqual(['第1集：雨', '第4集：管家', '第2集：账本', '第3集：章里改的'])
  store.updateOutlineItem(third!, { title: '第4集：真相' })
  store.updateOutlineItem(second!, { title: '第3集：旧账' })
  store.updateOutlineItem(inserted, { title: '第2集：管家' })
  expect(titles()).toEqual(['第1集：雨', '第2集：管家', '第3集：账本', '第4集：章里改的'])
  await settle()
  expect(chapterOf(second)).toMatchObject({
    id: written,
    content: '<p>第3集：账本</p><p>3-1 渡口</p><p>2-3 名黑衣人冲出来。</p>',
  })
  expect(chapterOf(third).content).toBe('<p>4-1 江上</p>')

  // Where the author has put an episode elsewhere, other edits of the plan leave it there.
  store.moveChapter(written, store.chapters[0]!.id)
  store.updateOutlineItem(second!, { summary: '改过的集纲' })
  await store.deleteOutlineItem(inserted)
  expect(titles()).toEqual(['第2集：账本', '第1集：雨', '第3集：章里改的'])
})

it('carries the headings of all episodes that are numbered anew at once', async () => {
  const library = libraryOf(8)
  library.projects[0]!.projectKind = 'short-drama'
  const titleOf = (number: number) => `第${number}集：夜航`
  library.workspaces.p1!.chapters.forEach((chapter, at) => {
    Object.assign(chapter, { title: titleOf(at + 1), content: `<p>${titleOf(at + 1)}</p><p>正文</p>` })
  })
  const { store, host } = await startStore(library)
  const items = store.chapters.map(({ title }) => store.createOutlineItem({ title }))
  items.forEach((id, at) => {
    store.updateOutlineItem(id, { title: titleOf(at + 2) })
  })
  await settle()
  await store.persistWorkspace()
  const { chapters } = host.storage.payload.workspaces.p1!
  expect(chapters.map(({ content }) => content)).toEqual(items.map((_, at) => `<p>${titleOf(at + 2)}</p><p>正文</p>`))
})

it.each([
  ['bear its number', ['1-1 渡口 夜 外', '2-1 江上 日 外'], '2-1 渡口 夜 外'],
  ['begin anew in each', ['1-1 渡口 夜 外', '1-1 江上 日 外'], '1-1 渡口 夜 外'],
])('tells by another episode whether the scenes of the first %s', async (_, scenes, expected) => {
  const library = libraryOf(0)
  library.projects[0]!.projectKind = 'short-drama'
  const { store } = await startStore(library)
  const items = ['雨', '账本'].map((title) => store.createOutlineItem({ title }))
  for (const [at, scene] of scenes.entries()) store.updateChapterContent(`<p>${scene}</p>`, store.chapters[at]!.id)
  store.updateOutlineItem(items[1]!, { title: '第3集：账本' })
  store.updateOutlineItem(items[0]!, { title: '第2集：雨' })
  await settle()
  expect(store.chapters[0]).toMatchObject({ title: '第2集：雨', content: `<p>${expected}</p>` })
})

it('deletes an empty episode with its item, but none that holds something, and not the last one', async () => {
  const library = libraryOf(0)
  library.projects[0]!.projectKind = 'short-drama'
  const { store } = await startStore(library)
  const items = ['雨', '账本', '真相'].map((title) => store.createOutlineItem({ title, summary: `${title}的集纲` }))
  store.updateChapterContent('<p>写好的</p>', store.chapters[1]!.id)
  for (const id of items.slice(0, 2)) await store.deleteOutlineItem(id)
  expect(store.chapters.map(({ title }) => title)).toEqual(['第1集：账本', '第2集：真相'])
  store.deleteChapter(store.chapters[0]!.id)
  await store.deleteOutlineItem(items[2]!)
  expect(store.chapters.map(({ title }) => title)).toEqual(['第1集：真相'])
})

it('a blank chapter of a novel lets a deleted plot go, and tells the next one with its number', async () => {
  const names = ['雨', '账本', '渡口', '真相', '归航', '尾声']
  const outlineItems = names.map((name, at) =>
    anOutlineItem({ id: name, title: name === '尾声' ? name : `第${at + 1}章：${name}`, summary: name }),
  )
  const chapters = outlineItems.map(({ id, title, summary }) => aChapter({ id, title, summary, outlineItemId: id }))
  const { store } = await startStore(aPayload({ chapters, outlineItems }))
  store.updateChapterContent('<p>写好的</p>', '账本')
  store.updateChapter('渡口', { title: '第3章：雪夜' })
  store.updateChapter('真相', { summary: '作者自己的打算' })
  // The one that takes its place may have been planned before.
  store.createOutlineItemsAfter('雨', [{ title: '第1章：雪', summary: '雪' }])
  for (const id of names) await store.deleteOutlineItem(id)
  for (const [title, summary] of Object.entries({ '第3章：灯市': '灯市', 尾声: '十年以后' }))
    store.createOutlineItem({ title, summary })
  const { summaryOf } = bookOf(store)
  expect(store.chapters.map((chapter) => [chapter.title, summaryOf(chapter)])).toEqual([
    ['第1章：雪', '雪'],
    ['第2章：账本', '账本'],
    ['第3章：雪夜', '灯市'],
    ['第4章：真相', '作者自己的打算'],
    ['第5章：新章节', '待补充章节摘要'],
    ['尾声', '十年以后'],
  ])
})

it('tells the cloud of every deletion', async () => {
  const { store, host } = await startStore()
  store.createPlotThread()
  store.createInspirationEntry()
  await store.deleteOutlineItem(store.createOutlineItem())
  store.deleteOutlineVolume(store.createOutlineVolume())
  store.deletePlotThread(store.plotThreads[0]!.id)
  store.deleteInspirationEntry(store.inspirationEntries[0]!.id)
  await settle()

  const { __explicitCloudDeletes: deletions, workspaces } = host.storage.payload
  const kinds = deletions?.map(({ entityType }) => entityType)
  expect(kinds).toEqual(['outline_item', 'outline_volume', 'plot_thread', 'inspiration_entry'])
  expect(workspaces.p1).toMatchObject({ outlineItems: [], plotThreads: [], inspirationEntries: [] })
})

it('keeps the tags of an idea over an empty list, and clears those of a thread', async () => {
  const { store } = await startStore()
  const tags = [' ', ...'一二三四五六七八九']
  store.createInspirationEntry({ tags })
  store.updateInspirationEntry(store.inspirationEntries[0]!.id, { tags: [], title: '' })
  expect(store.inspirationEntries).toMatchObject([{ title: '灵感卡片 1', tags: [...'一二三四五六七八'] }])

  store.createPlotThread({ tags, description: '玉佩' })
  const { id } = store.plotThreads[0]!
  store.updatePlotThread(id, { status: 'resolved', closedInChapterId: 'p1-c2' })
  store.updatePlotThread(id, { tags: [], description: '', title: ' ' })
  expect(store.plotThreads).toMatchObject([
    { title: '未命名线索', description: '', tags: [], closedInChapterId: 'p1-c2' },
  ])
  store.updatePlotThread(id, { status: 'open' })
  expect(store.plotThreads[0]).not.toHaveProperty('closedInChapterId')
})

it('keeps a text over a blank one, unless the author has emptied it in its form', async () => {
  const { store } = await startStore()
  const itemId = store.createOutlineItem({ conflict: '师徒反目' })
  const groupId = store.createOrganization({ motto: '不问来处' })
  store.createOrganizationMembership({ organizationId: groupId, notes: '暗桩' })
  store.createInspirationEntry({ tags: ['雨'] })
  const texts = () => [
    store.outlineItems[0]?.conflict,
    store.organizations[0]?.motto,
    store.organizationMemberships[0]?.notes,
    store.inspirationEntries[0]?.tags.join(),
  ]
  for (const [options, expected] of [
    [{}, ['师徒反目', '不问来处', '暗桩', '雨']],
    [{ fromForm: true }, ['', '', '', '']],
  ] as const) {
    store.updateOutlineItem(itemId, { conflict: ' ' }, options)
    store.updateOrganization(groupId, { motto: '' }, options)
    store.updateOrganizationMembership(store.organizationMemberships[0]!.id, { notes: '' }, options)
    store.updateInspirationEntry(store.inspirationEntries[0]!.id, { tags: [] }, options)
    expect(texts()).toEqual(expected)
  }
})

it('lets what an expansion has noted follow its item, unless somebody has changed it', async () => {
  const { store } = await startStore()
  const entries = ['夺船', '对质'].map((name, at) => ({ title: `第${at + 4}章：${name}`, conflict: `${name}时的冲突` }))
  const notes = noteExpansion('分卷', '第一卷', entries)
  for (const key of ['task_plan', 'pending_hooks'] as const)
    store.appendWorkflowDocumentEntry('p1-v1', key, notes[key].title, notes[key].text)
  const textOf = (wanted: string) =>
    store.outlineVolumes[0]!.workflowDocuments.find(({ key }) => key === wanted)!.content
  const [taken, facing] = entries.map((entry) => store.createOutlineItem(entry))
  const namesake = store.createOutlineItem({ title: '第2章：夺船' })
  const told = () => toldDocuments(store.getProjectWorkspace('p1')).map(({ content }) => content)
  expect(told()).toEqual([])
  await store.deleteOutlineItem(namesake)
  store.updateOutlineItem(taken!, { title: '第9章：巡逻艇', conflict: '巡逻艇逼近' })
  expect(textOf('task_plan')).toContain('- 节点1：第9章：巡逻艇\n- 节点2：第5章：对质')
  expect(textOf('pending_hooks')).toContain('- 第9章：巡逻艇：巡逻艇逼近\n- 第5章：对质：对质时的冲突')
  await store.deleteOutlineItem(taken!)
  expect(textOf('task_plan')).toContain('个大纲节点。\n- 节点2：第5章：对质\n')
  expect(textOf('pending_hooks')).toContain('：第一卷\n- 第5章：对质：对质时的冲突\n')

  store.updateWorkflowDocument('p1-v1', 'pending_hooks', textOf('pending_hooks').replace('时的冲突', '要等到冬天'))
  await store.deleteOutlineItem(facing!)
  expect(textOf('pending_hooks')).toContain('- 第5章：对质：对质要等到冬天\n')
  expect(told()).toEqual([expect.stringContaining('对质要等到冬天')])
  expect(isPlaceholderWorkflowDocument({ content: textOf('task_plan') })).toBe(true)
})

it('takes the chapter of an item along to another volume', async () => {
  const { store } = await startStore()
  const volumeId = store.createOutlineVolume()
  const [first, second] = ['第1章', '第2章'].map((title) => store.createOutlineItem({ title, volumeId: 'p1-v1' }))
  store.updateOutlineItem(first!, { volumeId, title: '第1章 重逢' })
  store.moveOutlineItem(second!, first!)
  expect(store.chapters.map((chapter) => [chapter.id, chapter.volumeId, chapter.outlineItemId])).toEqual([
    ['p1-c3', 'p1-v1', ''],
    ['p1-c1', volumeId, first],
    ['p1-c2', volumeId, second],
  ])
})

it('counts episodes that nobody has planned on behind the plan of a drama', async () => {
  const planned = ['第1集：雨', '第2集：雪'].map((title, at) => ({ title, outlineItemId: `i${at}` }))
  const outlineItems = planned.map(({ title, outlineItemId: id }) => anOutlineItem({ id, title }))
  const written = { id: 'written', title: '第3集：风', content: '<p>第3集：风</p><p>3-1 夜 内 渡口</p>' }
  const chapters = [...planned.map((each, at) => aChapter({ id: `c${at}`, ...each })), aChapter(written)]
  const projects = [aProject({ projectKind: 'short-drama' })]
  const { store } = await startStore(aPayload({ chapters, outlineItems }, { projects }))
  await store.openProject('p1')
  const titles = () => store.chapters.map(({ title }) => title)
  expect(store.episodesMovedBy([{ title: '第1集：雾' }]).map(({ id }) => id)).toEqual(['written'])
  const added = store.createOutlineItem({ title: '第1集：雾' })
  expect(titles()).toEqual(['第1集：雾', '第2集：雨', '第3集：雪', '第4集：风'])
  await settle()
  expect(store.chapters[3]?.content).toBe('<p>第4集：风</p><p>4-1 夜 内 渡口</p>')
  await store.deleteOutlineItem(added)
  expect(titles()).toEqual(['第1集：雨', '第2集：雪', '第3集：风'])
  // The next number of the plan is that of the written episode, which becomes the new item's.
  const next = store.createOutlineItem({ title: '第3集：风' })
  expect(store.chapters.map(({ outlineItemId }) => outlineItemId)).toEqual(['i0', 'i1', next])
  // So does one that was only opened, but not one that somebody has named.
  for (const name of ['新分集', '归航']) {
    store.updateChapter(store.createChapter(), { title: `第4集：${name}` })
    store.createOutlineItem({ title: '第4集：雷' })
    expect(titles().slice(3)).toEqual(name === '归航' ? ['第4集：雷', '第5集：归航'] : ['第4集：雷'])
    await store.deleteOutlineItem(store.outlineItems[3]!.id)
  }
})

it.each([
  ['planned', ['第1-3集', '第4-5集'], ['第1-2集', '第3-4集']],
  ['unplanned', ['第1-3集', '第4-5集'], ['第1-2集', '第3-4集']],
])('a new episode in the first group of a drama moves the others, which are %s', async (state, groups, former) => {
  const outlineVolumes = former.map((title, at) => aVolume({ id: `v${at}`, title }))
  const units = ['雨', '雪', '风', '雾'].map((name, at) => {
    return { id: `u${at}`, title: `第${at + 1}集：${name}`, volumeId: `v${at >> 1}`, outlineItemId: `u${at}` }
  })
  const chapters = units.map((unit, at) => aChapter({ ...unit, content: at === 3 ? '<p>4-1 夜 内 渡口</p>' : '' }))
  const outlineItems = state === 'planned' ? units.map((unit) => anOutlineItem(unit)) : []
  const projects = [aProject({ projectKind: 'short-drama' })]
  const { store } = await startStore(aPayload({ chapters, outlineItems, outlineVolumes }, { projects }))
  await store.openProject('p1')
  const titles = () =>
    [store.outlineVolumes, store.outlineItems, store.chapters].map((list) => list.map((u) => u.title))
  const before = titles()
  expect(store.episodesMovedByNext('v0').map(({ id }) => id)).toEqual(['u3'])
  const added = store.createChapter('v0')
  const moved = ['第1集：雨', '第2集：雪', '第4集：风', '第5集：雾']
  expect(titles()).toEqual([groups, state === 'planned' ? moved : [], moved.toSpliced(2, 0, '第3集：新分集')])
  await settle()
  expect(store.chapters.at(-1)?.content).toBe('<p>5-1 夜 内 渡口</p>')
  // The last group has nothing behind it.
  expect(store.episodesMovedByNext('v1')).toEqual([])
  // Its group counts it, also when that gets another one by the outline.
  store.updateChapter(added, { title: '第3集：夜访' })
  const item = store.createOutlineItem({ title: '第3集：雷', volumeId: 'v0' })
  expect(store.outlineVolumes.map(({ title }) => title)).toEqual(['第1-4集', '第5-6集'])
  await store.deleteOutlineItem(item)
  store.deleteChapter(added)
  expect(titles()).toEqual(before)
  // A written episode stays in its group without its plot, until it goes itself.
  await store.deleteOutlineItem('u3')
  expect(store.outlineVolumes.map(({ title }) => title)).toEqual(former)
  store.deleteChapter('u3')
  expect(store.outlineVolumes.map(({ title }) => title)).toEqual(['第1-2集', '第3-3集'])
})

it('puts an item with a number where it belongs', async () => {
  const { store } = await startStore()
  for (const title of ['第1章 雨', '第二章 雪', '第3章 风', '第2章：插曲', '尾声']) store.createOutlineItem({ title })
  expect(store.outlineItems.map(({ title }) => title)).toEqual([
    '第1章 雨',
    '第二章 雪',
    '第2章：插曲',
    '第3章 风',
    '尾声',
  ])
})

it('replaces the placeholder of a workflow document by the first entry and appends the next', async () => {
  const { store } = await startStore()
  store.updateWorkflowDocument('', 'task_plan', '# 创作计划\n\n- 待补充。')
  store.appendWorkflowDocumentEntry('p1-v1', 'task_plan', '甲', ' 一 ')
  store.appendWorkflowDocumentEntry('p1-v1', 'task_plan', '乙', '二')
  store.updateWorkflowDocument('deleted-volume', 'task_plan', '别卷的计划')
  expect(store.outlineVolumes[0]?.workflowDocuments[0]?.content).toBe('# 创作计划\n\n## 甲\n一\n\n## 乙\n二\n')
})

it.each([
  ['novel', '第1节：开门', '2000'],
  ['short-drama', '第1集：开门', '1800'],
] as const)(
  'a new part of a %s is as long as those before it, planned or written',
  async (projectKind, title, wordTarget) => {
    const chapters = [aChapter({ title, wordTarget })]
    const { store } = await startStore(aPayload({ chapters }, { projects: [aProject({ projectKind })] }))
    await store.openProject('p1')
    store.createOutlineItem({ title: '新节点' })
    store.createChapter()
    expect([...store.outlineItems, ...store.chapters].every((part) => part.wordTarget === wordTarget)).toBe(true)
  },
)

it('leaves the papers of an emptied volume to those behind it that go by them, and no copy of any other', async () => {
  const { store } = await startStore(libraryOf(1))
  const [first, ...others] = [store.outlineVolumes[0]!.id, store.createOutlineVolume(), store.createOutlineVolume()]
  const [second, third] = others as [string, string]
  store.updateWorkflowDocument(first, 'novel_setting', '盐引过期作废')
  store.updateWorkflowDocument(first, 'task_plan', '本卷写到渡口')
  store.updateWorkflowDocument(second, 'character_relationships', '两人是旧识')
  store.updateChapter('p1-c1', { volumeId: third })
  const told = () => toldDocuments(store.currentWorkspace, undefined, third).map(({ content }) => content)
  const before = told()
  expect(before).toEqual(expect.arrayContaining(['盐引过期作废', '两人是旧识']))
  expect(store.deleteOutlineVolume(second)).toBe(true)
  expect(told()).toEqual(before)
  const own = () => store.outlineVolumes.at(-1)!.workflowDocuments.filter((one) => !isPlaceholderWorkflowDocument(one))
  expect(own().map(({ key }) => key)).toEqual(['character_relationships'])
  expect(store.deleteOutlineVolume(first)).toBe(true)
  expect(told()).toEqual(before)
})
