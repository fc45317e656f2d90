/*
 * These tests run the real store against a fake workspace host and compare what the page holds
 * with what ends up in the host's storage. Many start a store over a small library, change
 * `host.storage.payload` or a cold payload behind the store's back, and then either emit
 * `onWorkspaceSync` or load again. Saves wait on timers, so a check on storage comes after
 * `settle()` or an awaited call, while a check made before that sees only the immediate effect on
 * the page. Answers held back by `delayNextAnswer` let edits or account changes fall between a
 * request and its reply.
 */
import { registerWebPlatformAdapter } from '@renderer/platform/api'
import { useAppStore } from '@renderer/store'
import { installFakeBridge } from '@renderer/testing/fake-bridge'
import { createFakeWorkspaceHost, libraryOf, startStore } from '@renderer/testing/store-fixture'
import { normalizeCharacter } from '@shared/characters/normalize'
import { mergePatchImageList } from '@shared/images/patch-image-list'
import { normalizeOutlineItems } from '@shared/outline/items'
import { createOutlineVolume } from '@shared/outline/volumes'
import { SHORT_DRAMA_DEFAULT_VOLUME_SUMMARY } from '@shared/stand-ins/outline'
import { aParallelDocument } from '@shared/testing/builders'
import { textFingerprint } from '@shared/text/fingerprint'
import { createPinia, disposePinia, setActivePinia } from 'pinia'
import { describe, expect, it, onTestFinished, vi } from 'vitest'
import { delayNextAnswer, pass, settle, useFakeClock } from './testing'

useFakeClock()

const image = (name: string) => `assets/projects/p1/characters/hero/${name}.png`
const hero = (...images: string[]) => normalizeCharacter({ id: 'hero', name: '主角', characterImages: images })

describe('loading a short drama', () => {
  // The library has one chapter for two outline items: `o1` is linked to the chapter, whose title
  // differs from the item's, and `o2` has no chapter. Loading therefore has to make the second
  // episode.
  function drama() {
    const library = libraryOf(1)
    library.projects[0]!.projectKind = 'short-drama'
    Object.assign(library.workspaces.p1!.chapters[0]!, { title: '第1集：作者所题', outlineItemId: 'o1' })
    library.workspaces.p1!.outlineItems = normalizeOutlineItems([
      { id: 'o1', volumeId: 'p1-v1', title: '第1集：相遇' },
      { id: 'o2', volumeId: 'p1-v1', title: '第2集：误会' },
    ])
    return library
  }

  it('stores the episodes that it makes, and leaves the title of one whose text is not loaded', async () => {
    // Normalizing turns one stored chapter into two, and that difference in length is what makes
    // `applyWorkspaceState` schedule a fast save. Without it, the second title would exist on the
    // page only.
    const { host } = await startStore(drama())
    await settle()
    const titles = host.storage.payload.workspaces.p1?.chapters.map(({ title }) => title)
    expect(titles).toEqual(['第1集：作者所题', '第2集：误会'])
  })

  it('drops the empty volumes that older versions generated, as soon as its book is there', async () => {
    // With no project selected, the first load leaves the book on the shelf, so the cleanup in
    // `initialize` has no volumes to look at. Only the `books.onArrival` handler can remove the
    // volume later.
    const library = { ...drama(), selectedProjectId: '' }
    library.workspaces.p1!.outlineVolumes.push(
      createOutlineVolume({
        id: 'volume-1700000000000',
        title: '微短剧分集',
        summary: SHORT_DRAMA_DEFAULT_VOLUME_SUMMARY,
      }),
    )
    const { store, host } = await startStore(library)
    await settle()
    // Guards the first half of the rule: while the book is away, nothing may be cleaned up or
    // saved on its behalf.
    expect(host.api.saveWorkspace).not.toHaveBeenCalled()
    await store.openProject('p1')
    await settle()
    expect(host.storage.payload.workspaces.p1?.outlineVolumes).toHaveLength(1)
    // Leaving the volume out of the saved list is not enough. The removal is also queued as an
    // explicit delete, and that must travel with the same save.
    expect(host.storage.payload.__explicitCloudDeletes).toMatchObject([{ entityType: 'outline_volume' }])
  })

  it('lets no queued title overwrite the newer one of the outline', async () => {
    const { store, host } = await startStore(drama())
    const episodeId = store.chapters[1]!.id
    // Both edits concern one episode, since `chapters[1]` was made from `o2`. The chapter title is
    // queued first and the outline title follows before anything is sent, so a queue that replayed
    // the first edit last would store 先改.
    store.updateChapter(episodeId, { title: '第2集：先改' })
    store.updateOutlineItem('o2', { title: '第2集：后改' })
    await settle()
    expect(host.chapter('p1', episodeId)?.title).toBe('第2集：后改')
  })
})

