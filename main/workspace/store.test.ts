import { execFileSync } from 'node:child_process'
import { copyFileSync, cpSync, existsSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { openDatabase } from '@main/support/sqlite'
import { temporaryDirectory } from '@main/support/testing'
import { chapterKey } from '@shared/chapters/chapter-key'
import {
  aChapter,
  aKnowledgeDocument,
  aParallelDocument,
  aPayload,
  aProject,
  aWorkspace,
} from '@shared/testing/builders'
import { sampleChapterBody } from '@shared/testing/large-workspace'
import { textFingerprint } from '@shared/text/fingerprint'
import type { WorkspacePayload } from '@shared/workspace/types'
import { describe, expect, it, onTestFinished, vi } from 'vitest'
import { getWorkspaceDbPath } from './paths'
import { accepted, aMutation, editChapter, openSeededWorkspace, openTestWorkspace } from './testing'

const book = () =>
  aPayload(
    {
      chapters: [
        aChapter({ content: '<p>一</p>', humanizedContent: '<p>改一</p>' }),
        aChapter({ id: 'c2', content: '<p>二</p>' }),
      ],
      chapterParallelDocuments: [aParallelDocument({ id: 'd1' })],
    },
    {
      knowledgeDocuments: [aKnowledgeDocument({ title: '设定', content: '雾' })],
      appSettings: { aiProfiles: [{ id: 'mine' }] },
    },
  )
const chaptersOf = (payload?: WorkspacePayload) => payload?.workspaces.p1?.chapters ?? []
const bodiesOf = (payload: WorkspacePayload) => chaptersOf(payload).map(({ content }) => content)
const chapter1 = { projectId: 'p1', chapterId: 'c1' }

function silenceErrors() {
  const spy = vi.spyOn(console, 'error').mockImplementation(() => {})
  onTestFinished(() => spy.mockRestore())
}

describe('a whole save', () => {
  it('leaves sixty cold bodies alone and writes one row for one title', async () => {
    const chapters = Array.from({ length: 60 }, (_, n) =>
      aChapter({
        id: `c${n}`,
        content: sampleChapterBody(n ? 200 : 545, n),
        humanizedContent: n % 7 ? '' : `<p>改写${n}</p>`,
      }),
    )
    const { store, channels, load, save, stored } = await openSeededWorkspace(aPayload({ chapters }))
    const page = await load()
    expect(bodiesOf(page).join('')).toBe('')
    expect(page.projects[0]?.wordCount).toBe('12,345 字')
    expect(page.__chapterWordCounts?.['p1\0c0']).toBe(545)

    for (const { id } of chapters.slice(0, 10)) {
      const answer = await channels.invoke('readChapterFromDb', { projectId: 'p1', chapterId: id })
      if (answer.success) editChapter(page, id, answer.result)
    }
    editChapter(page, 'c30', { title: '新标题' })
    const changes = (await store.ensureWorkspaceDb()).prepare<[], number>('SELECT total_changes()').pluck()
    const before = changes.get()!
    await save(page)
    expect(changes.get()! - before).toBe(1)
    expect(chaptersOf(await stored())).toEqual(chapters.with(30, { ...chapters[30]!, title: '新标题' }))
  })

  it.each(['', ' ', '<p></p>'])(
    'keeps the text of a chapter that arrives as %j, and saves the other',
    async (content) => {
      const { load, save, stored } = await openSeededWorkspace(book())
      const page = await load()
      editChapter(page, 'c1', { content, humanizedContent: '', title: '新标题' })
      editChapter(page, 'c2', { content: '<p>新二</p>' })
      await save(page)
      expect(chaptersOf(await stored())).toMatchObject([
        { title: '新标题', content: '<p>一</p>', humanizedContent: '<p>改一</p>' },
        { content: '<p>新二</p>' },
      ])
    },
  )

  it('deletes what the page removed, and keeps what others wrote meanwhile', async () => {
    const { store, channels, load, save, stored } = await openSeededWorkspace(book())
    const [page, other] = [await load(), await load('window-2')]
    await channels.invoke('readChapterFromDb', chapter1)
    editChapter(page, 'c1', { content: '<p>一</p>', title: '新标题' })
    chaptersOf(page).pop()

    chaptersOf(other).push(aChapter({ id: 'c3', content: '<p>三</p>' }))
    await save(other, 'window-2')
    await store.writeChapter('p1', 'c1', { content: '<p>助手改的</p>' })
    // A load of which the page takes only a part must not make it answer for the rest.
    await channels.invoke('loadWorkspace', { partial: true, projectId: 'p1' })
    await save(page)

    const after = await stored()
    expect(chaptersOf(after)).toMatchObject([{ title: '新标题', content: '<p>助手改的</p>' }, { id: 'c3' }])
    expect(after.workspaces.p1?.chapterParallelDocuments).toHaveLength(1)
    expect(after.projects[0]?.wordCount).toBe('5 字')
  })

  it.each<[string, (page: WorkspacePayload) => unknown, string?]>([
    ['lacks the project', (page) => ({ ...page, projects: [], workspaces: {}, knowledgeDocuments: [] })],
    ['lacks its workspace', (page) => ({ ...page, workspaces: {} })],
    ['lacks whole lists', (page) => ({ ...page, knowledgeDocuments: null, workspaces: { p1: {} } })],
    ['is no record', () => null],
    [
      'comes from a window without a load',
      (page) => ({ ...page, knowledgeDocuments: [], workspaces: { p1: { ...page.workspaces.p1, chapters: [] } } }),
      'window-9',
    ],
  ])('destroys nothing when it %s', async (_, damage, windowId) => {
    const { load, save, stored } = await openSeededWorkspace(book())
    const before = await stored()
    await save(damage(await load()) as WorkspacePayload, windowId)
    expect(await stored()).toEqual(before)
  })

  it.each(['saveWorkspace', 'publishWorkspaceSync'] as const)(
    'carries out an explicit deletion of a row that its base never held: %s',
    async (member) => {
      const { store, channels, load, stored } = await openSeededWorkspace(book())
      const page = await load()
      chaptersOf(page).pop()
      const __explicitCloudDeletes = ['c1', 'c2'].map((entityId) => ({
        projectId: 'p1',
        entityType: 'chapter',
        entityId,
      }))
      await channels.invoke(member, { ...page, __explicitCloudDeletes }, 'window-9')
      await store.flushWorkspace()
      expect(channels.events('onWorkspaceSync')).not.toMatchObject([{ __explicitCloudDeletes }])
      expect(bodiesOf(await stored())).toEqual(['<p>一</p>'])
    },
  )

  it('is refused whole when a chapter would be taken from another project', async () => {
    silenceErrors()
    const { channels, load, stored } = await openSeededWorkspace(book())
    const [before, page] = [await stored(), await load()]
    page.projects.push(aProject({ id: 'p2' }))
    page.workspaces.p2 = aWorkspace({ chapters: [aChapter({ content: '<p>别的书</p>' })] })
    expect(await channels.invoke('saveWorkspace', page)).toMatchObject({ success: false })
    expect(await stored()).toEqual(before)
    await channels.invoke('publishWorkspaceSync', page)
    expect((await load()).projects).toHaveLength(1)
  })

  it('that is only published keeps what the database refuses in a file, and writes the rest', async () => {
    silenceErrors()
    const onUnwritable = vi.fn()
    const { channels, load, stored, store } = await openSeededWorkspace(book(), { onUnwritable })
    const [db, page] = [await store.ensureWorkspaceDb(), await load()]
    const theirs = { content: '<p>队友</p>', extra_json: '{"summarySource":"story:1"}' }
    db.prepare("UPDATE chapters SET content = @content, extra_json = @extra_json WHERE id = 'c1'").run(theirs)
    await channels.invoke('readChapterFromDb', { projectId: 'p1', chapterId: 'c1' })
    editChapter(page, 'c1', { content: '<p>改过</p>' })
    page.projects.unshift(aProject({ id: 'p2', title: '别的书' }))
    page.workspaces.p2 = aWorkspace({ chapters: [aChapter({ content: '<p>撞了编号</p>' })] })
    const __replacedBodies = { [chapterKey('p1', 'c1')]: textFingerprint('<p>一</p>') }
    await channels.invoke('publishWorkspaceSync', { ...page, __replacedBodies })
    await store.flushWorkspace()
    expect(bodiesOf(await stored())[0]).toBe('<p>改过</p>')
    const kept = { content: theirs.content, extra_json: expect.stringContaining('"summarySource":"story:1"') }
    expect(db.prepare('SELECT content, extra_json FROM chapter_versions').all()).toEqual([kept])
    const [, file = ''] = /^《别的书》.*另存到 (.*\.json)/.exec(onUnwritable.mock.lastCall?.[0]) ?? []
    expect(readFileSync(file, 'utf8')).toContain('撞了编号')
  })

  it('that meets a full disk says so, changes nothing and succeeds once there is room', async () => {
    silenceErrors()
    const { store, channels, load, save, stored } = await openSeededWorkspace(book())
    const [db, page] = [await store.ensureWorkspaceDb(), await load()]
    const long = sampleChapterBody(30_000, 1)
    editChapter(page, 'c1', { content: long })
    chaptersOf(page).pop()
    db.pragma('max_page_count = 1')
    const error = expect.stringContaining('磁盘可用空间不足')
    expect(await channels.invoke('saveWorkspace', page)).toMatchObject({ success: false, error })
    expect(bodiesOf(await stored())).toEqual(['<p>一</p>', '<p>二</p>'])

    db.pragma('max_page_count = 100000')
    await save(page)
    expect(bodiesOf(await stored())).toEqual([long])
  })

  it.skipIf(process.platform === 'win32')(
    'fails while the data folder is elsewhere, and succeeds once it is back',
    async () => {
      silenceErrors()
      const { channels, dataDirectory, load, save, stored } = await openSeededWorkspace(book())
      const page = await load()
      const mutations = [aMutation('c1', { content: '<p>改一</p>' })]
      const typing = () => channels.invoke('mutateWorkspaceBatch', { mutations })
      editChapter(page, 'c2', { content: '<p>改二</p>' })
      renameSync(dataDirectory, `${dataDirectory}-moved`)
      const refused = { success: false, error: expect.stringContaining('放回原处') }
      expect([await typing(), await channels.invoke('saveWorkspace', page)]).toMatchObject([refused, refused])

      renameSync(`${dataDirectory}-moved`, dataDirectory)
      accepted(await typing())
      await save(page)
      expect(bodiesOf(await stored())).toEqual(['<p>改一</p>', '<p>改二</p>'])
    },
  )

  it.skipIf(process.platform === 'win32')(
    'goes to the copy that was put in the place of the open file, and never to an empty one',
    async () => {
      silenceErrors()
      const { store, channels, dataDirectory, load, save, stored } = await openSeededWorkspace(book())
      const type = (content: string) =>
        channels.invoke('mutateWorkspaceBatch', { mutations: [aMutation('c1', { content })] })
      cpSync(dataDirectory, `${dataDirectory}-backup`, { recursive: true })
      accepted(await type('<p>今天写的</p>'))
      const page = await load()
      renameSync(dataDirectory, `${dataDirectory}-today`)
      renameSync(`${dataDirectory}-backup`, dataDirectory)
      accepted(await type('<p>之后写的</p>'))
      expect(bodiesOf(await stored())).toEqual(['<p>之后写的</p>', '<p>二</p>'])
      await expect.poll(() => channels.events('onWorkspaceSync')).toHaveLength(1)
      expect(await save(page)).toMatchObject({ skipped: true })

      renameSync(dataDirectory, `${dataDirectory}-away`)
      await store.close()
      expect(await type('<p>盘不在</p>')).toMatchObject({ error: expect.stringContaining('放回原处') })
      expect(existsSync(dataDirectory)).toBe(false)
    },
  )

  it('waits for a lock and keeps its place before a later batch', async () => {
    const { channels, dataDirectory, load, save, stored } = await openSeededWorkspace(book())
    const page = await load()
    const other = openDatabase(getWorkspaceDbPath(dataDirectory))
    other.exec('BEGIN IMMEDIATE')
    editChapter(page, 'c1', { content: '<p>较早</p>' })
    const saving = save(page)
    const typing = channels.invoke('mutateWorkspaceBatch', { mutations: [aMutation('c1', { content: '<p>较晚</p>' })] })
    await new Promise(setImmediate)
    other.close()
    await Promise.all([saving, typing])
    expect(bodiesOf(await stored())[0]).toBe('<p>较晚</p>')
  })

  it('takes the typing when incremental saves are switched off', async () => {
    const { channels, load, save, stored } = await openSeededWorkspace(book(), {
      env: { VQ_WORKSPACE_MUTATION_V1: '0' },
    })
    const page = await load()
    const answer = await channels.invoke('mutateWorkspaceBatch', {
      mutations: [aMutation('c1', { content: '<p>新</p>' })],
    })
    expect(answer).toEqual({ success: false, fallbackToSnapshot: true, error: '章节增量保存已通过回滚开关关闭' })
    editChapter(page, 'c1', { content: '<p>新</p>' })
    await save(page)
    expect(bodiesOf(await stored())).toEqual(['<p>新</p>', '<p>二</p>'])
  })
})

describe('a publication', () => {
  it('shows in the latest snapshot, reaches the other windows and is written at quit', async () => {
    const { store, channels, load, stored } = await openSeededWorkspace(book())
    const page = await load()
    editChapter(page, 'c1', { content: '<p>未存</p>' })
    await channels.invoke('publishWorkspaceSync', page)
    expect(channels.sent).toMatchObject([{ member: 'onWorkspaceSync', exceptWindowId: 'window-1' }])
    expect(store.getLatestWorkspaceSnapshot()).toBe(store.getLatestWorkspaceSnapshot())

    await store.writeChapter('p1', 'c2', { title: '助手改的' })
    expect(chaptersOf(store.getLatestWorkspaceSnapshot())).toMatchObject([
      { content: '<p>未存</p>' },
      { title: '助手改的' },
    ])
    expect((await store.readProject('p1', { bodies: true }))?.workspace.chapters.map(({ content }) => content)).toEqual(
      ['<p>未存</p>', '<p>二</p>'],
    )
    expect(bodiesOf(await stored())[0]).toBe('<p>一</p>')

    await store.flushWorkspaceOnQuit()
    expect(chaptersOf(await stored())).toMatchObject([
      { content: '<p>未存</p>' },
      { title: '助手改的', content: '<p>二</p>' },
    ])
  })

  it('is written before a reload', async () => {
    const { channels, load } = await openSeededWorkspace(book())
    const page = await load()
    editChapter(page, 'c2', { title: '未存' })
    await channels.invoke('publishWorkspaceSync', page)
    expect(chaptersOf(await load())[1]?.title).toBe('未存')
  })

  it('of a closed window is written before the next window loads', async () => {
    const { channels, load } = await openSeededWorkspace(book(), { isWindowOpen: (id) => id === 'next' })
    const page = await load()
    editChapter(page, 'c1', { title: '关窗前' })
    await channels.invoke('publishWorkspaceSync', page)
    expect(chaptersOf(await load('next'))[0]?.title).toBe('关窗前')
  })

  it('never brings back what a later batch, read, setting or save replaced', async () => {
    const { store, channels, load, save, stored } = await openSeededWorkspace(book())
    const page = await load()
    editChapter(page, 'c1', { content: '<p>较早</p>' })
    editChapter(page, 'c2', { content: '<p>二</p>' })
    await channels.invoke('readChapterFromDb', { projectId: 'p1', chapterId: 'c2' })
    await channels.invoke('publishWorkspaceSync', page)
    await channels.invoke('mutateWorkspaceBatch', { mutations: [aMutation('c1', { content: '<p>较晚</p>' })] })
    await store.writeChapter('p1', 'c2', { content: '<p>助手改的</p>' })
    await channels.invoke('readChapterFromDb', { projectId: 'p1', chapterId: 'c2' })
    await channels.invoke('saveAppSettings', { ...page, theme: 'forest' })
    await store.flushWorkspaceOnQuit()
    expect(bodiesOf(await stored())).toEqual(['<p>较晚</p>', '<p>助手改的</p>'])
    expect((await stored()).theme).toBe('forest')

    await channels.invoke('publishWorkspaceSync', page)
    editChapter(page, 'c1', { content: '<p>最后</p>' })
    await save(page)
    await store.flushWorkspaceOnQuit()
    expect(bodiesOf(await stored())[0]).toBe('<p>最后</p>')
  })

  it('keeps text that is newer than a batch still under way', async () => {
    const { store, channels, load, stored } = await openSeededWorkspace(book())
    const page = await load()
    void channels.invoke('mutateWorkspaceBatch', { mutations: [aMutation('c1', { content: '<p>较早</p>' })] })
    editChapter(page, 'c1', { content: '<p>较晚</p>' })
    await channels.invoke('publishWorkspaceSync', page)
    await store.flushWorkspaceOnQuit()
    expect(bodiesOf(await stored())[0]).toBe('<p>较晚</p>')
  })
})

describe('replacing the workspace under the pages', () => {
  it('keeps what was published or saved meanwhile, and skips what was built before', async () => {
    const { store, channels, load, save, stored } = await openSeededWorkspace(book())
    const page = await load()
    editChapter(page, 'c1', { content: '<p>导入时写的</p>' })
    await channels.invoke('publishWorkspaceSync', page)
    await store.rewriteWorkspace((snapshot) => ({
      ...snapshot,
      projects: [...snapshot.projects, aProject({ id: 'p2' })],
    }))
    expect(channels.events('onWorkspaceSync').at(-1)).toMatchObject({
      __cloudSyncGeneration: 2,
      projects: [{}, { id: 'p2' }],
    })
    editChapter(page, 'c1', { content: '<p>过期</p>' })
    expect(await save(page)).toEqual({ success: true, skipped: true, cloudSyncGeneration: 2 })
    expect(await channels.invoke('publishWorkspaceSync', page)).toEqual({ success: true, skipped: true })
    await store.flushWorkspaceOnQuit()
    expect(bodiesOf(await stored())[0]).toBe('<p>导入时写的</p>')
  })

  it('rewrites one project without its bodies, and leaves them and the library as they are', async () => {
    const { store, stored } = await openSeededWorkspace(book())
    await store.rewriteWorkspace((snapshot) => ({
      ...snapshot,
      projects: [...snapshot.projects, aProject({ id: 'p2' })],
      knowledgeDocuments: ['p1', 'p2'].map((projectId) => aKnowledgeDocument({ id: `of-${projectId}`, projectId })),
    }))
    const before = await stored()
    await store.rewriteProject('p1', ({ workspace, ...rest }) => {
      const chapters = workspace.chapters.with(1, { ...workspace.chapters[1]!, content: '<p>新</p>' })
      expect([chapters[0]?.content, rest.coldWordCounts]).toEqual(['', { c1: 1, c2: 1 }])
      return { ...rest, workspace: { ...workspace, chapters } }
    })
    const after = await stored()
    expect(bodiesOf(after)).toEqual([bodiesOf(before)[0], '<p>新</p>'])
    expect({ ...after, workspaces: after.workspaces.p2 }).toEqual({ ...before, workspaces: before.workspaces.p2 })
    expect((await store.readProject('p2', { documents: true }))?.knowledgeDocuments).toMatchObject([{ id: 'of-p2' }])
    await expect(store.rewriteProject('none', (project) => project)).rejects.toThrow('当前项目不存在')
  })

  it('lets no road bring a deleted project back', async () => {
    const { store, channels, save, stored } = openTestWorkspace()
    const db = await store.ensureWorkspaceDb()
    db.exec("INSERT INTO deleted_local_projects VALUES ('p1', '')")
    await save(book())
    await channels.invoke('publishWorkspaceSync', book())
    const answer = await channels.invoke('mutateWorkspaceBatch', { mutations: [aMutation('c1', { title: '一' })] })
    expect(answer).toMatchObject({ error: '项目已永久删除，无法保存过期修改' })
    await store.flushWorkspaceOnQuit()
    for (const payload of [await stored(), channels.events('onWorkspaceSync')[0]]) {
      expect(payload).toMatchObject({ projects: [], knowledgeDocuments: [], selectedProjectId: '' })
    }
  })
})

describe('opening', () => {
  it.each<[string, (file: string) => [number, number]]>([
    ['its header', () => [0, 100]],
    [
      'the page of a table',
      (file) => {
        const db = openDatabase(file)
        const page = db.prepare<[], number>("SELECT rootpage FROM sqlite_schema WHERE name = 'projects'").pluck().get()!
        db.close()
        return [(page - 1) * 4096, page * 4096]
      },
    ],
  ])('never writes to a file damaged in %s, and loads once the copy is back', async (_, rangeOf) => {
    silenceErrors()
    const first = await openSeededWorkspace(book())
    const before = await first.channels.invoke('loadWorkspace', undefined)
    await first.store.close()
    const file = getWorkspaceDbPath(first.dataDirectory)
    copyFileSync(file, `${file}.copy`)
    const damaged = readFileSync(file).fill(0x5a, ...rangeOf(file))
    writeFileSync(file, damaged)

    const { store, channels } = openTestWorkspace({ dataDirectory: first.dataDirectory })
    const failure = { success: false, code: 'WORKSPACE_DB_DAMAGED' }
    expect(await channels.invoke('loadWorkspace', undefined)).toMatchObject({ ...failure, payload: null })
    const defaults = aPayload({}, { projects: [aProject({ id: 'new' })] })
    expect(await channels.invoke('saveWorkspace', defaults)).toMatchObject(failure)
    expect(await channels.invoke('saveAppSettings', defaults)).toMatchObject(failure)
    expect(
      await channels.invoke('mutateWorkspaceBatch', { mutations: [aMutation('c1', { title: '一' })] }),
    ).toMatchObject(failure)
    await channels.invoke('publishWorkspaceSync', defaults)
    await store.flushWorkspaceOnQuit()
    expect(readFileSync(file).equals(damaged)).toBe(true)

    copyFileSync(`${file}.copy`, file)
    expect(await channels.invoke('saveAppSettings', defaults)).toMatchObject({ error: '本机工作区尚未加载' })
    expect(await channels.invoke('loadWorkspace', undefined)).toEqual(before)
  })

  it.skipIf(process.platform !== 'linux' || process.getuid?.() !== 0)(
    'reads a write-protected file, and keeps what is typed until it can be written',
    async () => {
      silenceErrors()
      const first = await openSeededWorkspace(book())
      const before = await first.stored()
      await first.store.close()
      const file = getWorkspaceDbPath(first.dataDirectory)
      // Permissions do not hold root back.
      execFileSync('mount', ['--bind', file, file])
      const unmount = () => void execFileSync('umount', ['--lazy', file])
      onTestFinished(() => (isMounted ? unmount() : undefined))
      let isMounted = true
      execFileSync('mount', ['-o', 'remount,ro,bind', file])

      const { channels, stored, load } = openTestWorkspace({ dataDirectory: first.dataDirectory })
      expect(await stored()).toEqual(before)
      const page = await load()
      editChapter(page, 'c1', { content: '<p>新写的</p>' })
      const refused = { success: false, error: expect.stringContaining('无法写入') }
      expect(await channels.invoke('saveWorkspace', page)).toMatchObject(refused)
      await channels.invoke('publishWorkspaceSync', page)
      expect(await channels.invoke('loadWorkspace', undefined)).toMatchObject(refused)

      unmount()
      isMounted = false
      await load()
      expect(bodiesOf(await stored())).toEqual(['<p>新写的</p>', '<p>二</p>'])
    },
  )

  it('upgrades no file whose backup failed', async () => {
    silenceErrors()
    const dataDirectory = temporaryDirectory()
    const file = getWorkspaceDbPath(dataDirectory)
    openDatabase(file).exec('CREATE TABLE projects (id TEXT PRIMARY KEY)').close()
    const before = readFileSync(file)
    const { channels } = openTestWorkspace({
      dataDirectory,
      beforeUpgrade: () => Promise.reject(new Error('磁盘已满')),
    })
    expect(await channels.invoke('loadWorkspace', undefined)).toMatchObject({
      error: expect.stringContaining('磁盘已满'),
    })
    expect(readFileSync(file).equals(before)).toBe(true)
  })

  it('imports the legacy file once, and passes over a malformed one', async () => {
    silenceErrors()
    const dataDirectory = temporaryDirectory()
    const bodiesWith = async (content: string) => {
      writeFileSync(join(dataDirectory, 'workspace.json'), content)
      return bodiesOf(await openTestWorkspace({ dataDirectory }).stored())
    }
    const legacy = (content: string) => JSON.stringify({ projects: [{ id: 'p1' }], chapters: [{ id: 'c1', content }] })
    expect(await bodiesWith('{')).toEqual([])
    expect(await bodiesWith(legacy('旧稿'))).toEqual(['旧稿'])
    expect(await bodiesWith(legacy('又一稿'))).toEqual(['旧稿'])
  })

  it('does not bring back a library without projects that was deleted since', async () => {
    const dataDirectory = temporaryDirectory()
    const works = [{ id: 'w1', title: '官船' }]
    writeFileSync(join(dataDirectory, 'workspace.json'), JSON.stringify({ projects: [], referenceWorks: works }))
    const { load, save, stored } = openTestWorkspace({ dataDirectory })
    const taken = await load()
    expect(taken.referenceWorks).toMatchObject(works)
    await save({ ...taken, referenceWorks: [] })
    expect((await stored()).referenceWorks).toEqual([])
  })

  it('imports both books of a legacy file in which they share their ids', async () => {
    const dataDirectory = temporaryDirectory()
    const { p1 } = book().workspaces
    const legacy = { projects: [{ id: 'p1' }, { id: 'p2' }], workspaces: { p1, p2: p1 } }
    writeFileSync(join(dataDirectory, 'workspace.json'), JSON.stringify(legacy))
    const imported = Object.values((await openTestWorkspace({ dataDirectory }).stored()).workspaces)
    expect(imported).toHaveLength(2)
    for (const { chapters, chapterParallelDocuments } of imported) {
      expect(chapters).toMatchObject([{ content: '<p>一</p>' }, { content: '<p>二</p>' }])
      expect(chapterParallelDocuments).toMatchObject([{ chapterId: chapters[0]?.id }])
    }
  })
})

it('reads a chapter only within its project', async () => {
  const { channels } = await openSeededWorkspace(book())
  expect(await channels.invoke('readChapterFromDb', chapter1)).toMatchObject({
    result: { content: '<p>一</p>', humanizedContent: '<p>改一</p>' },
  })
  expect(await channels.invoke('readChapterFromDb', { ...chapter1, projectId: 'p2' })).toMatchObject({
    error: '章节不存在',
  })
  expect(await channels.invoke('readChapterVersionFromDb', { projectId: 'p1', versionId: 'x' })).toMatchObject({
    error: '版本不存在',
  })
})
