import { libraryOf, startStore } from '@renderer/testing/store-fixture'
import { aParallelDocument } from '@shared/testing/builders'
import { expect, it } from 'vitest'
import { createProposals } from './proposals'

const body = (...lines: string[]) => lines.map((line) => `<p>${line}</p>`).join('')

async function openTexts() {
  const { store, host, bridge } = await startStore(libraryOf(2), {
    async commitChapterEdit({ projectId, chapterId, oldContent, newContent }) {
      const stored = host.chapter(projectId, chapterId)
      if (stored?.content !== oldContent) return { success: false, error: '正文已变化' }
      stored.content = newContent
      return { success: true, result: { versionId: 'v' } }
    },
    readChapterVersionFromDb: async () => ({ success: false, error: '' }),
  })
  return { store, host, bridge, ...createProposals(store) }
}

it('edits that wait for the author are there after a restart, and only the newest of a reply', async () => {
  const { store } = await startStore()
  const { receiveProposal, dismissEditProposal } = createProposals(store)
  const edit = {
    chapterId: 'p1-c1',
    documentId: '',
    editType: 'replace',
    preview: '',
    oldContent: '<p>林晚</p><p>雨停</p><p>林晚</p>',
    newContent: '<p>苏晚</p><p>雨停</p><p>苏晚</p>',
  }
  const newContent = '<p>苏晚</p><p>雨停</p><p>林晚</p>'
  receiveProposal({ ...edit, proposalId: 'first', newContent }, 'p1', 'reply')
  receiveProposal({ ...edit, proposalId: 'both' }, 'p1', 'reply')
  receiveProposal({ ...edit, proposalId: 'later' }, 'p1', 'other reply')
  receiveProposal({ ...edit, proposalId: 'refused' }, 'p1', 'third reply')
  dismissEditProposal('refused')
  receiveProposal({ ...edit, proposalId: 'of a deleted project' }, 'gone', 'fourth reply')
  receiveProposal({ ...edit, proposalId: 'of a deleted chapter', chapterId: 'gone' }, 'p1', 'fifth reply')

  expect(createProposals(store).pendingEditProposals.value).toMatchObject([
    { ...edit, proposalId: 'first', editCount: 2 },
    { ...edit, proposalId: 'later', editCount: 2 },
  ])
  expect(localStorage.getItem('plotvane:proposed-edits')).not.toContain('deleted project')
})

it('an edit follows the text before it is accepted, and replaces what was changed since only by itself', async () => {
  const { store, receiveProposal, acceptEditProposal, acceptAllEditProposals, pendingEditProposals } = await openTexts()
  const edit = { chapterId: 'p1-c1', documentId: '', editType: 'replace', preview: '' }
  const oldContent = body('甲', '乙', '丙')
  receiveProposal({ ...edit, proposalId: 'e', oldContent, newContent: body('新', '乙', '改') }, 'p1', 'reply')
  const other = { ...edit, proposalId: 'f', chapterId: 'p1-c2', oldContent: '<p>正文2</p>', newContent: '<p>新2</p>' }
  receiveProposal(other, 'p1', 'other reply')
  store.updateChapter('p1-c1', { content: body('甲', '乙', '丙一', '丁') })
  const texts = () => Promise.all(['p1-c1', 'p1-c2'].map(async (id) => (await store.readChapterWithBody(id))?.content))

  expect(await acceptAllEditProposals()).toBe(2)
  const written = body('新', '乙', '丙一', '丁')
  expect(await texts()).toEqual([written, '<p>新2</p>'])
  const looks = [
    { proposalId: 'e', oldContent: written, newContent: body('新', '乙', '改一', '丁'), isContested: true },
  ]
  expect(pendingEditProposals.value).toMatchObject(looks)
  expect(createProposals(store).pendingEditProposals.value).toMatchObject(looks)

  expect(await acceptAllEditProposals()).toBe(0)
  await acceptEditProposal('e')
  const now = body('新', '乙', '改一', '丁')
  expect(await texts()).toEqual([now, '<p>新2</p>'])
  expect(pendingEditProposals.value).toEqual([])

  // Of two versions of one answer, only the last.
  const versions = ['旧', '老'].map((first) => body(first, '乙', '改一', '丁'))
  const version = { ...edit, oldContent: now }
  receiveProposal({ ...version, proposalId: 'g', newContent: versions[0]! }, 'p1', 'asked')
  receiveProposal({ ...version, proposalId: 'h', newContent: versions[1]! }, 'p1', 'asked anew', ['asked'])
  expect(await acceptAllEditProposals()).toBe(1)
  expect(await texts()).toEqual([versions[1], '<p>新2</p>'])
  await acceptEditProposal('g')
  expect(await texts()).toEqual([versions[0], '<p>新2</p>'])
  expect(createProposals(store).pendingEditProposals.value).toEqual([])
  receiveProposal({ ...edit, proposalId: 'i', oldContent: versions[0]!, newContent: now }, 'p1', 'back')
  await acceptAllEditProposals()

  // Of several replies, all that have their place get in.
  const replies = {
    first: ['旧', '乙', '改一', '丁'],
    second: ['新', '已', '改一', '丁'],
    third: ['心', '乙', '改一', '停'],
  }
  for (const [id, lines] of Object.entries(replies))
    receiveProposal({ ...edit, proposalId: id, oldContent: now, newContent: body(...lines) }, 'p1', id)
  expect(await acceptAllEditProposals()).toBe(2)
  expect(await texts()).toEqual([body('心', '已', '改一', '停'), '<p>新2</p>'])
  expect(pendingEditProposals.value).toMatchObject([{ proposalId: 'first', isContested: true }])
})