it('makes up for a load that has failed as soon as it hears of works, so that it can save them', async () => {
  const { store, host, bridge } = await startStore(libraryOf(1))
  // `startStore` has already loaded once, so the flag is put back to get a page that has no loaded
  // workspace. The failure below then meets the same state as a failed first load.
  store.hasLoadedWorkspace = false
  host.api.loadWorkspace.mockResolvedValueOnce({ success: false, error: '网络连接已中断', payload: null })
  await store.initialize()
  expect(store.persistenceError).toBe('网络连接已中断')
  // The snapshot stands in for the load that failed: it must clear the error and allow saving
  // again, or the title change below would never reach storage.
  bridge.emit('onWorkspaceSync', host.coldPayload())
  await settle()
  store.updateProject('p1', { title: '改过的' })
  await settle()
  expect([store.persistenceError, host.storage.payload.projects[0]?.title]).toEqual([null, '改过的'])
})

it('loads the books anew that it holds, since another may have written them', async () => {
  const { store, host } = await startStore(libraryOf(1, 1, 1))
  // Opening `p2` and then `p1` leaves the page holding two of the three books. `load` sends
  // exactly these ids as `books`, so `p3` must still be missing after the second load.
  await store.openProject('p2')
  await store.openProject('p1')
  // Written straight into storage, so the store has no way to know of it. The new title shows up
  // only if the load fetches `p2` again instead of keeping the held copy.
  host.storage.payload.workspaces.p2!.chapters[0]!.title = '归档所题'
  await store.initialize()
  expect(Object.keys(store.projectWorkspaces).toSorted()).toEqual(['p1', 'p2'])
  expect(store.getProjectWorkspace('p2').chapters).toMatchObject([{ title: '归档所题' }])
})

