import { useAppStore } from '@renderer/store'
import type { PlatformApi } from '@shared/channels'
import { assertChapterContentDoesNotBecomeEmpty } from '@shared/chapters/body-guards'
import { chapterKey } from '@shared/chapters/chapter-key'
import type { ChapterRecord } from '@shared/chapters/types'
import { withMutations } from '@shared/mutations/apply'
import { parseWorkspaceMutationBatch } from '@shared/mutations/parse'
import { digestOf, isDigest } from '@shared/text/digest'
import { getChapterCharacterCount } from '@shared/text/plain-text'
import { errorMessage, uniqueBy } from '@shared/values'
import { booksOf, withBooks } from '@shared/workspace/books'
import { normalizeWorkspacePayload } from '@shared/workspace/payload'
import type { WorkspacePayload } from '@shared/workspace/types'
import { createPinia, disposePinia, setActivePinia } from 'pinia'
import { onTestFinished, vi } from 'vitest'
import { installFakeBridge } from './fake-bridge'
import { installReviewWorker } from './review-worker'

export type FakeWorkspaceHost = ReturnType<typeof createFakeWorkspaceHost>

/** A library of novels "p1", "p2" … whose chapters "p1-c1" … hold "正文1" …; the first one is open. */
export function libraryOf(...chapterCounts: number[]): WorkspacePayload {
  const ids = chapterCounts.map((_, index) => `p${index + 1}`)
  const workspaceOf = (id: string, length = 0) => ({
    outlineVolumes: [{ id: `${id}-v1` }],
    chapters: Array.from({ length }, (_, index) => ({
      id: `${id}-c${index + 1}`,
      volumeId: `${id}-v1`,
      title: `第${index + 1}章`,
      content: `<p>正文${index + 1}</p>`,
      humanizedContent: `<p>润色${index + 1}</p>`,
    })),
  })
  return normalizeWorkspacePayload({
    selectedProjectId: ids[0],
    projects: ids.map((id) => ({ id, title: id })),
    workspaces: Object.fromEntries(ids.map((id, index) => [id, workspaceOf(id, chapterCounts[index])])),
  })
}

function mapChapters(payload: WorkspacePayload, map: (chapter: ChapterRecord, projectId: string) => ChapterRecord) {
  const entries = Object.entries(payload.workspaces).map(([projectId, workspace]) => [
    projectId,
    { ...workspace, chapters: workspace.chapters.map((chapter) => map(chapter, projectId)) },
  ])
  return { ...payload, workspaces: Object.fromEntries(entries) }
}

/** As pages are given it. */
function withoutHistory(payload: WorkspacePayload): WorkspacePayload {
  const entries = Object.entries(payload.workspaces).map(([id, workspace]) => [
    id,
    { ...workspace, chapterVersions: [] },
  ])
  return mapChapters({ ...payload, workspaces: Object.fromEntries(entries) }, (chapter) => {
    return { ...chapter, humanizedContent: digestOf(chapter.humanizedContent) }
  })
}

/** A save need not know the versions that are stored. They go with their chapter. */
function withStoredVersions(payload: WorkspacePayload, stored: WorkspacePayload): WorkspacePayload {
  const entries = Object.entries(payload.workspaces).map(([projectId, workspace]) => {
    const ids = new Set(workspace.chapters.map(({ id }) => id))
    const versions = [...workspace.chapterVersions, ...(stored.workspaces[projectId]?.chapterVersions ?? [])]
    const chapterVersions = uniqueBy(versions, ({ id }) => id).filter(({ chapterId }) => ids.has(chapterId))
    return [projectId, { ...workspace, chapterVersions }]
  })
  return { ...payload, workspaces: Object.fromEntries(entries) }
}

