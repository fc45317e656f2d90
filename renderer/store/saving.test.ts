import { type FakeWorkspaceHost, libraryOf, startStore } from '@renderer/testing/store-fixture'
import { normalizeAiRun } from '@shared/knowledge/ai-runs'
import { aChapter, aParallelDocument, aPayload } from '@shared/testing/builders'
import { describe, expect, it } from 'vitest'
import { delayNextAnswer, pass, settle, useFakeClock } from './testing'

useFakeClock()

const batches = (host: FakeWorkspaceHost) => host.api.mutateWorkspaceBatch.mock.calls.map(([sent]) => sent.mutations)
const body = (host: FakeWorkspaceHost, chapterId: string) => host.chapter(chapterId.slice(0, 2), chapterId)?.content

describe('typing', () => {
  it('sends quick edits as one mutation with the last text, and no snapshot', async () => {
    const { store, host } = await startStore()
    store.updateChapterTitle('新标题')
    for (const text of ['一', '一二', '一二三']) {
      store.updateChapterContent(`<p>${text}</p>`)
      await pass(200)
    }
    expect(store.isPersistencePending).toBe(true)
    await settle()

    expect(batches(host)).toMatchObject([[{ payload: { title: '新标题', content: '<p>一二三</p>' } }]])
    expect(host.api.saveWorkspace).not.toHaveBeenCalled()
    expect(host.api.publishWorkspaceSync).not.toHaveBeenCalled()
    expect([store.isPersistencePending, store.scheduledPersistAt]).toEqual([false, null])
  })

  it('is saved while the author goes on without a pause', async () => {
    const { store, host } = await startStore()
    for (let words = 1; words <= 10; words++) {
      store.updateChapterContent(`<p>${'雨'.repeat(words)}</p>`)
      store.updateOutlineVolume('p1-v1', { summary: '潮'.repeat(words) })
      await pass(500)
    }
    expect(body(host, 'p1-c1')?.length).toBeGreaterThan('<p></p>'.length + 7)
    expect(host.storage.payload.workspaces.p1?.outlineVolumes[0]?.summary.length).toBeGreaterThan(7)
  })

  it('counts as unsaved work, which a setting, the opening of a chapter or a run that the host logs does not', async () => {
    const { store, bridge } = await startStore()
    store.updateAppSetting('darkMode', true)
    store.selectChapter('p1-c2')
    bridge.emit('onAiRunEvent', { projectId: 'p1', meta: normalizeAiRun({ id: 'run' }) })
    expect(store.aiRuns).toHaveLength(1)
    expect([store.isPersistencePending, store.hasUnsavedWork]).toEqual([true, false])
    for (const work of [() => store.updateChapterTitle('新标题'), () => store.createOutlineItem()]) {
      await settle()
      expect(store.hasUnsavedWork).toBe(false)
      work()
      expect(store.hasUnsavedWork).toBe(true)
    }
  })

  it('in a parallel document is stored when it is left, and a new name soon, not after minutes', async () => {
    const chapterParallelDocuments = [aParallelDocument({ id: 'd1' })]
    const { store, host } = await startStore(aPayload({ chapters: [aChapter()], chapterParallelDocuments }))
    const stored = () => host.storage.payload.workspaces.p1?.chapterParallelDocuments[0]
    store.selectChapterDocument('c1', 'd1')
    store.updateChapterParallelDocument('d1', { title: '新名' })
    await pass(2000)
    expect(stored()?.title).toBe('新名')
    store.updateChapterParallelDocument('d1', { content: '<p>新镜头</p>' })
    store.selectChapter('c1')
    await pass(2000)
    expect(stored()?.content).toBe('<p>新镜头</p>')
  })

  it('keeps an edit that is made while the one before waits for its receipt', async () => {
    const { store, host } = await startStore()
    const answer = delayNextAnswer(host.api.mutateWorkspaceBatch)
    store.updateChapterContent('<p>旧</p>')
    await pass(800)
    store.updateChapterContent('<p>新</p>')
    await pass(800)
    answer()
    await settle()
    expect(body(host, 'p1-c1')).toBe('<p>新</p>')
  })

  it('sends the same mutation again after a lost answer', async () => {
    const { store, host } = await startStore()
    host.api.mutateWorkspaceBatch.mockRejectedValueOnce(new Error('连接中断'))
    store.updateChapterContent('<p>新</p>')
    await pass(1000)
    expect(store.persistenceError).toBe('连接中断')

    await store.flushChapterMutations()
    expect(batches(host)[1]).toEqual(batches(host)[0])
    expect(store.persistenceError).toBeNull()
  })

  it('tries a failed save again by itself, with growing pauses, until the disk has room', async () => {
    const { store, host } = await startStore()
    const save = host.api.mutateWorkspaceBatch.getMockImplementation()!
    host.api.mutateWorkspaceBatch.mockResolvedValue({ success: false, error: '磁盘已满' })
    store.updateChapterContent('<p>新</p>')
    await pass(120_000)
    expect(batches(host).length).toBeLessThan(10)

    host.api.mutateWorkspaceBatch.mockImplementation(save)
    await pass(30_000)
    expect([body(host, 'p1-c1'), store.persistenceError]).toEqual(['<p>新</p>', null])
  })

  it('cuts batches at 500 and by project', async () => {
    const { store, host } = await startStore(libraryOf(501, 1))
    await store.ensureProjectWorkspace('p2')
    for (const { id } of store.chapters) store.updateChapter(id, { status: 'final' })
    store.updateChapterContent('<p>另一本</p>', 'p2-c1')
    await store.flushChapterMutations()
    expect(batches(host).map((batch) => batch.length)).toEqual([500, 1, 1])
    expect(body(host, 'p2-c1')).toBe('<p>另一本</p>')
  })

  it('saves the other chapters of a batch in which one is refused, and their later edits', async () => {
    const { store, host } = await startStore()
    host.storage.payload.workspaces.p1!.chapters.splice(1, 1)
    store.updateChapter('p1-c2', { title: '改名' })
    store.updateChapterContent('<p>照常</p>')
    await settle()
    expect(body(host, 'p1-c1')).toBe('<p>照常</p>')
    expect(store.persistenceError).toBe('章节不存在或不属于当前项目：p1-c2')

    store.updateChapterContent('<p>继续</p>')
    await settle()
    expect(body(host, 'p1-c1')).toBe('<p>继续</p>')
    expect(store.hasPendingChapterMutation('p1', 'p1-c2')).toBe(true)
  })

  it.each([{ status: 'done' }, { summary: '导入\0' }])('is not held back by a field like %o', async (fields) => {
    const { store, host } = await startStore()
    store.updateChapter('p1-c1', fields)
    store.updateChapterContent('<p>照常</p>')
    await settle()
    expect(host.chapter('p1', 'p1-c1')).toMatchObject({ ...fields, content: '<p>照常</p>' })
    expect([store.persistenceError, store.isPersistencePending]).toEqual([null, false])
  })

  it('tells when a receipt leaves a mutation out', async () => {
    const { store, host } = await startStore()
    const receipt = { durableSequence: 1, acknowledgedMutationIds: [] }
    host.api.mutateWorkspaceBatch.mockResolvedValueOnce({ success: true, receipt })
    const overrides = store.selectedChapter!.assetAssociationOverrides
    const confirm = () => store.queueAndConfirmChapterAssetAssociationMutation('p1', 'p1-c1', overrides)
    await expect(confirm()).rejects.toThrow('部分章节尚未确认保存，正文仍保留在页面中')
    await confirm()
    expect(store.persistenceError).toBeNull()
  })

  it('stores a new chapter before its text', async () => {
    const { store, host } = await startStore()
    const chapterId = store.createChapter()
    store.updateChapterContent('<p>新章</p>')
    await pass(800)
    expect(host.chapter('p1', chapterId)?.content).toBe('<p>新章</p>')
    expect(store.persistenceError).toBeNull()
  })

  it('survives with incremental saving switched off', async () => {
    const { store, host } = await startStore()
    host.api.mutateWorkspaceBatch.mockResolvedValue({ success: false, fallbackToSnapshot: true, error: '已关闭' })
    for (const text of ['<p>一</p>', '<p>二</p>']) {
      store.updateChapterContent(text)
      await settle()
      expect(body(host, 'p1-c1')).toBe(text)
    }
    expect([store.persistenceError, store.isPersistencePending]).toEqual([null, false])
  })
})