describe('a snapshot from outside', () => {
  it('is older than the load that the page starts with', async () => {
    const host = createFakeWorkspaceHost(libraryOf(1, 1))
    const bridge = installFakeBridge(host.api)
    const pinia = setActivePinia(createPinia())
    onTestFinished(() => disposePinia(pinia))
    const store = useAppStore()
    // Not awaited, so that the snapshot arrives while the load is still under way. The store is
    // built by hand here because `startStore` is awaited before its store can be used.
    const starting = store.initialize()
    // The empty `workspaces` makes the outcome visible: if this snapshot won over the load, `p1`
    // would have no chapter, where one is expected.
    bridge.emit('onWorkspaceSync', { ...host.coldPayload(), workspaces: {} })
    await starting
    expect([store.selectedProjectId, store.chapters.length]).toEqual(['p1', 1])
  })

  it('keeps the place and the unsaved text, and is not published back', async () => {
    const { store, host, bridge } = await startStore(libraryOf(3, 1))
    store.selectChapter('p1-c2')
    await pass(0)
    store.updateChapterContent('<p>别章未存</p>', 'p1-c3')
    // Stands for text that is still in the editor and that the store has not been told of. The
    // flush has to run before the snapshot is applied, or the open chapter would lose these words.
    const remove = store.registerEditorFlush(() => store.updateChapterContent('<p>刚打的字</p>'))
    // This payload names another project and a lower generation. Neither may take hold: the page
    // stays on `p1-c2`, and its generation stays at 1 instead of falling to 0.
    bridge.emit('onWorkspaceSync', { ...host.coldPayload(), selectedProjectId: 'p2', __cloudSyncGeneration: 0 })
    remove()
    expect([store.selectedChapter?.content, store.cloudSyncGeneration]).toEqual(['<p>刚打的字</p>', 1])

    await settle()
    const stored = host.storage.payload.workspaces.p1?.chapters.map(({ content }) => content)
    // One value for each case: chapter 1 was not touched, chapter 2 came from the editor flush,
    // and chapter 3 was edited without being open.
    expect(stored).toEqual(['<p>正文1</p>', '<p>刚打的字</p>', '<p>别章未存</p>'])
    expect(host.api.publishWorkspaceSync).not.toHaveBeenCalled()
  })

  it('tells the author that the work on show is gone', async () => {
    const { store, host, bridge, notices } = await startStore(libraryOf(1, 1))
    await store.openProject('p1')
    const arriving = host.coldPayload()
    // The first project is the one on show, so both its summary and its workspace are taken out.
    // Of two projects one remains, and a single notice names the lost work.
    arriving.projects.shift()
    delete arriving.workspaces.p1
    bridge.emit('onWorkspaceSync', { ...arriving, __cloudSyncGeneration: 2 })
    expect([store.projects.length, notices]).toEqual([1, [expect.stringMatching(/》已在别处删除$/)]])
  })

  it('brings its own changes and keeps those of the page that it is too old for', async () => {
    const library = libraryOf(3, 1)
    library.workspaces.p1!.chapterParallelDocuments = [aParallelDocument({ id: 'd1', chapterId: 'p1-c1' })]
    const { store, host, bridge } = await startStore(library)
    // Taken before the page makes its edits, which is what makes the snapshot too old for them. It
    // still carries news of its own: a genre, a chapter title and the removal of `p2`.
    const arriving = host.coldPayload()
    Object.assign(arriving.projects[0]!, { genre: '别处所改' })
    Object.assign(arriving.workspaces.p1!.chapters[2]!, { title: '别处所题' })
    arriving.projects.pop()
    delete arriving.workspaces.p2

    store.updateProject('p1', { title: '新书名' })
    // `p2` is edited here but gone in the snapshot. A mere change of title does not keep a deleted
    // project, so it is missing from the stored projects below.
    store.updateProject('p2', { title: '已删之书' })
    store.deleteChapter('p1-c2')
    store.updateChapterParallelDocument('d1', { content: '<p>旁稿</p>' })
    // The imported project is unknown to the snapshot too, yet must survive. Being absent from a
    // payload thus means deleted for `p2`, but merely too new for this one.
    const imported = store.importProjectData({ chapters: [{ title: '一', content: '<p>导入</p>' }] })
    store.openProject('p1')
    const added = store.createChapter()
    store.updateChapterContent('<p>新章</p>')
    bridge.emit('onWorkspaceSync', arriving)
    expect(store.selectedChapterId).toBe(added)

    await settle()
    const { projects, workspaces } = host.storage.payload
    expect(projects).toMatchObject([{ id: imported }, { title: '新书名', genre: '别处所改' }])
    expect(workspaces[imported]?.chapters).toMatchObject([{ content: '<p>导入</p>' }])
    // The merge works below the level of the book. Chapter 2 stays deleted although the snapshot
    // has it, chapter 3 takes the foreign title and keeps its text, and the new chapter and the
    // parallel document keep what was typed.
    expect(workspaces.p1).toMatchObject({
      chapters: [
        { content: '<p>正文1</p>' },
        { title: '别处所题', content: '<p>正文3</p>' },
        { content: '<p>新章</p>' },
      ],
      chapterParallelDocuments: [{ content: '<p>旁稿</p>' }],
    })
  })

  it('does not bring back what the page published and then took back', async () => {
    const { store, host, bridge } = await startStore()
    const added = store.createChapter()
    store.updateProject('p1', { title: '暂名' })
    // Long enough for the added chapter and the title 暂名 to be published, as the payload replayed
    // below shows.
    await pass(400)
    store.deleteChapter(added)
    // Back at its first value, the title looks unchanged when compared with the first load, while
    // the page's own published payload still says 暂名. That echo must not count as news from
    // elsewhere.
    store.updateProject('p1', { title: 'p1' })
    bridge.emit('onWorkspaceSync', host.api.publishWorkspaceSync.mock.lastCall![0])
    expect([store.chapters.length, store.currentProject?.title]).toEqual([3, 'p1'])
  })

  it('never blanks the open chapter, nor writes its older text over the stored one', async () => {
    const { store, host, bridge } = await startStore()
    host.chapter('p1', 'p1-c1')!.content = '<p>别处所改</p>'
    // Has to be set up before the snapshot, which is what starts the new read of the open chapter.
    // The save below then runs while the page still shows the older text.
    const answer = delayNextAnswer(host.api.readChapterFromDb)
    bridge.emit('onWorkspaceSync', host.coldPayload())
    await store.persistWorkspace()
    expect([store.selectedChapter?.content, store.getChapterBodyLoadState('p1-c1')]).toEqual(['<p>正文1</p>', 'loaded'])
    expect(host.chapter('p1', 'p1-c1')?.content).toBe('<p>别处所改</p>')

    answer()
    await settle()
    expect(store.selectedChapter?.content).toBe('<p>别处所改</p>')
  })

  // The fingerprint in `replaces` names the text that the typing was based on. In both orders this
  // is 正文1, the text last shown, and not 别处所写, which is in storage but has not appeared in the
  // editor.
  it.each(['before', 'after'])(
    'counts no text as read that the editor has not shown, when typed %s it',
    async (time) => {
      const { store, host, bridge } = await startStore()
      await pass(0)
      const type = () => store.updateChapterContent('<p>刚打的字</p>')
      if (time === 'before') type()
      host.chapter('p1', 'p1-c1')!.content = '<p>别处所写</p>'
      const answer = delayNextAnswer(host.api.readChapterFromDb)
      bridge.emit('onWorkspaceSync', host.coldPayload())
      if (time === 'after') type()
      await settle()
      // Released only after the save has gone out, so the mutation is built while the newer text
      // is still on its way.
      answer()
      const [request] = host.api.mutateWorkspaceBatch.mock.lastCall!
      expect(request.mutations).toMatchObject([{ replaces: textFingerprint('<p>正文1</p>') }])
    },
  )

  it('drops no chapter that is being written', async () => {
    const { store, host, bridge } = await startStore()
    store.updateChapterContent('<p>未存</p>')
    // Takes `p1-c1` out of storage while it is open with unsaved text. The chapter must stay on
    // the page and be written back with that text.
    host.storage.payload.workspaces.p1!.chapters.shift()
    bridge.emit('onWorkspaceSync', host.coldPayload())
    await settle()
    expect(store.selectedChapter?.content).toBe('<p>未存</p>')
    expect(host.chapter('p1', 'p1-c1')?.content).toBe('<p>未存</p>')

    store.updateChapterContent('<p>随作品删去</p>')
    // Here the whole project is gone, not just a chapter. Unsaved text does not hold it, and the
    // text that can no longer be stored must leave no error behind.
    host.storage.payload = libraryOf()
    bridge.emit('onWorkspaceSync', host.coldPayload())
    await settle()
    expect([store.projects, store.persistenceError]).toEqual([[], null])
  })

  it('marks new images as unread for as long as their owner has them, also after a restart', async () => {
    const library = libraryOf(1)
    library.workspaces.p1!.characters = [hero(image('a'), image('b'))]
    const { store, host, bridge } = await startStore(library)
    const unreadAfter = (...names: string[]) => {
      library.workspaces.p1!.characters = [hero(...names.map(image))]
      bridge.emit('onWorkspaceSync', host.coldPayload())
      return store.hasWorkspaceImageUnread('p1', 'character', 'hero')
    }
    // Each call compares with the one before. From a, b to b, a is a mere change of order; a, c
    // brings c and sets the mark; with only a left, c is gone and so is its mark.
    expect([unreadAfter('b', 'a'), unreadAfter('a', 'c'), unreadAfter('a')]).toEqual([false, true, false])
    expect(store.workspaceImageResolveGeneration).toBe(1)

    library.workspaces.p1!.characters = [hero(image('c'))]
    // A second store over the same library reports c as unread right after its first load, without
    // any snapshot.
    const restarted = (await startStore(library)).store
    expect(restarted.hasWorkspaceImageUnread('p1', 'character', 'hero')).toBe(true)
    const key = 'plotvane:workspace-image-unread'
    // Read before the mark is cleared, so that the event below can replay it as the value another
    // window holds.
    const marks = localStorage.getItem(key)
    restarted.clearWorkspaceImageUnread('p1', 'character', 'hero')
    expect(restarted.hasWorkspaceImageUnread('p1', 'character', 'hero')).toBe(false)
    // As another window writes it.
    window.dispatchEvent(new StorageEvent('storage', { key, newValue: marks }))
    expect(restarted.hasWorkspaceImageUnread('p1', 'character', 'hero')).toBe(true)
  })
})

