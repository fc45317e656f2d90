import { libraryOf, startStore } from '@renderer/testing/store-fixture'
import type { PlatformApi } from '@shared/channels'
import { normalizeAiRun } from '@shared/knowledge/ai-runs'
import { normalizeStoryboardOptions } from '@shared/storyboard/options'
import { anOutlineItem, aParallelDocument, aPayload, aProject } from '@shared/testing/builders'
import { describe, expect, it, vi } from 'vitest'
import { formerStoryboards, keepFormerStoryboards } from '../chapters/former-storyboards'
import { settle, useFakeClock } from '../testing'

useFakeClock()

it('makes a project with a first volume and chapter and the runs that led to it, and lists it once', async () => {
  const { store, host } = await startStore()
  store.appendAiRun('new', normalizeAiRun({ id: 'opening' }))
  for (const title of ['初名', '定名']) store.createProjectWorkspace({ project: { id: 'new', title, genre: '科幻' } })
  await settle()

  expect(host.storage.payload.projects).toMatchObject([{ id: 'new', title: '定名', wordCount: '0 字' }, { id: 'p1' }])
  expect(host.storage.payload.workspaces.new).toMatchObject({
    outlineVolumes: [{ title: '故事开端' }],
    chapters: [{ id: store.selectedChapterId, title: '第1章：开篇' }],
    aiRuns: [{ id: 'opening', projectId: 'new' }],
  })
  expect([store.currentView, store.activePanel]).toEqual(['workbench', 'chapters'])
})

