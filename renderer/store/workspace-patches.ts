import { getPlatformBridgeOrNull, platformApi } from '@renderer/platform/api'
import { chapterKey, splitChapterKey } from '@shared/chapters/chapter-key'
import type { ChapterRecord } from '@shared/chapters/types'
import { normalizeProjectSummary } from '@shared/projects/normalize'
import { normalizeAppSettings } from '@shared/settings/normalize'
import { finiteNumber } from '@shared/values'
import { readChapterWordCounts, readColdChapterKeys } from '@shared/workspace/envelope'
import type { PagePatch } from '@shared/workspace/patch'
import type { WorkspacePayload } from '@shared/workspace/types'
import { onScopeDispose, watch } from 'vue'
import type { StoreCore } from './core'
import { upsertById, withHeldRecords } from './core/lists'
import type { ImageUnread } from './images/unread'

/** Takes in the single records that the host has written, while the author goes on working. */
export function createWorkspacePatches(core: StoreCore, unread: ImageUnread) {
  const { state, ledger, workspaces, bodies, persistence, revision } = core
  const pendingWorkspacePatchesByProject = new Map<string, PagePatch[]>()
  /** By project, the epoch under which its load started. */
  const hydratingWorkspacePatchProjects = new Map<string, number>()
  /** Those that came before the first load was over. */
  let early: PagePatch[] = []

  core.resets.add(() => {
    pendingWorkspacePatchesByProject.clear()
    hydratingWorkspacePatchProjects.clear()
    early = []
  })

  function put(patched: WorkspacePayload, projectId: string): void {
    const workspace = withHeldRecords(workspaces.getProjectWorkspace(projectId), patched.workspaces[projectId]!)
    state.projects.value = patched.projects
    state.projectWorkspaces.value = { ...state.projectWorkspaces.value, [projectId]: workspace }
    state.knowledgeDocuments.value = patched.knowledgeDocuments
    state.referenceWorks.value = patched.referenceWorks
    state.coverWorkbenchHistory.value = patched.coverWorkbenchHistory
    state.theme.value = patched.theme
    if (patched.appSettings !== state.appSettings.value)
      state.appSettings.value = normalizeAppSettings(patched.appSettings)
  }

  /** The text that the author has changed stays; any other is read again when it is needed. */
  function forgetWrittenBody(projectId: string, chapter: ChapterRecord, count: number): void {
    const key = chapterKey(projectId, chapter.id)
    if (!ledger.cold.has(key) && bodies.stored.isUnsaved(projectId, chapter, undefined)) return
    ledger.storedCounts.set(key, count)
    bodies.outdate(projectId, chapter)
  }

  function applyWorkspacePatch(patch: PagePatch): void {
    const { projectId, writtenBodies = {} } = patch
    // What is being typed must count as the author's.
    core.editorFlushes.call()
    const before = workspaces.findWorkspace(projectId)
    persistence.receivePatch(patch, (patched) => revision.ignoring(() => put(patched, projectId)))
    const known = new Set(before?.chapters.map(({ id }) => id))
    for (const chapter of workspaces.getProjectWorkspace(projectId).chapters) {
      const count = writtenBodies[chapter.id]
      if (!known.has(chapter.id)) ledger.cold.add(chapterKey(projectId, chapter.id))
      if (count !== undefined) forgetWrittenBody(projectId, chapter, count)
    }
    revision.ignoring(() => workspaces.syncProjectWordCount(projectId))
    if (projectId === state.selectedProjectId.value) {
      workspaces.syncSelectedChapter()
      void bodies.ensureLoaded(projectId, state.selectedChapterId.value)
    }
    const after = workspaces.findWorkspace(projectId)
    if (before && after) unread.markWorkspaceImageAdditions(projectId, before, after)
    if (patch.notice) core.notices.call(patch.notice)
  }

  async function hydrateWorkspacePatchProject(projectId: string): Promise<void> {
    const epoch = state.webWorkspaceEpoch.value
    let hasArrived = false
    try {
      const answer = await platformApi.loadWorkspace({ partial: true, projectId })
      if (epoch !== state.webWorkspaceEpoch.value) return
      const project = answer.payload?.projects.find(({ id }) => id === projectId)
      const stored = answer.payload?.workspaces[projectId]
      if (!answer.success || !project || !stored) {
        throw new Error((!answer.success && answer.error) || '主进程快照中尚无该项目的完整工作区')
      }
      persistence.receiveProject(answer.payload, projectId)
      revision.ignoring(() => {
        state.projects.value = upsertById(state.projects.value, normalizeProjectSummary(project))
        const workspace = workspaces.normalizeWorkspaceForProject(projectId, stored)
        state.projectWorkspaces.value = { ...state.projectWorkspaces.value, [projectId]: workspace }
      })
      const isOwn = (key: string) => splitChapterKey(key).projectId === projectId
      const counts = Object.entries(readChapterWordCounts(answer.payload)).filter(([key]) => isOwn(key))
      ledger.takeStored([...readColdChapterKeys(answer.payload)].filter(isOwn), counts)
      // A newer snapshot may have overtaken this answer, and saves of an older generation are skipped.
      const generation = finiteNumber(answer.cloudSyncGeneration) ?? 0
      state.cloudSyncGeneration.value = Math.max(state.cloudSyncGeneration.value, generation)
      hasArrived = true
    } catch (error) {
      console.error('[workspace] hydrate missing patch project failed:', error)
    } finally {
      if (hydratingWorkspacePatchProjects.get(projectId) === epoch) hydratingWorkspacePatchProjects.delete(projectId)
    }
    if (!hasArrived) return
    const waiting = pendingWorkspacePatchesByProject.get(projectId) ?? []
    pendingWorkspacePatchesByProject.delete(projectId)
    for (const patch of waiting) applyWorkspacePatch(patch)
  }

  function queueWorkspacePatchUntilHydrated(patch: PagePatch): void {
    const { projectId } = patch
    const waiting = pendingWorkspacePatchesByProject.get(projectId) ?? []
    pendingWorkspacePatchesByProject.set(projectId, [...waiting, patch])
    if (hydratingWorkspacePatchProjects.has(projectId)) return
    hydratingWorkspacePatchProjects.set(projectId, state.webWorkspaceEpoch.value)
    void hydrateWorkspacePatchProject(projectId)
  }

  function handleWorkspacePatch(patch: PagePatch): void {
    if (!state.hasHydrated.value) return void early.push(patch)
    if (!state.hasLoadedWorkspace.value) return
    const { serial = state.patchSerial.value + 1 } = patch
    // The load that this page started with held it already.
    if (serial <= state.patchSerial.value) return
    if (workspaces.findWorkspace(patch.projectId)) applyWorkspacePatch(patch)
    else queueWorkspacePatchUntilHydrated(patch)
    state.patchSerial.value = serial
  }

  watch(
    state.hasHydrated,
    (isOver) => {
      if (isOver) for (const patch of early.splice(0)) handleWorkspacePatch(patch)
    },
    { flush: 'sync' },
  )
  const unsubscribe = getPlatformBridgeOrNull()?.onWorkspacePatch?.(handleWorkspacePatch)
  if (unsubscribe) onScopeDispose(unsubscribe)

  return { queueWorkspacePatchUntilHydrated, hydrateWorkspacePatchProject }
}