it.each(
  [
    ['', '', '丁'],
    ['accept', '长', '长'],
    ['accept', '短', '短'],
    ['dismiss', '短', '丁'],
    ['dismiss', '丁', '短'],
  ].flatMap(([action, id, left]) => [true, false].map((isAnew) => ({ action, id, left, isAnew }))),
)('of several versions the chosen one gets in, once: $action $id, asked anew: $isAnew', async (given) => {
  const { action, id = '', left, isAnew } = given
  const { store, receiveProposal, editsFor, acceptEditProposal, acceptAllEditProposals, ...proposals } =
    await openTexts()
  const oldContent = body('甲')
  const edit = { chapterId: 'p1-c1', documentId: '', editType: 'append', preview: '', oldContent }
  store.updateChapter('p1-c1', { content: oldContent })
  for (const [proposalId, ...former] of [['一'], ['长'], ['二'], ['短', '长'], ['丁', '短', '长']] as const) {
    const version = {
      ...edit,
      proposalId,
      formerIds: isAnew ? [] : former.slice(0, 1),
      newContent: body('甲', proposalId),
    }
    receiveProposal(version, 'p1', proposalId, editsFor(isAnew ? former : []).redone)
  }
  const told = (...replies: string[]) => editsFor(replies).waitingEdits.map(({ proposalId }) => proposalId)
  expect([told(), told('长'), told('短')]).toEqual([
    ['一', '丁', '二'],
    ['一', '二'],
    ['一', '长', '二'],
  ])
  if (action === 'accept') await acceptEditProposal(id)
  if (action === 'dismiss') proposals.dismissEditProposal(id)
  await acceptAllEditProposals()
  const lines = (await store.readChapterWithBody('p1-c1'))?.content.match(/[^<p>/]+/g)
  expect(lines?.toSorted()).toEqual(['甲', '一', left, '二'].toSorted())
  if (action !== 'accept') expect(lines).toEqual(['甲', '一', left, '二'])
  expect(editsFor([]).waitingEdits).toEqual([])
})

it('what is written another way gets in whole, and nothing is lost that its former version has added', async () => {
  const { store, receiveProposal, acceptEditProposal, acceptAllEditProposals, pendingEditProposals } = await openTexts()
  const oldContent = body('雨停了，江面很静。', '他走了。')
  store.updateChapter('p1-c1', { content: oldContent })
  const edit = { chapterId: 'p1-c1', documentId: '', editType: 'replace', preview: '', oldContent }
  const propose = (replyId: string, quote: string, ...lines: string[]) =>
    receiveProposal({ ...edit, proposalId: replyId, quote, newContent: body(...lines) }, 'p1', replyId)
  propose('a', '他走了。', '雨停了，江面很静。', '他快走了。')
  propose('b', '他走了。', '雨停了，江面很静。', '他走开了。')
  propose('c', '雨停了，江面很静。', '雪停了，江面很静。', '他走了。')
  propose('c', '', '雪停了，江面很静。', '他走了。', '灯亮了。')
  propose('d', '雨停了，江面很静。', '雨停了，江面如镜。', '他走了。')
  expect(pendingEditProposals.value.map(({ isFormer }) => !!isFormer)).toEqual([true, false, false, false])
  await acceptAllEditProposals()
  const text = (await store.readChapterWithBody('p1-c1'))!.content
  expect(text).toContain(body('他走开了。', '灯亮了。'))

  // The whole is polished together with what waits, and made anew without that.
  const [polished, anew] = ['河', '湖'].map((water) => text.replace('江', water)) as [string, string]
  const next = { ...edit, oldContent: text }
  receiveProposal({ ...next, proposalId: 'e', editType: 'append', newContent: text + body('天亮了。') }, 'p1', 'e')
  receiveProposal({ ...next, proposalId: 'f', formerIds: ['e'], newContent: polished + body('天快亮了。') }, 'p1', 'f')
  receiveProposal({ ...next, proposalId: 'g', newContent: anew }, 'p1', 'g', ['f'])
  await acceptAllEditProposals()
  expect((await store.readChapterWithBody('p1-c1'))?.content).toBe(anew + body('天亮了。'))

  // Of an edit that was split, only the contested part is written another way.
  store.updateChapter('p1-c1', { content: oldContent })
  propose('h', '', '雪停了。', '他跑了。')
  propose('i', '', '雾散了。', '他走了。')
  await acceptEditProposal('i')
  const [now, again] = ['雾散了。', '雾起了。'].map((line) => body(line, '他走了。')) as [string, string]
  receiveProposal({ ...edit, proposalId: 'j', quote: '雾散了。', oldContent: now, newContent: again }, 'p1', 'j')
  await acceptAllEditProposals()
  expect((await store.readChapterWithBody('p1-c1'))?.content).toBe(body('雾起了。', '他跑了。'))
})

