import type { AppStore } from '@renderer/store'
import {
  sharedCloudProjectPreviewLoadedAt,
  sharedCloudProjectPreviews,
  sharedSyncingProjectId,
  takeCloudSyncOverview,
} from '@renderer/store/cloud-projects'
import { setSharedCloudSession } from '@renderer/store/cloud-session'
import { libraryOf, startStore } from '@renderer/testing/store-fixture'
import { deferred } from '@shared/async/waits'
import type { AnswerOf, PlatformApi } from '@shared/channels'
import type { CloudProjectPreview, WorkspaceCloudSyncProject } from '@shared/cloud/project-sync'
import type { PublicSession } from '@shared/cloud/types'
import { JOIN_UNCONFIRMED } from '@shared/cloud-sync/binding'
import type { CloudWorkspaceConflict } from '@shared/cloud-sync/conflicts'
import { waitFor } from '@tests/waits'
import { NDialogProvider, NMessageProvider } from 'naive-ui'
import type { Pinia } from 'pinia'
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { type Component, createApp, h, nextTick, reactive } from 'vue'
import CloudDetailsDialog from './CloudDetailsDialog.vue'
import ConflictsDialog from './ConflictsDialog.vue'
import HistoriesDialog from './HistoriesDialog.vue'
import { resolveCloudProjectSyncPresentation } from './presentation'
import { boundProject } from './testing'
import { useCloudProjects } from './use-cloud-projects'
import { autoPullSafeBoundUpdates } from './use-sync-overview'

const SESSION: PublicSession = {
  cloudBaseUrl: '',
  deviceId: 'device',
  user: { id: 'user' },
  memberships: [{ organizationId: 'o', teamId: 'mine', teamName: '小说组' }],
  activeOrganizationId: 'o',
  activeTeamId: 'mine',
}

const holds = (...projects: Partial<WorkspaceCloudSyncProject>[]) =>
  takeCloudSyncOverview({ schemaVersion: 1, projects: projects.map(boundProject) })

function mount(page: Component, pinia: Pinia): void {
  const app = createApp(() => h(NMessageProvider, () => h(NDialogProvider, () => h(page))))
  app.use(pinia).mount(document.createElement('div'))
  onTestFinished(() => app.unmount())
}

const shows = (text: string) => waitFor(() => expect(document.body.textContent).toContain(text))
const press = (text: string) =>
  [...document.querySelectorAll('button')].findLast((button) => button.textContent?.trim() === text)?.click()

function openProjects(pinia: Pinia) {
  let projects: ReturnType<typeof useCloudProjects> | undefined
  const openSettings = vi.fn()
  const page = {
    setup() {
      projects = useCloudProjects(openSettings)
      return () => null
    },
  }
  mount(page, pinia)
  if (!projects) throw new Error('The page was not set up')
  return { projects, openSettings }
}

const copyOf = ({ projects }: AppStore) => projects.find(({ title }) => title === 'p1 - 团队版')

beforeEach(() => setSharedCloudSession(SESSION))

it('a work of a personal cloud joins the team as a copy, and only after a yes', async () => {
  const importLocalCloudProject = vi.fn<PlatformApi['importLocalCloudProject']>(async () => ({
    success: false,
    error: '云端拒绝了这部作品',
  }))
  const { store, pinia } = await startStore(libraryOf(1), {
    importLocalCloudProject,
    getDuskmereSession: async () => ({ success: true, result: SESSION }),
    copyProjectAssets: async () => ({ success: true, copied: false }),
  })
  const { projects } = openProjects(pinia)
  holds({ ownerType: 'personal', ownerId: 'user' })

  const declined = projects.syncProjectToCloud('p1')
  await shows('“p1”已经绑定过旧个人云')
  press('取消')
  await declined
  expect([sharedSyncingProjectId.value, copyOf(store)]).toEqual(['', undefined])

  const accepted = projects.syncProjectToCloud('p1')
  await waitFor(() => {
    press('复制并发布')
    expect(copyOf(store)).toBeDefined()
  })
  await accepted
  await shows('云端拒绝了这部作品')
  const projectId = copyOf(store)?.id
  expect(importLocalCloudProject.mock.calls).toMatchObject([
    [{ projectId, ownerType: 'team', userConfirmed: true, teamId: SESSION.activeTeamId }],
  ])
  expect(sharedSyncingProjectId.value).toBe('')

  const repeated = projects.syncProjectToCloud('p1')
  await shows('“p1”的团队版是本机的“p1 - 团队版”')
  press('取消')
  await repeated
})