it('takes over only the named and the new asset cards of a partial load', async () => {
  const library = libraryOf(1)
  const cards = (role: string, ...ids: string[]) => ids.map((id) => normalizeCharacter({ id, name: id, role }))
  library.workspaces.p1!.characters = cards('旧', 'a', 'b', 'c')
  const { store, host } = await startStore(library)
  library.workspaces.p1!.characters = cards('新', 'd', 'b', 'a')

  expect(await store.refreshProjectAssets('p1', { characters: ['b', 'c'] })).toBe(true)
  // Only b is both named and delivered, so it alone is replaced. The answer also has a newer a,
  // which was not named and stays old; c was named but is absent and is kept; d is new and goes to
  // the end.
  expect(store.characters.map(({ id, role }) => id + role)).toEqual(['a旧', 'b新', 'c旧', 'd新'])
  expect(host.api.loadWorkspace).toHaveBeenLastCalledWith({ partial: true, projectId: 'p1', takesDigests: true })
})

it('keeps what the author writes and deletes while the cards of a job arrive', async () => {
  const library = libraryOf(1)
  const cards = (role: string) =>
    ['a', 'b'].map((id) => normalizeCharacter({ id, name: id, role, description: '旧稿' }))
  library.workspaces.p1!.characters = cards('')
  const { store, host } = await startStore(library)
  library.workspaces.p1!.characters = cards('女主')
  // Holds the answer back so that the edit and the deletion below fall between the request and its
  // arrival.
  const arrive = delayNextAnswer(host.api.loadWorkspace)
  const refreshed = store.refreshProjectAssets('p1', { characters: ['a', 'b'] })
  store.updateCharacter('a', { description: '新稿' })
  store.deleteCharacter('b')
  arrive()
  await refreshed
  // The cards are merged field by field: `role` comes from the answer, `description` from the
  // author. Card b is in the answer too, but its deletion is newer.
  expect(store.characters).toMatchObject([{ id: 'a', role: '女主', description: '新稿' }])
})

