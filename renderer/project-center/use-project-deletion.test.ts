import { useStorage } from '@renderer/storage/use-storage'
import { sharedCloudSyncOverview } from '@renderer/store/cloud-projects'
import { libraryOf, startStore } from '@renderer/testing/store-fixture'
import type { PlatformApi } from '@shared/channels'
import type { WorkspaceCloudSyncProject } from '@shared/cloud/project-sync'
import { normalizeReferenceWorks } from '@shared/knowledge/reference-works'
import type { ProjectRecord } from '@shared/projects/types'
import type { StorageProjectUsage } from '@shared/storage/types'
import { waitFor } from '@tests/waits'
import { NDialogProvider, NMessageProvider } from 'naive-ui'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createApp, h } from 'vue'
import { useProjectDeletion } from './use-project-deletion'

const shows = (text: string) => waitFor(() => expect(document.body.textContent).toContain(text))
const confirmButton = () => [...document.querySelectorAll('button')].find((button) => button.textContent === '确认删除')

type Ask = (project: ProjectRecord) => Promise<unknown>

const inCenter = (project: ProjectRecord) => useProjectDeletion()(project)
const inStorage = ({ id, title }: ProjectRecord) => useStorage().removeProject({ id, title } as StorageProjectUsage)

/** Asks for the deletion of the first work. */
async function requestDeletion(host: Partial<PlatformApi>, library = libraryOf(1, 1), ask: Ask = inCenter) {
  const referenceWorks = normalizeReferenceWorks([{ id: 'w4', title: '夜渡' }])
  const { store, pinia } = await startStore({ ...library, referenceWorks }, host)
  let answer: ReturnType<Ask> | undefined
  const Page = {
    setup() {
      answer = ask(store.projects[0]!)
      return () => null
    },
  }
  const app = createApp(() => h(NMessageProvider, () => h(NDialogProvider, () => h(Page))))
  app.use(pinia).mount(document.createElement('div'))
  onTestFinished(() => app.unmount())
  return { store, isDeleted: () => answer }
}

test('a failed deletion keeps the work and the question, and the next try can succeed', async () => {
  const deleteLocalProject = vi
    .fn<PlatformApi['deleteLocalProject']>()
    .mockResolvedValueOnce({ success: false, error: 'EBUSY: resource busy' })
    .mockResolvedValueOnce({ success: true, pendingSessionCleanup: true })
  const { store, isDeleted } = await requestDeletion({ deleteLocalProject })
  await shows('确定要删除“p1”吗？')
  confirmButton()?.click()
  await shows('部分文件仍被占用')
  expect(store.projects).toHaveLength(2)

  confirmButton()?.click()
  await shows('已删除项目并清理本机资产，会话文件将在下次启动时自动清理')
  expect(await isDeleted()).toBe(true)
  expect(store.projects.map(({ id }) => id)).toEqual(['p2'])
})

test('of two works with one title, the question tells which is meant', async () => {
  const library = libraryOf(1, 1)
  for (const project of library.projects) Object.assign(project, { title: '雾港来信' })
  await requestDeletion({}, library)
  await shows('确定要删除“雾港来信”（最近编辑：')
})

test.each([
  ['the project centre', inCenter],
  ['the storage', inStorage],
])('whoever removes the copy of a team’s work in %s learns what the team has not got', async (_, ask) => {
  const project = { localProjectId: 'p1', cloudProjectId: 'cloud-1', ownerType: 'team' } as WorkspaceCloudSyncProject
  sharedCloudSyncOverview.value = { schemaVersion: 1, projects: [project] }
  onTestFinished(() => void (sharedCloudSyncOverview.value = null))
  const unshared = { chapters: 2, others: 3, copies: 1, replacedTexts: 0, settings: ['目标平台'] }
  const host = {
    readUnsharedWork: async () => ({ success: true, result: unshared }),
    onStorageProgress: () => () => {},
  }
  await requestDeletion(host as Partial<PlatformApi>, libraryOf(1, 1), ask)
  await shows('团队云里没有本机最新的 2 章正文、3 项资料、1 份冲突副本和目标平台，删除后无法找回。')
})

test('whoever deletes a project learns which books were taken apart in it, and what rests on that', async () => {
  const job = (id: string, referenceWorkId?: string, changes = {}) => ({
    ...{ id, projectId: 'p1', title: `完整拆解${id}`, status: 'awaiting_review', goals: ['full-book'] },
    ...{ revision: 1, lastSequence: 1, configuration: { referenceWorkId }, ...changes },
  })
  const items = [
    job('灯船', 'w1'),
    job('长夜', 'w2', { status: 'running' }),
    job('已取消', 'w3', { status: 'cancelled' }),
    job('改编', 'w4', { goals: ['adaptation'] }),
    job('正文'),
  ]
  const longTextDecomposition = async () => ({ success: true, result: { items, hasMore: false } })
  await requestDeletion({ longTextDecomposition } as unknown as Partial<PlatformApi>)
  await shows('“完整拆解灯船”、“完整拆解长夜”是在这个项目里拆的，成果还没有采纳到拆书知识库，会一起删除。')
  await shows('《夜渡》的改编拆书用的是这个项目里的通读记录')
})
