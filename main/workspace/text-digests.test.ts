import { aChapter, aPayload, aVersion } from '@shared/testing/builders'
import { sampleChapterBody } from '@shared/testing/large-workspace'
import { digestOf } from '@shared/text/digest'
import { normalizeWorkspacePayload } from '@shared/workspace/payload'
import { expect, it } from 'vitest'
import { accepted, aMutation, openSeededWorkspace } from './testing'

const [draft, humanized, typed] = [1, 2, 3].map((seed) => sampleChapterBody(600, seed)) as [string, string, string]

async function openWithHistory() {
  const workspace = await openSeededWorkspace(
    aPayload({
      chapters: [aChapter({ content: '<p>甲</p>', humanizedContent: humanized }), aChapter({ id: 'c2' })],
      chapterVersions: [aVersion({ id: 'old', content: draft })],
    }),
  )
  const { channels } = workspace
  async function loadDigests(windowId: string) {
    const answer = accepted(await channels.invoke('loadWorkspace', { books: [], takesDigests: true }, windowId))
    return structuredClone(normalizeWorkspacePayload(answer.payload))
  }
  const storedTexts = async () => {
    const { chapters, chapterVersions } = (await workspace.stored()).workspaces.p1!
    return [chapters[0]!.humanizedContent, ...chapterVersions.map(({ content }) => content)]
  }
  return { ...workspace, loadDigests, storedTexts }
}

it('gives a page the digests of long texts, and takes none of them for a text', async () => {
  const { loadDigests, save, store, storedTexts, channels } = await openWithHistory()
  const page = await loadDigests('here')
  const book = page.workspaces.p1!
  expect([book.chapters[0]!.humanizedContent, book.chapterVersions]).toEqual([digestOf(humanized), []])

  book.chapters[0]!.title = '第1章：雨夜'
  await save(page, 'here')
  expect(await storedTexts()).toEqual([humanized, draft])
  const mutations = [aMutation('c1', { humanizedContent: digestOf(draft) })]
  expect(await channels.invoke('mutateWorkspaceBatch', { mutations })).toMatchObject({ success: false })

  // Another window has written it meanwhile, and the page has the digest of the text before.
  await store.writeChapter('p1', 'c1', { humanizedContent: typed })
  expect((await loadDigests('there')).workspaces.p1!.chapters[0]!.humanizedContent).toBe(digestOf(typed))
  book.chapters[1]!.title = '第2章'
  await save(page, 'here')
  expect((await storedTexts())[0]).toBe(typed)

  book.chapters[0]!.humanizedContent = ''
  await save(page, 'here')
  expect((await storedTexts())[0]).toBe('')
})

it('keeps the versions that a page does not know, and changes none that it brings again', async () => {
  const { loadDigests, load, save, storedTexts, channels } = await openWithHistory()
  const versionsOf = async (chapterIds?: string[]) =>
    accepted(await channels.invoke('listChapterVersions', { projectId: 'p1', chapterIds })).versions
  const page = await loadDigests('here')
  const older = await load('older')
  page.workspaces.p1!.chapterVersions = [aVersion({ id: 'new', chapterId: 'c2', content: typed })]
  await save(page, 'here')
  page.workspaces.p1!.chapterVersions = [aVersion({ id: 'old', title: '另一章', content: typed })]
  await save(page, 'here')
  older.workspaces.p1!.chapterVersions = []
  await save(older, 'older')
  expect((await storedTexts()).slice(1).sort()).toEqual([draft, typed].sort())
  expect(await versionsOf(['c1'])).toMatchObject([{ id: 'old', content: digestOf(draft) }])
  expect(await versionsOf()).toEqual([...(await versionsOf(['c2'])), ...(await versionsOf(['c1']))])

  // They go with their chapter.
  page.workspaces.p1!.chapters.shift()
  await save(page, 'here')
  expect(await versionsOf()).toMatchObject([{ id: 'new' }])
})

it('a page of an older release hears the whole texts, and of every version', async () => {
  const { loadDigests, load, store, channels } = await openWithHistory()
  const page = await loadDigests('here')
  const textsOf = ({ workspaces }: typeof page) => {
    const { chapters, chapterVersions } = workspaces.p1!
    return [chapters[0]!.humanizedContent, ...chapterVersions.map(({ content }) => content)]
  }
  const publish = () => channels.invoke('publishWorkspaceSync', structuredClone(page), 'here')
  const keep = () => store.replaceChapterBody('p1', 'c1', (text) => typed + text)
  const told = () => {
    const changes = channels.events('onWorkspacePatch').flatMap((patch) => patch.changes)
    return changes.filter(({ entityType }) => entityType === 'chapter_version').map(({ payload }) => payload)
  }

  await loadDigests('seeding')
  await publish()
  expect(textsOf(channels.events('onWorkspaceSync').at(-1)!)).toEqual([digestOf(humanized)])
  await keep()
  await keep()
  expect(told().at(-1)).toMatchObject({ content: digestOf(`${typed}<p>甲</p>`) })

  await load('older')
  page.workspaces.p1!.chapters[1]!.title = '第2章'
  page.workspaces.p1!.chapterVersions = [aVersion({ id: 'unsaved', content: '<p>乙</p>' })]
  await publish()
  expect(textsOf(channels.events('onWorkspaceSync').at(-1)!)).toEqual(
    expect.arrayContaining([humanized, '<p>乙</p>', draft]),
  )
  await keep()
  expect(told().at(-1)).toMatchObject({ content: `${typed}${typed}<p>甲</p>` })
})