it('accepts from outside only images below the assets folder', () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  // Backslashes and outer blanks are evened out, so the first two entries become one path. The
  // missing list is skipped, and the data address and the path with `..` are the two refused ones,
  // reported in a single warning.
  const lists = [['assets\\p\\a.png', ' assets/p/a.png '], null, ['data:image/png;base64,AA', 'assets/../x']]
  expect(mergePatchImageList(...lists)).toEqual(['assets/p/a.png'])
  expect(warn).toHaveBeenCalledExactlyOnceWith(expect.any(String), expect.objectContaining({ count: 2 }))
})

it('holds a change of account up for what would be lost with it, but not for text', async () => {
  const { store, host } = await startStore()
  vi.stubGlobal('plotVane', undefined)
  registerWebPlatformAdapter(host.api)
  const full = { success: false, error: '磁盘已满' } as const
  // From here on the host refuses text. The first call of `saveBeforeAccountChange` must still
  // resolve, although the new text could not be stored.
  host.api.mutateWorkspaceBatch.mockResolvedValue(full)
  await store.persistWorkspace()
  store.updateChapterContent('<p>新</p>')
  await store.saveBeforeAccountChange()
  // Now whole saves fail as well. The new character depends on such a save, so this time the
  // change of account is held up with the host's own error.
  host.api.saveWorkspace.mockResolvedValue(full)
  store.createCharacter({ name: '林晚' })
  await expect(store.saveBeforeAccountChange()).rejects.toThrow('磁盘已满')
})

it('lets nothing of the previous account reach the next one in the web edition', async () => {
  const { store, host } = await startStore()
  // Without the desktop bridge the store is in the web edition. `reloadWebWorkspace` returns at
  // once while a bridge is there, and the rest of the test would check nothing.
  vi.stubGlobal('plotVane', undefined)
  registerWebPlatformAdapter(host.api)
  host.storage.generation = 2
  const answer = delayNextAnswer(host.api.saveWorkspace)
  const saving = store.persistWorkspace()
  await pass(0)
  // Typed while the earlier save is still unanswered, so it is pending when the account changes.
  // The last check proves that it was never sent.
  store.updateChapterContent('<p>上一个账号</p>')
  const stop = vi.fn()
  store.registerManualTask({ key: 'batch', kind: 'other', label: '批量初稿', onCancel: stop })

  await store.reloadWebWorkspace(false, true)
  expect(stop).toHaveBeenCalledOnce()
  // The save of the previous account is answered only after the reset. Its late result must change
  // neither the emptied projects nor the error state.
  answer()
  await saving
  // A change that would normally be saved. Signed out, the page counts as hydrated but has no
  // loaded workspace, so the number of saves stays at the one made before the switch.
  store.setTheme('forest')
  await settle()
  expect([store.projects, store.hasHydrated, store.persistenceError]).toEqual([[], true, null])
  expect(host.api.saveWorkspace).toHaveBeenCalledTimes(1)
  expect(host.api.mutateWorkspaceBatch).not.toHaveBeenCalled()
})