describe('an emptied chapter', () => {
  it.each([
    ['by mutations', false],
    ['by snapshots', true],
  ])('keeps its stored text and holds nothing else back, saved %s', async (_, fallbackToSnapshot) => {
    const { store, host, notices } = await startStore()
    if (fallbackToSnapshot) host.api.mutateWorkspaceBatch.mockResolvedValue({ success: false, fallbackToSnapshot })
    store.openChapterStudio()
    store.updateChapter('p1-c1', { content: '<p></p>', title: '改名' })
    await settle()
    expect(await store.persistWorkspace()).toMatchObject({ success: true })
    expect(host.chapter('p1', 'p1-c1')).toMatchObject({ title: '改名', content: '<p>正文1</p>' })
    expect([store.selectedChapter?.content, notices]).toEqual(['<p></p>', []])

    store.selectChapter('p1-c2')
    await settle()
    store.updateChapterContent('<p>第二章</p>')
    await settle()
    expect([body(host, 'p1-c1'), body(host, 'p1-c2')]).toEqual(['<p>正文1</p>', '<p>第二章</p>'])
    expect(store.chapters[0]?.content).toBe('<p>正文1</p>')
    expect(notices).toEqual([expect.stringContaining('正文不能清空')])
    expect(store.persistenceError).toBeNull()
  })

  it('takes new text without a word', async () => {
    const { store, host, notices } = await startStore()
    store.openChapterStudio()
    store.updateChapterContent('')
    await settle()
    store.updateChapterContent('<p>重写</p>')
    store.selectChapter('p1-c2')
    await settle()
    expect([body(host, 'p1-c1'), notices]).toEqual(['<p>重写</p>', []])
  })

  it('is no error either when only the host knew of its text', async () => {
    const { store, host, notices } = await startStore()
    store.openChapterStudio()
    const chapterId = store.createChapter()
    await settle()
    host.chapter('p1', chapterId)!.content = '<p>助手所写</p>'
    store.updateChapterContent('<p></p>')
    await settle()
    expect(store.persistenceError).toBeNull()
    store.setPanel('overview')
    await settle()
    expect([store.selectedChapter?.content, notices.length]).toEqual(['<p>助手所写</p>', 1])
  })
})