it('what would take back a chosen version gets in by itself only, and what a later one left alone still waits', async () => {
  const { store, receiveProposal, editsFor, acceptEditProposal, acceptAllEditProposals, pendingEditProposals } =
    await openTexts()
  const oldContent = body('他慢慢地走进了屋子。', '灯亮着。', '没有人。')
  store.updateChapter('p1-c1', { content: oldContent })
  const edit = { chapterId: 'p1-c1', documentId: '', editType: 'replace', preview: '', oldContent }
  const versions = {
    a: ['他慢慢走进屋子。', '灯亮着。', '没有人。'],
    b: ['他踱进了里屋。', '灯还亮着。', '没有人。'],
    c: ['他走进里屋。', '灯亮着。', '没有人。', '风停了。'],
  }
  for (const [proposalId, lines] of Object.entries(versions))
    receiveProposal({ ...edit, proposalId, newContent: body(...lines) }, 'p1', proposalId, ['a', 'b'])
  const text = async () => (await store.readChapterWithBody('p1-c1'))?.content
  await acceptEditProposal('a')
  expect(editsFor([]).waitingEdits).toEqual([])
  await acceptAllEditProposals()
  expect(await text()).toBe(body(...versions.a))
  await acceptEditProposal('c')
  await acceptAllEditProposals()
  expect(await text()).toBe(body(...versions.c))
  const beside = pendingEditProposals.value.find(({ newContent }) => !newContent.includes('踱'))
  await acceptEditProposal(beside!.proposalId)
  expect(await text()).toBe(body('他走进里屋。', '灯还亮着。', '没有人。', '风停了。'))
})

it('whoever has accepted one version may still take another one, which then stands in its place', async () => {
  const { store, receiveProposal, acceptAllEditProposals, ...proposals } = await openTexts()
  const edit = { chapterId: 'p1-c1', documentId: '', editType: 'append', preview: '' }
  const text = async () => (await store.readChapterWithBody('p1-c1'))?.content
  async function ask(former: string[], ...versions: string[][]): Promise<void> {
    store.updateChapter('p1-c1', { content: body(...former) })
    const ids = versions.map((lines) => lines.join())
    for (const [at, lines] of versions.entries()) {
      const version = { ...edit, proposalId: ids[at]!, oldContent: body(...former), newContent: body(...lines) }
      receiveProposal(version, 'p1', ids[at]!, ids.slice(0, at))
    }
    await acceptAllEditProposals()
    expect(await text()).toBe(body(...versions.at(-1)!))
  }

  await ask(['雨停了。'], ['雨停了。', '灯亮了。', '有人。'], ['雨停了。', '没有灯。'], ['雨停了。', '天黑了。'])
  store.updateChapter('p1-c1', { content: body('雨停了。', '天黑了。', '她走了。') })
  await proposals.acceptEditProposal('雨停了。,灯亮了。,有人。')
  expect(await text()).toBe(body('雨停了。', '灯亮了。', '有人。', '她走了。'))
  store.updateChapter('p1-c1', { content: body('雨停了。', '她走了。') })
  // What it was to replace has gone, and he has written on. So he looks first.
  for (const _time of [1, 2]) await createProposals(store).acceptEditProposal('雨停了。,没有灯。')
  expect(await text()).toBe(body('雨停了。', '没有灯。', '她走了。'))

  // The later answer does only half of what was asked.
  await ask(['他走了。', '雪。'], ['他快走了。', '雪。', '天亮了。'], ['他走开了。', '雪。'])
  const more = proposals.pendingEditProposals.value.find(({ newContent }) => newContent.includes('走开'))
  await proposals.acceptEditProposal(more!.proposalId)
  expect(await text()).toBe(body('他走开了。', '雪。', '天亮了。'))
  await proposals.acceptEditProposal('他快走了。,雪。,天亮了。')
  expect(await text()).toBe(body('他快走了。', '雪。', '天亮了。'))

  // Only the last choice can be gone back on.
  const left = () => proposals.pendingEditProposals.value.map(({ replyId }) => replyId)
  await ask(['雪。'], ['雪。', '灯灭了。'], ['雪。', '灯亮了。'])
  expect(left()).toEqual(['雪。,灯灭了。'])
  await ask(['雪。', '灯亮了。'], ['雪。', '灯亮了。', '有人。'])
  expect(left()).toEqual([])
})

