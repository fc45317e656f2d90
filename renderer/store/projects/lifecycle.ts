import { platformApi } from '@renderer/platform/api'
import { buildStarterChapter } from '@shared/chapters/normalize'
import { linkWholeBook } from '@shared/chapters/plan-links'
import type { ProjectWorkspaceSeed } from '@shared/opening/types'
import { createOutlineVolume } from '@shared/outline/volumes'
import type { ProjectRecord } from '@shared/projects/types'
import { errorMessage, uniqueId } from '@shared/values'
import { normalizeProjectWorkspaceData } from '@shared/workspace/normalize'
import { storageErrorMessage } from '@shared/workspace/storage-error'
import type { ProjectWorkspace } from '@shared/workspace/types'
import type { AiRunLog } from '../ai-runs'
import { forgetFormerStoryboards } from '../chapters/former-storyboards'
import type { StoreCore } from '../core'
import { removeById, updateById } from '../core/lists'
import type { ImageUnread } from '../images/unread'
import type { Navigation } from '../navigation'
import type { ActivePanel } from '../places'
import type { ReviewDrafts } from '../review-drafts'
import { changedProjectSummary, newProjectSummary, type ProjectChanges } from './summary'

interface ProjectDeletion {
  warning?: string
  pendingSessionCleanup?: boolean
}

export type ProjectLifecycle = ReturnType<typeof createProjectLifecycle>

function hasStoryMaterial(seed: Partial<ProjectWorkspace>): boolean {
  const { worldviewEntries, inspirationEntries, outlineItems, characters, sceneLocations, propItems } = seed
  return [worldviewEntries, inspirationEntries, outlineItems, characters, sceneLocations, propItems].some(
    (list) => list?.length,
  )
}

export function createProjectLifecycle(
  core: StoreCore,
  navigation: Navigation,
  runs: AiRunLog,
  unread: ImageUnread,
  drafts: ReviewDrafts,
) {
  const { state, ledger, workspaces, persistence } = core
  const { projects, projectWorkspaces, selectedProjectId } = state

  const leaving = new Set<string>()

  /** Lists a project first, with bodies that no save has stored yet. */
  function listProject(project: ProjectRecord, workspace: ProjectWorkspace): void {
    core.editorFlushes.call()
    persistence.dropChapterMutations(project.id)
    ledger.forgetProject(project.id)
    projects.value = [project, ...removeById(projects.value, project.id)]
    projectWorkspaces.value = { ...projectWorkspaces.value, [project.id]: workspace }
    workspaces.syncProjectWordCount(project.id)
  }

  function showInWorkbench(projectId: string, panel: ActivePanel): void {
    void navigation.selectProject(projectId)
    state.pendingChapterInsertion.value = null
    state.activePanel.value = panel
    navigation.showView('workbench')
  }

  /** Lists a project that comes from elsewhere and opens it in the workbench. */
  function addProject(project: ProjectRecord, workspace: ProjectWorkspace, panel: ActivePanel): void {
    const context = { projectKind: project.projectKind, storedCharacterCount: () => 0 }
    listProject(project, linkWholeBook(workspace, context))
    showInWorkbench(project.id, panel)
    persistence.schedulePersist('fast')
  }

  /** Answers the new project's id. */
  function createProjectWorkspace({ project: fields, allowEmptyChapters, ...seed }: ProjectWorkspaceSeed): string {
    const project = newProjectSummary({ ...fields, id: fields.id?.trim() || uniqueId('project') })
    const { id: projectId, projectKind } = project
    const [firstVolume = createOutlineVolume(), ...otherVolumes] = seed.outlineVolumes ?? []
    const needsStarter = !seed.chapters?.length && !allowEmptyChapters
    const allRuns = [...runs.takeEarlierRuns(projectId), ...(seed.aiRuns ?? [])].filter(({ id }) => id.trim())
    const stored = {
      ...seed,
      outlineVolumes: [firstVolume, ...otherVolumes],
      chapters: needsStarter ? [buildStarterChapter(firstVolume.id, projectKind)] : seed.chapters,
      aiRuns: [...new Map(allRuns.map((run) => [run.id, { ...run, projectId }])).values()],
    }
    const workspace = normalizeProjectWorkspaceData(stored, { projectKind })
    addProject(project, workspace, hasStoryMaterial(seed) ? 'overview' : 'chapters')
    return projectId
  }

  function updateProject(projectId: string, changes: ProjectChanges): void {
    projects.value = updateById(projects.value, projectId, (project) => changedProjectSummary(project, changes))
    persistence.schedulePersist('fast')
  }

  function forgetProject(projectId: string): void {
    const { [projectId]: _deleted, ...others } = projectWorkspaces.value
    persistence.dropChapterMutations(projectId)
    ledger.forgetProject(projectId)
    projects.value = removeById(projects.value, projectId)
    projectWorkspaces.value = others
    unread.clearWorkspaceImageUnreadForProject(projectId)
    forgetFormerStoryboards(projectId)
  }

  /** Nothing changes in memory until the host has deleted the project. Rejects with a sentence for the author. */
  async function deleteProject(projectId: string): Promise<ProjectDeletion> {
    if (!workspaces.findProject(projectId)) return {}
    core.editorFlushes.call()
    const saved = await persistence.persistWorkspace()
    if (saved.skipped) throw new Error('项目保存尚未完成，请刷新后重试删除')
    // The host gets what is unsaved, and decides: on a full disk it waits, since only a deletion makes room for it.
    if (!saved.success) persistence.flushWorkspaceSync()

    // The host's snapshot without the project may arrive before its answer and select another one.
    const wasSelected = selectedProjectId.value === projectId
    leaving.add(projectId)
    const answer = await platformApi.deleteLocalProject({ projectId }).finally(() => leaving.delete(projectId))
    if (!answer.success) throw new Error(answer.error || '删除本机项目失败')

    forgetProject(projectId)
    if (wasSelected || selectedProjectId.value === projectId) {
      void navigation.selectProject('')
      state.pendingChapterInsertion.value = null
      navigation.showView('projects')
      await navigation.selectProject(projects.value[0]?.id ?? '')
    }
    persistence.schedulePersist('fast')
    const draftWarning = await drafts
      .cleanupDeletedProjectReviewDrafts([projectId])
      .catch((error) => `审核草稿未清理：${errorMessage(error)}；可在存储空间中重试清理已删除项目残留`)
    const warning = [answer.warning, draftWarning].filter(Boolean).join('；')
    const { pendingSessionCleanup } = answer
    return { ...(warning && { warning: storageErrorMessage(warning) }), pendingSessionCleanup }
  }

  return {
    listProject,
    showInWorkbench,
    addProject,
    createProjectWorkspace,
    updateProject,
    deleteProject,
    /** Whether this page has asked for it. */
    isBeingDeleted: (projectId: string) => leaving.has(projectId),
  }
}
