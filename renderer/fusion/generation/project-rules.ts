import type { AppStore } from '@renderer/store'
import { isDefaultFusionTitle } from '@renderer/store/projects/fusion'
import { splitWritingStyle } from '@shared/ai/writing-styles'
import { renamedPeople } from '@shared/fusion/present-names'
import type { FusionWorkspaceState } from '@shared/fusion/types'
import { pickFields } from '@shared/values'

/** What the author has settled for the whole project, beside what stands on the board. */
export function projectRules(store: AppStore, board: FusionWorkspaceState, projectId: string) {
  const project = store.projects.find(({ id }) => id === projectId)
  const { characters } = store.getProjectWorkspace(projectId)
  return {
    projectTitle: project && !isDefaultFusionTitle(project.title) ? project.title : undefined,
    ...splitWritingStyle(project),
    projectConstraints: pickFields(store.getProjectConstraints(projectId), 'title', 'content', 'metadata'),
    renamedCharacters: renamedPeople(board, characters).map(([former, present]) => `${former}现名${present}`),
  }
}