it('imports a file under new ids, so that its original keeps its records', async () => {
  const library = libraryOf(2)
  const { store } = await startStore(library)
  const chapterVersions = [{ id: 'version', chapterId: 'p1-c2', content: '旧' }]
  store.importProjectData({ ...library.workspaces.p1, project: { id: 'p1', title: ' ' }, chapterVersions })

  expect(JSON.stringify([store.currentProject, store.currentWorkspace])).not.toMatch(/"p1|"version"/)
  expect(store.currentProject).toMatchObject({ title: '导入项目', genre: '未分类', wordCount: '6 字' })
  expect(store.chapterVersions[0]?.chapterId).toBe(store.chapters[1]?.id)
  expect(store.chapters[1]?.volumeId).toBe(store.outlineVolumes[0]?.id)
})

it('numbers the fusion projects of a day', async () => {
  vi.setSystemTime(new Date(2026, 2, 5))
  const { store } = await startStore()
  const input = {
    projectKind: 'short-drama',
    targetEpisodeCount: 25,
    targetPlatform: '',
    dramaMode: 'domestic',
  } as const
  store.createFusionProject(input)
  store.createFusionProject(input)
  expect([store.currentProject?.title, store.currentView]).toEqual(['剧本融合项目-20260305-2', 'fusion-studio'])
  expect([store.outlineVolumes.length, store.chapters.length]).toEqual([3, 0])
})

it('keeps a title and cover over blank ones, but clears a prompt', async () => {
  const { store } = await startStore()
  store.updateProject('p1', { cover: 'red', writingStylePrompt: '冷峻' })
  store.updateProject('p1', { title: ' ', cover: '', writingStylePrompt: ' ' })
  expect(store.currentProject).toMatchObject({ title: 'p1', cover: 'red', writingStylePrompt: '' })
})

it.each([
  [undefined, ''],
  ['gone', ''],
  ['p1', 'p1'],
  ['p2', 'p2'],
])('goes back to the list with %s as "%s"', async (projectId, selected) => {
  const { store } = await startStore(libraryOf(1, 1))
  store.openProject('p1')
  store.backToProjects(projectId)
  await store.ensureProjectWorkspace(selected)
  expect([store.currentView, store.selectedProjectId]).toEqual(['projects', selected])
  expect(store.selectedChapterId).toBe(selected && `${selected}-c1`)
})

describe('deleting', () => {
  async function start() {
    const deleteLocalProject = vi.fn<PlatformApi['deleteLocalProject']>()
    const started = await startStore(libraryOf(1, 1, 1), { deleteLocalProject })
    started.store.openProject('p1')
    return { ...started, deleteLocalProject }
  }

  it('leaves the project open when the save or the host fails', async () => {
    const { store, host, deleteLocalProject } = await start()
    deleteLocalProject.mockResolvedValue({ success: false })
    await expect(store.deleteProject('p1')).rejects.toThrow('删除本机项目失败')

    store.createPlotThread()
    host.storage.generation = 2
    await expect(store.deleteProject('p1')).rejects.toThrow('项目保存尚未完成，请刷新后重试删除')
    expect(deleteLocalProject).toHaveBeenCalledTimes(1)
    expect([store.currentProject?.id, store.currentView]).toEqual(['p1', 'workbench'])
  })

  it('leaves it to the host whether a change that cannot be saved may wait', async () => {
    const { store, host, deleteLocalProject } = await start()
    host.api.saveWorkspace.mockResolvedValue({ success: false, error: '磁盘可用空间不足' })
    store.createInspirationEntry({ title: '未存' }, 'p2')
    deleteLocalProject.mockImplementation(async () => {
      const given = host.api.publishWorkspaceSync.mock.lastCall?.[0].workspaces.p2
      expect(given?.inspirationEntries).toMatchObject([{ title: '未存' }])
      return { success: true, pendingSessionCleanup: false }
    })
    await store.deleteProject('p1')
    expect(store.getProjectWorkspace('p2').inspirationEntries).toMatchObject([{ title: '未存' }])
  })

  it('takes along the storyboards that its episodes had before', async () => {
    const { store, deleteLocalProject } = await start()
    deleteLocalProject.mockResolvedValue({ success: true, pendingSessionCleanup: false })
    const chapterParallelDocuments = [aParallelDocument({ storyboardOptions: normalizeStoryboardOptions({}) })]
    const none = { chapters: [], chapterParallelDocuments: [] }
    for (const id of ['p1', 'p2']) keepFormerStoryboards(id, { ...none, chapterParallelDocuments }, none)
    await store.deleteProject('p1')
    expect(['p1', 'p2'].map((id) => formerStoryboards(id).length)).toEqual([0, 1])
  })

  it("ends at the list although the host's snapshot comes first, and drops late results", async () => {
    const { store, host, bridge, notices, deleteLocalProject } = await start()
    deleteLocalProject.mockImplementation(async () => {
      host.storage.payload.projects.shift()
      delete host.storage.payload.workspaces.p1
      host.storage.generation += 1
      bridge.emit('onWorkspaceSync', { ...host.coldPayload(), selectedProjectId: 'p3' })
      return { success: true, pendingSessionCleanup: true, warning: '备份已保留' }
    })
    expect(await store.deleteProject('p1')).toEqual({ warning: '备份已保留', pendingSessionCleanup: true })
    expect([store.selectedProjectId, store.currentView]).toEqual(['p2', 'projects'])

    store.createInspirationEntry({ title: '迟到' }, 'p1')
    store.createInspirationEntry({ title: '归位' }, 'p3')
    await settle()
    const titles = Object.values(host.storage.payload.workspaces).map((w) => w.inspirationEntries.map((e) => e.title))
    expect([titles, notices.length, store.persistenceError]).toEqual([[[], ['归位']], 1, null])
  })
})

it('any work of the author on a book counts as an edit, and nothing that the studio does when it is opened', async () => {
  const lastEdited = '2026-01-01T08:00:00.000Z'
  const outlineItems = [anOutlineItem({ id: 'o1', title: '第1集：退婚', summary: '她当众退婚。' })]
  const project = aProject({ lastEdited, projectKind: 'short-drama' })
  const { store } = await startStore(aPayload({ outlineItems, chapters: [] }, { projects: [project] }))
  const edited = () => store.currentProject?.lastEdited !== lastEdited
  await store.openProject('p1')
  store.openChapterStudio()
  expect([store.chapters.length, edited()]).toEqual([1, false])
  const works = {
    plan: () => store.updateOutlineItem('o1', { summary: '她当众烧了婚书。' }),
    title: () => store.updateChapterTitle('第1集：婚书'),
    card: () => store.updateCharacter(store.createCharacter(), { name: '林晚' }),
  }
  for (const [name, work] of Object.entries(works)) {
    store.updateProject('p1', { lastEdited })
    work()
    expect([name, edited()]).toEqual([name, true])
  }
})
