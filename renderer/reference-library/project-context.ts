import type { AppStore } from '@renderer/store'
import type { ProjectContext } from '@shared/ai/tasks/common'

/**
 * What every AI request of the library says of the project that is open, if one is. A run takes it once, at its
 * start: its later requests belong to the same project.
 */
export function buildAiProjectContext(store: Pick<AppStore, 'currentProject'>): ProjectContext {
  const project = store.currentProject
  return {
    projectId: project?.id ?? '',
    projectTitle: project?.title ?? '',
    projectGenre: project?.genre ?? '',
    projectKind: project?.projectKind ?? 'novel',
    projectPlatform: project?.targetPlatform ?? '',
    projectSkills: project?.projectSkills ?? [],
  }
}