describe('snapshots', () => {
  it('are not sent again for what mutations and body reads changed', async () => {
    const { store, host } = await startStore(libraryOf(10))
    await store.persistWorkspace()
    store.updateChapterContent('<p>很长很长的新正文</p>')
    await store.ensureChapterBodiesLoaded(store.chapters.map(({ id }) => id))
    await store.persistWorkspace()
    expect(host.api.saveWorkspace).toHaveBeenCalledTimes(1)
    expect(body(host, 'p1-c1')).toBe('<p>很长很长的新正文</p>')

    store.updateCurrentWorkspace((workspace) => ({ ...workspace, propUnifiedPrefix: '前缀' }))
    await store.persistWorkspace()
    expect(host.storage.payload.workspaces.p1?.propUnifiedPrefix).toBe('前缀')
  })

  it('are never put off by an autosave', async () => {
    const { store, host } = await startStore()
    for (let minute = 0; minute < 5; minute += 1) {
      store.schedulePersist()
      await pass(60_000)
    }
    expect(host.api.saveWorkspace).toHaveBeenCalledTimes(1)

    store.createPlotThread()
    store.schedulePersist()
    await pass(1000)
    expect(host.api.saveWorkspace).toHaveBeenCalledTimes(2)
  })

  it('run once more for who asks during a save', async () => {
    const { store, host } = await startStore()
    const answer = delayNextAnswer(host.api.saveWorkspace)
    void store.persistWorkspace()
    await pass(0)
    store.updateProject('p1', { title: '新书名' })
    store.updateChapterContent('<p>新</p>')
    const joined = Promise.all([store.persistWorkspace(), store.flushChapterMutations()])
    answer()
    await joined
    expect([host.storage.payload.projects[0]?.title, body(host, 'p1-c1')]).toEqual(['新书名', '<p>新</p>'])
  })

  it('that fail do not keep typed text from being saved, and are tried again', async () => {
    const { store, host } = await startStore()
    const save = host.api.saveWorkspace.getMockImplementation()!
    host.api.saveWorkspace.mockResolvedValue({ success: false, error: '写入失败' })
    store.createPlotThread()
    store.updateChapterContent('<p>新</p>')
    await settle()
    expect([body(host, 'p1-c1'), store.persistenceError]).toEqual(['<p>新</p>', '写入失败'])
    expect(host.api.saveWorkspace.mock.calls.length, 'the tries pause').toBeLessThan(8)

    host.api.saveWorkspace.mockImplementation(save)
    store.updateChapterContent('<p>更新</p>')
    await settle()
    expect([host.storage.payload.workspaces.p1?.plotThreads.length, store.persistenceError]).toEqual([1, null])
  })

  it('that are skipped are no success, and keep their deletions for the save after the newer workspace', async () => {
    const { store, host, bridge } = await startStore()
    store.updateChapter('p1-c2', { content: '<p>将删</p>' })
    store.deleteChapter('p1-c2')
    host.storage.generation = 2
    expect(await store.persistWorkspace()).toMatchObject({ success: false, skipped: true })
    expect(store.persistenceError).toContain('工作区已更新')

    bridge.emit('onWorkspaceSync', host.coldPayload())
    await settle()
    const deletion = { projectId: 'p1', entityType: 'chapter', entityId: 'p1-c2' }
    expect(host.storage.payload.__explicitCloudDeletes).toEqual([deletion])
    expect([store.persistenceError, batches(host)]).toEqual([null, []])
    expect(host.chapter('p1', 'p1-c2')).toBeUndefined()
  })

  it('that are skipped after the newer workspace has arrived are sent again', async () => {
    const { store, host, bridge } = await startStore()
    store.createPlotThread()
    store.updateChapterContent('<p>新</p>')
    host.storage.generation = 2
    const answer = delayNextAnswer(host.api.saveWorkspace)
    await pass(800)
    bridge.emit('onWorkspaceSync', host.coldPayload())
    answer()
    await settle()
    expect(host.storage.payload.workspaces.p1?.plotThreads).toHaveLength(1)
    expect([body(host, 'p1-c1'), store.persistenceError]).toEqual(['<p>新</p>', null])
  })

  it('leave nothing to publish', async () => {
    const { store, host } = await startStore()
    store.updateOutlineVolume('p1-v1', { summary: '潮' })
    await store.persistWorkspace()
    await settle()
    expect(host.api.publishWorkspaceSync).not.toHaveBeenCalled()
  })

  it('carry at most 500 deletions each, until none is left', async () => {
    const { store, host } = await startStore(libraryOf(502))
    store.deleteChapters(store.chapters.slice(1).map(({ id }) => id))
    await settle()
    expect(host.api.saveWorkspace.mock.calls.map(([sent]) => sent.__explicitCloudDeletes?.length)).toEqual([500, 1])
    expect(host.api.publishWorkspaceSync.mock.calls[0]?.[0].__explicitCloudDeletes).toHaveLength(500)
  })
})

