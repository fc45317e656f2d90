import { hasDesktopBridge } from '@renderer/platform/api'
import { createFusionOutlineVolumes } from '@shared/fusion/outline-volumes'
import { createFusionWorkspaceState, type FusionBoardRequest } from '@shared/fusion/state'
import type { FusionWorkspaceState } from '@shared/fusion/types'
import type { ProjectKind, ProjectRecord } from '@shared/projects/types'
import { nowIso } from '@shared/values'
import type { StoreCore } from '../core'
import type { Navigation } from '../navigation'
import type { ProjectLifecycle } from './lifecycle'
import { DRAMA_LANGUAGE } from './summary'

function defaultTitle(kind: ProjectKind, projects: readonly ProjectRecord[]): string {
  const today = new Date()
  const stamp = today.getFullYear() * 10_000 + (today.getMonth() + 1) * 100 + today.getDate()
  const start = `${kind === 'novel' ? '小说融合项目' : '剧本融合项目'}-${stamp}`
  return `${start}-${projects.filter(({ title }) => title.startsWith(start)).length + 1}`
}

/** Nobody has named the work yet. */
export const isDefaultFusionTitle = (title: string) => /^(?:小说|剧本)融合项目-\d{8}-\d+$/.test(title)

export function createFusionProjects(core: StoreCore, navigation: Navigation, lifecycle: ProjectLifecycle) {
  const { state, workspaces, persistence } = core

  function createFusionProject(input: FusionBoardRequest & { projectTitle?: string }): void {
    const fusionWorkspace = createFusionWorkspaceState(input)
    const { projectKind, targetPlatform, dramaMode } = input
    lifecycle.createProjectWorkspace({
      project: {
        title: input.projectTitle?.trim() || defaultTitle(projectKind, state.projects.value),
        genre: '',
        projectKind,
        novelLength: projectKind === 'novel' ? 'long' : 'short',
        targetPlatform,
        dramaMode,
        selectedReferenceWorkIds: fusionWorkspace.selectedReferenceWorkIds,
      },
      outlineVolumes: createFusionOutlineVolumes(fusionWorkspace),
      fusionWorkspace,
      allowEmptyChapters: true,
    })
    navigation.showView('fusion-studio')
  }

  async function openFusionStudio(projectId = state.selectedProjectId.value): Promise<void> {
    if (!workspaces.findWorkspace(projectId) && !(await navigation.awaitProject(projectId))) return
    const project = workspaces.findProject(projectId)
    if (!project || !workspaces.findWorkspace(projectId)?.fusionWorkspace) return
    if (project.projectKind === 'short-drama' && project.dramaLanguage !== DRAMA_LANGUAGE) {
      lifecycle.updateProject(projectId, {})
    }
    void navigation.selectProject(projectId)
    navigation.showView('fusion-studio')
    if (hasDesktopBridge()) persistence.schedulePersist('fast')
  }

  /** Results of long work name the project that it was begun for. `isEdit` is false for what the studio only notes. */
  function updateFusionWorkspace(
    fusion: FusionWorkspaceState,
    { persist = true, isEdit = true, projectId = state.selectedProjectId.value } = {},
  ): void {
    const fusionWorkspace = { ...fusion, updatedAt: nowIso() }
    workspaces.updateProjectWorkspace(projectId, (held) => ({ ...held, fusionWorkspace }))
    if (isEdit) workspaces.markEdited(projectId)
    if (persist) persistence.schedulePersist('fast')
    else persistence.cancelPendingWorkspaceSync()
  }

  return { createFusionProject, openFusionStudio, updateFusionWorkspace }
}