it('whoever reads the versions in the chapter one after the other, and undoes each, finds them all in its history', async () => {
  const { store, receiveProposal, acceptEditProposal } = await openTexts()
  const oldContent = body('雨停了。')
  const edit = { chapterId: 'p1-c1', documentId: '', editType: 'append', preview: '', oldContent }
  const versions = ['船来了。', '灯灭了。', '她走了。']
  const texts = versions.map((line) => body('雨停了。', line))
  store.updateChapter('p1-c1', { content: oldContent })
  for (const [at, id] of versions.entries())
    receiveProposal({ ...edit, proposalId: id, newContent: texts[at]! }, 'p1', id, versions.slice(0, at))
  for (const id of versions.toReversed()) {
    await acceptEditProposal(id)
    store.updateChapter('p1-c1', { content: oldContent })
  }
  expect(store.projectWorkspaces.p1?.chapterVersions.map(({ content }) => content)).toEqual(texts)
})

it('a former version stands in the place of the chosen one, also where its author has written between them', async () => {
  const { store, receiveProposal, acceptAllEditProposals, ...proposals } = await openTexts()
  const edit = { chapterId: 'p1-c1', documentId: '', editType: 'append', preview: '' }
  const text = async () => (await store.readChapterWithBody('p1-c1'))?.content
  function propose(id: string, oldContent: string, newContent: string, ...former: string[]): void {
    store.updateChapter('p1-c1', { content: oldContent })
    receiveProposal({ ...edit, proposalId: id, oldContent, newContent }, 'p1', id, former)
  }
  const now = body('雨停了，江面像镜子。', '她推开门。')
  const polished = ['雨住了，江面静极了。', '她推门进去。']
  propose('a', body('雨停了，江面很静。', '她推开门。'), body('雨停了，江面很静。', '她推开门。', '船来了。'))
  propose('b', now, body(...polished, '船到了。'), 'a')
  await acceptAllEditProposals()
  await proposals.acceptEditProposal('a')
  expect(await text()).toBe(body(...polished, '船来了。'))

  // The chosen one is gone again, and so is what has come with it.
  propose('船来了。', now, now + body('船来了。'))
  propose('船到了。', now, now + body('船到了。'), '船来了。')
  propose('灯亮了。', now, now + body('灯亮了。'))
  await acceptAllEditProposals()
  propose('天亮了。', now, now + body('天亮了。'), '船来了。', '船到了。')
  await proposals.acceptEditProposal('船来了。')
  await acceptAllEditProposals()
  expect(await text()).toBe(now + body('船来了。'))
  proposals.dismissEditProposal('天亮了。')

  // Also what both versions have in common.
  const first = body('雨住了。', '船来了。')
  propose('雨住了。', body('雨停了。'), first)
  propose('雨小了。', body('雨停了。'), body('雨小了。', '船来了。'), '雨住了。')
  await acceptAllEditProposals()
  store.updateChapter('p1-c1', { content: body('雨停了。') })
  await proposals.acceptEditProposal('雨住了。')
  expect(await text()).toBe(first)

  // What has taken in several continuations stands in the place of none.
  propose('c', now, now + body('船来了。'))
  propose('d', now, now + body('灯亮了。'))
  propose('e', now, body(...polished, '船到了。', '灯还亮着。'), 'c', 'd')
  await acceptAllEditProposals()
  expect(proposals.pendingEditProposals.value).toEqual([])

  // Another tab has got the newest into the text.
  propose('f', now, now + body('船来了。'))
  propose('g', now, now + body('船到了。'), 'f')
  const otherTab = createProposals(store)
  await acceptAllEditProposals()
  await otherTab.acceptAllEditProposals()
  expect(await text()).toBe(now + body('船到了。'))
})