/** Storage in memory behind spies. It hands out no bodies with a load and refuses what the host refuses. */
export function createFakeWorkspaceHost(library: WorkspacePayload) {
  const storage = { payload: library, generation: 1 }
  const chapter = (projectId: string, chapterId: string) =>
    storage.payload.workspaces[projectId]?.chapters.find(({ id }) => id === chapterId)
  const storedBody = (projectId: string, chapterId: string) => chapter(projectId, chapterId)?.content

  function coldPayload(): WorkspacePayload {
    const counts: Record<string, number> = {}
    const payload = mapChapters(storage.payload, (entry, projectId) => {
      counts[chapterKey(projectId, entry.id)] = getChapterCharacterCount(entry.content)
      return { ...entry, content: '' }
    })
    const envelope = { __coldChapterIds: Object.keys(counts), __chapterWordCounts: counts }
    return structuredClone({ ...payload, ...envelope, __cloudSyncGeneration: storage.generation })
  }

  const api = {
    loadWorkspace: vi.fn<PlatformApi['loadWorkspace']>(async ({ projectId, books, takesDigests } = {}) => {
      const payload = takesDigests ? withoutHistory(coldPayload()) : coldPayload()
      const asked = projectId ? [projectId] : books && [...books, payload.selectedProjectId]
      return {
        success: true,
        payload: asked ? withBooks(payload, (id) => asked.includes(id)) : payload,
        bootstrapVersion: 2,
        cloudSyncGeneration: storage.generation,
      }
    }),
    saveWorkspace: vi.fn<PlatformApi['saveWorkspace']>(async (payload) => {
      const cloudSyncGeneration = storage.generation
      const skipped = (payload.__cloudSyncGeneration ?? 0) < cloudSyncGeneration
      if (skipped) return { success: true, skipped, cloudSyncGeneration }
      // Of a book that the page does not hold, it says nothing.
      const listed = new Set(payload.projects.map(({ id }) => id))
      const others = booksOf(storage.payload.workspaces, (id) => listed.has(id))
      const whole = { ...payload, workspaces: { ...others, ...payload.workspaces } }
      const written = withStoredVersions(structuredClone(whole), storage.payload)
      storage.payload = mapChapters(written, (received, projectId) => {
        const { humanizedContent = '' } = chapter(projectId, received.id) ?? {}
        const entry = isDigest(received.humanizedContent) ? { ...received, humanizedContent } : received
        const isCold = payload.__coldChapterIds?.includes(chapterKey(projectId, entry.id))
        const keepsStored = isCold || getChapterCharacterCount(entry.content) === 0
        return keepsStored ? { ...entry, content: storedBody(projectId, entry.id) ?? '' } : entry
      })
      return { success: true, cloudSyncGeneration }
    }),
    mutateWorkspaceBatch: vi.fn<PlatformApi['mutateWorkspaceBatch']>(async (request) => {
      try {
        const mutations = parseWorkspaceMutationBatch(request.mutations)
        for (const { projectId, entityId, payload } of mutations) {
          if (!chapter(projectId, entityId)) throw new Error(`章节不存在或不属于当前项目：${entityId}`)
          if ('content' in payload)
            assertChapterContentDoesNotBecomeEmpty(storedBody, projectId, entityId, payload.content)
        }
        storage.payload = { ...storage.payload, workspaces: withMutations(storage.payload.workspaces, mutations) }
        const acknowledgedMutationIds = mutations.map(({ mutationId }) => mutationId)
        return { success: true, receipt: { durableSequence: 1, acknowledgedMutationIds } }
      } catch (error) {
        return { success: false, error: errorMessage(error) }
      }
    }),
    readChapterFromDb: vi.fn<PlatformApi['readChapterFromDb']>(async ({ projectId, chapterId }) => {
      const row = chapter(projectId, chapterId)
      if (!row) return { success: false, error: '章节不存在' }
      const { id, title, summary, status, wordTarget, content, humanizedContent, humanizedFrom } = row
      return {
        success: true,
        result: { id, title, summary, status, wordTarget, content, humanizedContent, humanizedFrom },
      }
    }),
    readChapterVersionFromDb: vi.fn<PlatformApi['readChapterVersionFromDb']>(async ({ projectId, versionId }) => {
      const result = storage.payload.workspaces[projectId]?.chapterVersions.find(({ id }) => id === versionId)
      return result ? { success: true, result } : { success: false, error: '版本不存在' }
    }),
    listChapterVersions: vi.fn<PlatformApi['listChapterVersions']>(async ({ projectId, chapterIds }) => {
      const { chapterVersions = [] } = storage.payload.workspaces[projectId] ?? {}
      const asked = chapterVersions.filter(({ chapterId }) => !chapterIds || chapterIds.includes(chapterId))
      return { success: true, versions: asked.map((entry) => ({ ...entry, content: digestOf(entry.content) })) }
    }),
    listAssetIds: vi.fn<PlatformApi['listAssetIds']>(async () => ({ success: true, ids: [] })),
    flushWorkspaceMutations: vi.fn<PlatformApi['flushWorkspaceMutations']>(async () => ({ success: true })),
    saveAppSettings: vi.fn<PlatformApi['saveAppSettings']>(async () => ({ success: true })),
    recoverWorkspaceImageTasks: vi.fn<PlatformApi['recoverWorkspaceImageTasks']>(async () => ({
      success: true,
      scanned: 0,
      recovered: 0,
      skipped: 0,
      failed: 0,
    })),
    publishWorkspaceSync: vi.fn<PlatformApi['publishWorkspaceSync']>(async () => ({ success: true })),
    backUpBeforeImport: vi.fn<PlatformApi['backUpBeforeImport']>(async () => ({ success: true })),
  }

  return { api, storage, chapter, coldPayload }
}

/** A loaded app store over a fake host, for one test. `members` serve further requests or replace the fake's. */
export async function startStore(library = libraryOf(3), members: Partial<PlatformApi> = {}) {
  const host = createFakeWorkspaceHost(library)
  const bridge = installFakeBridge({ ...host.api, ...members })
  installReviewWorker()
  const pinia = setActivePinia(createPinia())
  onTestFinished(() => disposePinia(pinia))
  const store = useAppStore()
  const notices: string[] = []
  store.onNotice((text) => notices.push(text))
  await store.initialize()
  await store.ensureChapterBodyLoaded(store.selectedChapterId)
  return { store, host, bridge, pinia, notices }
}
