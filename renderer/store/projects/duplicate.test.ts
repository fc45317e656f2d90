import { libraryOf, startStore } from '@renderer/testing/store-fixture'
import type { PlatformApi } from '@shared/channels'
import { aCharacter, aKnowledgeDocument } from '@shared/testing/builders'
import { expect, test, vi } from 'vitest'

/** Project p1 has eight chapters and a character whose picture lies in the folder of its original in p2. */
async function start() {
  const library = libraryOf(8, 1)
  library.workspaces.p1!.characters = [
    aCharacter({ id: 'hero', characterImages: ['assets/projects/p2/characters/lin/1.png'] }),
  ]
  const copyProjectAssets = vi.fn<PlatformApi['copyProjectAssets']>(async () => ({ success: true, copied: true }))
  return { ...(await startStore(library, { copyProjectAssets })), copyProjectAssets }
}

test('a copy has every text, also of a chapter that is opened while it is made', async () => {
  const { store, host } = await start()
  store.updateChapter('p1-c1', { content: '<p>刚写的</p>' })
  const read = host.api.readChapterFromDb.getMockImplementation()!
  host.api.readChapterFromDb.mockImplementationOnce(async (request) => {
    await store.ensureChapterBodyLoaded('p1-c8')
    return read(request)
  })

  const id = await store.duplicateProjectAsLocal('p1', { open: false })
  await store.persistWorkspace()

  const texts = (projectId: string) =>
    host.storage.payload.workspaces[projectId]?.chapters.map(({ content }) => content)
  expect(texts(id)).toEqual(texts('p1'))
  expect(texts(id)).toMatchObject({ 0: '<p>刚写的</p>', 7: '<p>正文8</p>' })
  expect([store.selectedProjectId, store.projects[0]?.title]).toEqual(['p1', 'p1 - 团队版'])

  const ofUnopened = await store.duplicateProjectAsLocal('p2', { open: false })
  await store.persistWorkspace()
  expect(texts(ofUnopened)).toEqual(['<p>正文1</p>'])

  const second = await store.duplicateProjectAsLocal(id)
  expect(store.projects[0]?.title).toMatch(/^p1 - 团队版 \d{4}\/\d\d?\/\d\d?$/)
  expect([store.selectedProjectId, store.currentView]).toEqual([second, 'workbench'])
})

test('a copy ties no chapter that its author has cut from the plan', async () => {
  const { store } = await start()
  store.createOutlineItem({ title: '第1章' })
  store.updateChapter('p1-c1', { outlineItemId: '' })
  const id = await store.duplicateProjectAsLocal('p1')
  expect(store.getProjectWorkspace(id).chapters[0]?.outlineItemId).toBe('')
})

test('a copy has documents of its own, which no later save of the original replaces', async () => {
  const { store } = await start()
  const own = aKnowledgeDocument({
    title: '盐税',
    content: '按官秤计',
    metadata: { documentKey: 'long-text::k1', chapterId: 'p1-c1' },
  })
  const ofLibrary = aKnowledgeDocument({
    id: 'k2',
    sourceType: 'reference-chunk',
    metadata: { referenceWorkId: 'r1' },
  })
  store.mergeKnowledgeDocuments([own, ofLibrary])
  const id = await store.duplicateProjectAsLocal('p1', { open: false })
  store.mergeKnowledgeDocuments([{ ...own, id: 'k3', content: '改按私秤' }])

  const copies = store.getProjectKnowledgeDocuments(id)
  const [chapter] = store.getProjectWorkspace(id).chapters
  expect(copies).toMatchObject([{ title: '盐税', content: '按官秤计', metadata: { chapterId: chapter?.id } }])
  expect(copies[0]?.id).not.toBe('k1')
})

test('a picture of a work that is not on this machine keeps its path until the file is here', async () => {
  const { store, copyProjectAssets } = await start()
  const away = 'assets/projects/away/characters/lin/1.png'
  store.updateCharacter('hero', { characterImages: [away] })
  const taken = async (copied: boolean) => {
    copyProjectAssets.mockResolvedValueOnce({ success: true, copied })
    await store.ensureProjectAssetPathsOwnedByProject('p1')
    return store.characters[0]?.characterImages
  }
  expect(await taken(false)).toEqual([away])
  expect(await taken(true)).toEqual(['assets/projects/p1/characters/hero/1.png'])
})

test('a failed save, read or file copy makes no project', async () => {
  const { store, host, copyProjectAssets } = await start()
  const duplicate = () => store.duplicateProjectAsLocal('p1')
  host.api.readChapterFromDb.mockResolvedValueOnce({ success: false })
  await expect(duplicate()).rejects.toThrow('复制前读取章节正文失败')
  copyProjectAssets.mockResolvedValueOnce({ success: false })
  await expect(duplicate()).rejects.toThrow('复制作品资源失败')
  host.api.mutateWorkspaceBatch.mockResolvedValue({ success: false, error: '磁盘已满' })
  store.updateChapter('p1-c1', { content: '<p>刚写的</p>' })
  await expect(duplicate()).rejects.toThrow('复制前保存正文失败：磁盘已满')
  expect(store.projects).toHaveLength(2)
})

test('taking borrowed pictures over keeps what is typed meanwhile, and the unopened chapters', async () => {
  const { store, host, copyProjectAssets } = await start()
  copyProjectAssets.mockImplementation(async () => {
    store.updateChapter('p1-c1', { content: '<p>刚写的</p>' })
    store.updateProject('p1', { title: '新书名', cover: 'assets/projects/p2/covers/1.png' })
    const renamed: [string, string] = ['assets/projects/p2/covers/1.png', 'assets/projects/p1/covers/2.png']
    return { success: true, copied: true, renamed: [renamed] }
  })

  expect(await store.ensureProjectAssetPathsOwnedByProject('p1')).toBe(true)
  expect(await store.ensureProjectAssetPathsOwnedByProject('p1')).toBe(false)
  await store.flushBeforeClose()

  const entityIds = [['lin', 'hero']]
  expect(copyProjectAssets.mock.calls).toEqual([[{ fromProjectId: 'p2', toProjectId: 'p1', entityIds, joins: true }]])
  expect(host.storage.payload.projects[0]).toMatchObject({ title: '新书名', cover: 'assets/projects/p1/covers/2.png' })
  expect(host.storage.payload.workspaces.p1).toMatchObject({
    characters: [{ characterImages: ['assets/projects/p1/characters/hero/1.png'] }],
    chapters: { 0: { content: '<p>刚写的</p>' }, 1: { content: '<p>正文2</p>' } },
  })
})