it('an emptied chapter takes a new beginning, but not in the place of what somebody else has written meanwhile', async () => {
  const { store, host, bridge, receiveProposal, acceptEditProposal } = await openTexts()
  store.openChapterStudio()
  const stored = () => host.chapter('p1', 'p1-c1')!
  const edit = { chapterId: 'p1-c1', documentId: '', editType: 'append', preview: '', oldContent: '' }
  async function begin(line: string): Promise<string> {
    store.updateChapterContent('<p></p>')
    receiveProposal({ ...edit, proposalId: line, newContent: body(line) }, 'p1', line)
    await acceptEditProposal(line).catch(() => undefined)
    return stored().content
  }
  expect(await begin('甲')).toBe(body('甲'))
  await store.flushChapterMutations()
  stored().content = body('队友')
  expect(await begin('乙')).toBe(body('队友'))
  bridge.emit('onWorkspacePatch', { projectId: 'p1', serial: 1, changes: [], writtenBodies: { 'p1-c1': 2 } })
  await acceptEditProposal('乙')
  expect(stored().content).toBe(body('队友', '乙'))

  // What was typed last is still on its way to storage.
  store.updateChapterContent(body('试写'))
  const saving = store.flushChapterMutations()
  store.updateChapterContent('<p></p>')
  expect(store.removedBody()).toBe(body('队友', '乙'))
  await saving
  receiveProposal({ ...edit, proposalId: '丙', newContent: body('丙') }, 'p1', '丙')
  await acceptEditProposal('丙')
  expect(stored().content).toBe(body('丙'))
})

it('continuations keep their order, also where a later edit changes what the author has written meanwhile', async () => {
  const { store, receiveProposal, acceptAllEditProposals } = await openTexts()
  const propose = (proposalId: string, oldContent: string, newContent: string) => {
    const edit = { chapterId: 'p1-c1', documentId: '', editType: 'append', preview: '', proposalId }
    store.updateChapter('p1-c1', { content: oldContent })
    receiveProposal({ ...edit, oldContent, newContent }, 'p1', proposalId)
  }
  propose('a', body('雨停了。'), body('雨停了。', '一'))
  propose('b', body('雨还没停。'), body('雨还没停。', '二'))
  propose('c', body('雨还没停。'), body('雨下个不停。'))
  await acceptAllEditProposals()
  expect((await store.readChapterWithBody('p1-c1'))?.content).toBe(body('雨下个不停。', '一', '二'))
})

it('an edit of a document beside a chapter goes over nothing that was written since', async () => {
  const library = libraryOf(1)
  library.workspaces.p1!.chapterParallelDocuments = [
    aParallelDocument({ id: 'd1', chapterId: 'p1-c1', content: '<p>甲</p><p>乙</p>' }),
  ]
  const { store } = await startStore(library)
  const { receiveProposal, acceptEditProposal, acceptAllEditProposals, pendingEditProposals } = createProposals(store)
  const edit = { proposalId: 'e', chapterId: 'p1-c1', documentId: 'd1', editType: 'replace', preview: '' }
  receiveProposal({ ...edit, oldContent: '<p>甲</p><p>乙</p>', newContent: '<p>新</p><p>乙</p>' }, 'p1', 'reply')
  store.updateChapterParallelDocument('d1', { content: '<p>甲</p><p>乙丙</p>' })

  await acceptAllEditProposals()
  expect(store.chapterParallelDocuments).toMatchObject([{ content: '<p>新</p><p>乙丙</p>' }])
  expect(pendingEditProposals.value).toEqual([])

  // Documents have no versions.
  const late = { ...edit, proposalId: 'late', oldContent: '<p>甲</p><p>乙</p>', newContent: '<p>甲</p><p>改</p>' }
  receiveProposal(late, 'p1', 'reply')
  expect(await acceptEditProposal('late')).toBe(0)
  await acceptEditProposal('late')
  const contents = store.chapterParallelDocuments.map(({ content }) => content)
  expect(contents).toEqual(['<p>新</p><p>改丙</p>', '<p>新</p><p>乙丙</p>'])

  // A former version replaces nothing before another one was chosen.
  const now = { ...edit, oldContent: contents[0]! }
  for (const id of ['first', 'again'])
    receiveProposal({ ...now, proposalId: id, newContent: `${now.oldContent}<p>${id}</p>` }, 'p1', id, ['first'])
  await acceptEditProposal('first')
  expect(store.chapterParallelDocuments).toHaveLength(2)
  await acceptEditProposal('again')
  expect(store.chapterParallelDocuments).toHaveLength(3)
})
