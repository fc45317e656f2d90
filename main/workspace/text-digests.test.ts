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
  expect([book.chapters[0]!.humanizedContent, book.chapterVersions[0]!.content]).toEqual(
    [humanized, draft].map(digestOf),
  )

  book.chapterVersions.unshift(aVersion({ id: 'new', content: typed }))
  book.chapters[0]!.title = '第1章：雨夜'
  await save(page, 'here')
  // What it reads later is no change, either.
  book.chapterVersions[1]!.content = draft
  await save(page, 'here')
  expect(await storedTexts()).toEqual([humanized, typed, draft])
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

it('brings back no version of which a page has only the digest', async () => {
  const { loadDigests, save, store, storedTexts } = await openWithHistory()
  const page = await loadDigests('here')
  const db = await store.ensureWorkspaceDb()
  db.exec('DELETE FROM chapter_versions')
  page.workspaces.p1!.chapterVersions[0]!.title = '雨夜'
  await save(page, 'here')
  expect(await storedTexts()).toEqual([humanized])
})

it('a page of an older release hears the whole texts', async () => {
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
  expect(textsOf(channels.events('onWorkspaceSync').at(-1)!)).toEqual([humanized, draft].map(digestOf))
  await keep()
  await keep()
  expect(told().at(-1)).toMatchObject({ content: digestOf(`${typed}<p>甲</p>`) })

  await load('older')
  page.workspaces.p1!.chapters[1]!.title = '第2章'
  await publish()
  expect(textsOf(channels.events('onWorkspaceSync').at(-1)!)).toEqual(expect.arrayContaining([humanized, draft]))
  await keep()
  expect(told().at(-1)).toMatchObject({ content: `${typed}${typed}<p>甲</p>` })
})