it('a private work is joined with a team’s only after a yes', async () => {
  const pullWorkspaceCloudProject = vi.fn<PlatformApi['pullWorkspaceCloudProject']>(async ({ joinConfirmed }) =>
    joinConfirmed
      ? { success: false, error: '云端暂时不可用' }
      : { success: false, code: JOIN_UNCONFIRMED, error: '本机的“私稿”还没有加入团队' },
  )
  const { pinia } = await startStore(libraryOf(1), { pullWorkspaceCloudProject })
  const { projects } = openProjects(pinia)
  const declined = projects.pullCloudProjectToLocal('cloud')
  await shows('本机的“私稿”还没有加入团队')
  press('取消')
  await declined
  expect(pullWorkspaceCloudProject).toHaveBeenCalledTimes(1)

  const accepted = projects.pullCloudProjectToLocal('cloud')
  await waitFor(() => {
    press('合并并加入团队')
    expect(pullWorkspaceCloudProject).toHaveBeenCalledTimes(3)
  })
  await accepted
  await shows('云端暂时不可用')
})

it.each([
  [{ ...SESSION, memberships: [], activeTeamId: null }, '当前账号暂无可用团队，请先创建或加入团队后刷新账号状态。', 1],
  [{ ...SESSION, activeTeamId: 'other' }, '请先在设置里切换到该作品所属团队，再推送团队云端变更。', 0],
])('nothing is sent without the right team (%#)', async (session, complaint, settingsOpened) => {
  const pushWorkspaceCloudPatches = vi.fn()
  const getDuskmereSession = async () => ({ success: true as const, result: session })
  const { pinia } = await startStore(libraryOf(1), { getDuskmereSession, pushWorkspaceCloudPatches })
  const { projects, openSettings } = openProjects(pinia)
  setSharedCloudSession(session)
  holds({})
  await projects.syncProjectToCloud('p1')
  await shows(complaint)
  expect(openSettings).toHaveBeenCalledTimes(settingsOpened)
  expect(pushWorkspaceCloudPatches).not.toHaveBeenCalled()
})

it('only works with nothing unsent take in what is new by themselves', async () => {
  const pullWorkspaceCloudChanges = vi.fn<PlatformApi['pullWorkspaceCloudChanges']>(async () => ({ success: false }))
  const previewsAt = (revisions: Record<string, number>) =>
    Object.entries(revisions).map(
      ([cloudProjectId, revision]) => ({ cloudProjectId, revision, ownerType: 'team' }) as CloudProjectPreview,
    )
  const projects = previewsAt({ behind: 2, current: 1, edited: 2 })
  await startStore(libraryOf(1), {
    pullWorkspaceCloudChanges,
    getWorkspaceCloudProjectPreviews: async () => ({ success: true, result: { schemaVersion: 1, projects } }),
  })
  // What a teammate has shared is the first work here.
  holds()
  await autoPullSafeBoundUpdates()
  expect(sharedCloudProjectPreviews.value).toEqual(projects)

  // From an earlier visit.
  sharedCloudProjectPreviews.value = previewsAt({ behind: 1, current: 1, edited: 1 })
  sharedCloudProjectPreviewLoadedAt.value = 0
  holds(
    { cloudProjectId: 'edited', backgroundSyncState: 'pending' },
    { cloudProjectId: 'current' },
    { cloudProjectId: 'behind', lastPulledCursor: '1' },
  )
  await autoPullSafeBoundUpdates()
  expect(pullWorkspaceCloudChanges.mock.calls).toEqual([[{ cloudProjectId: 'behind', sinceRevision: 1, cursor: '1' }]])
})

it('a list that arrives late is not shown under the next work', async () => {
  const first = deferred<AnswerOf<'getWorkspaceCloudProjectHistories'>>()
  const historiesAt = (revision: number) => ({
    success: true as const,
    result: [{ id: `h${revision}`, revision, createdAt: '', createdByName: '', entityCount: 1 }],
  })
  const { pinia } = await startStore(libraryOf(1), {
    getWorkspaceCloudProjectHistories: ({ projectId }) => (projectId === 'p1' ? first.promise : historiesAt(22)),
  } as Partial<PlatformApi>)
  const opened = reactive({ show: true, projectId: 'p1', title: '' })
  mount(() => h(HistoriesDialog, opened), pinia)
  opened.projectId = 'p2'
  await shows('云端版本 22')
  first.resolve(historiesAt(11))
  await first.promise
  await nextTick()
  await nextTick()
  expect(document.body.textContent).not.toContain('云端版本 11')
})