describe('after a failed load', () => {
  it.each([
    ['is refused', async () => ({ success: false as const, error: '数据库已损坏' })],
    ['throws', () => Promise.reject(new Error('数据库已损坏'))],
  ])('that %s, nothing is sent and the error stays', async (_, loadWorkspace) => {
    const { store, host } = await startStore(libraryOf(3), { loadWorkspace })
    expect(store.hasHydrated).toBe(true)
    store.createProjectWorkspace({ project: { title: '新书', genre: '科幻' } })
    store.updateChapterContent('<p>新</p>')
    store.updateAppSetting('darkMode', true)
    expect(await store.persistWorkspace()).toEqual({ success: false, error: '数据库已损坏' })
    await store.persistAppSettings()
    store.flushWorkspaceSync()
    await store.flushBeforeClose()
    await settle()

    for (const member of Object.values(host.api)) expect(member).not.toHaveBeenCalled()
    expect(store.persistenceError).toBe('数据库已损坏')
  })
})

describe('closing', () => {
  it("saves the editor's last words, the workspace and the settings", async () => {
    const { store, host } = await startStore()
    store.registerEditorFlush(() => store.updateChapterContent('<p>最后一句</p>'))
    store.updateAppSetting('uiScale', 1.25)
    const closing = store.flushBeforeClose()
    // A page that is being unloaded gets no second turn.
    expect(host.api.publishWorkspaceSync.mock.lastCall?.[0].workspaces.p1?.chapters[0]?.content).toBe('<p>最后一句</p>')

    expect(await closing).toMatchObject({ success: true })
    expect([body(host, 'p1-c1'), host.storage.payload.appSettings.uiScale]).toEqual(['<p>最后一句</p>', 1.25])
    expect(host.api.saveAppSettings).toHaveBeenCalledTimes(1)
    expect(store.isPersistencePending).toBe(false)
  })

  it.each(['saveWorkspace', 'saveAppSettings', 'flushWorkspaceMutations'] as const)(
    'tells a failure of %s and still saves the text',
    async (member) => {
      const { store, host } = await startStore()
      host.api[member].mockResolvedValue({ success: false, error: '磁盘已满' })
      store.setTheme('forest')
      store.updateChapterContent('<p>新</p>')
      expect(await store.flushBeforeClose()).toEqual({ success: false, error: '磁盘已满' })
      expect(body(host, 'p1-c1')).toBe('<p>新</p>')
    },
  )
})