it('the details tell what of a team’s work is on this machine only', async () => {
  const { pinia } = await startStore(libraryOf(1), {
    readUnsharedWork: async () => ({
      success: true,
      result: { chapters: 1, others: 3, copies: 0, replacedTexts: 0, settings: [] },
    }),
  })
  const project = boundProject({})
  const presentation = resolveCloudProjectSyncPresentation(project, { activeTeamId: 'mine' })
  mount(() => h(CloudDetailsDialog, { show: true, project, presentation, title: 'p1', busy: false }), pinia)
  await shows('最新的 1 章正文和 3 项资料只在本机')
})

const conflictOf = (id: string, remoteDeleted = false): CloudWorkspaceConflict => ({
  id,
  projectId: 'p1',
  entityType: 'chapter',
  entityId: id,
  baseRevision: 1,
  localDeleted: false,
  remoteDeleted,
  localPayload: { title: id },
  remotePayload: remoteDeleted ? null : { title: id },
  createdAt: '',
})

it('a text that the team has deleted goes from this machine only after a question', async () => {
  const answer = { success: false as const, error: '' }
  const resolveWorkspaceCloudProjectConflicts = vi.fn(async () => answer)
  const resolveWorkspaceCloudConflict = vi.fn(async () => answer)
  const { pinia } = await startStore(libraryOf(1), {
    getWorkspaceCloudConflicts: async () => ({
      success: true,
      result: [conflictOf('第1章'), conflictOf('第2章', true)],
    }),
    resolveWorkspaceCloudProjectConflicts,
    resolveWorkspaceCloudConflict,
  })
  mount(() => h(ConflictsDialog, { show: true, projectId: 'p1', title: 'p1' }), pinia)
  await shows('第2章')
  for (const all of ['全部使用云端', '使用云端']) {
    press(all)
    await shows('队友删除了“第2章”')
    press('取消')
    await waitFor(() => expect(document.body.textContent).not.toContain('队友删除了'))
  }
  expect(resolveWorkspaceCloudConflict).not.toHaveBeenCalled()
  expect(resolveWorkspaceCloudProjectConflicts).not.toHaveBeenCalled()
  press('全部使用云端')
  await shows('队友删除了“第2章”')
  press('删除并使用云端')
  await waitFor(() => expect(resolveWorkspaceCloudProjectConflicts).toHaveBeenCalledOnce())
})

it('all conflicts are those that the author has seen', async () => {
  const conflicts = [conflictOf('第1章'), conflictOf('第2章')]
  const resolveWorkspaceCloudProjectConflicts = vi.fn(async () => ({ success: false as const, error: '' }))
  const { pinia } = await startStore(libraryOf(1), {
    getWorkspaceCloudConflicts: async () => ({ success: true, result: [...conflicts] }),
    resolveWorkspaceCloudProjectConflicts,
  })
  mount(() => h(ConflictsDialog, { show: true, projectId: 'p1', title: 'p1' }), pinia)
  await shows('全部 2 项')
  for (const [all, id] of Object.entries({ 全部使用本机: '第3章', 全部使用云端: '第4章' })) {
    conflicts.push(conflictOf(id))
    press(all)
    await shows(`全部 ${conflicts.length} 项`)
  }
  expect(resolveWorkspaceCloudProjectConflicts).not.toHaveBeenCalled()
  press('全部使用本机')
  await waitFor(() => expect(resolveWorkspaceCloudProjectConflicts).toHaveBeenCalledOnce())
})

it('what all conflicts keep of a team’s texts is told as the drafts that they stay, and each shows in what it differs', async () => {
  const conflict: CloudWorkspaceConflict = {
    id: 'c',
    projectId: 'p1',
    entityType: 'chapter',
    entityId: 'p1-c1',
    baseRevision: 1,
    localDeleted: false,
    remoteDeleted: false,
    localPayload: { title: '第1章：等船', content: '<p>船来了。</p>' },
    remotePayload: { title: '第1章：开篇', content: '<p>船来了。</p>' },
    createdAt: '',
  }
  const overview = { schemaVersion: 1, projects: [boundProject({ localProjectId: 'p1' })] }
  const { pinia } = await startStore(libraryOf(1), {
    getWorkspaceCloudSyncOverview: async () => ({ success: true, result: overview }),
    getWorkspaceCloudConflicts: async () => ({
      success: true,
      result: [conflict, { ...conflict, id: 'd', entityId: 'd' }],
    }),
    resolveWorkspaceCloudProjectConflicts: async () => ({
      success: true,
      result: { resolved: 2, overview, localPush: { pushed: 1, conflicts: [] } },
    }),
  })
  takeCloudSyncOverview(overview)
  mount(() => h(ConflictsDialog, { show: true, projectId: 'p1', title: 'p1' }), pinia)
  await shows('第1章：等船')
  press('对比正文')
  await shows('标题：第1章：开篇')
  press('全部使用本机')
  await shows('其中 2 份正文队友还看不到')
})
