import type { AppStore } from '@renderer/store'
import { renamedPeople } from '@shared/fusion/present-names'
import type { FusionWorkspaceState } from '@shared/fusion/types'
import { resolveWritingStylePreset } from '@shared/projects/writing-styles'
import { pickFields } from '@shared/values'

/** What the author has settled for the whole project, beside what stands on the board. */
export function projectRules(store: AppStore, board: FusionWorkspaceState, projectId: string) {
  const project = store.projects.find(({ id }) => id === projectId)
  const { label, prompt } = resolveWritingStylePreset(project?.writingStylePresetId)
  const { characters } = store.getProjectWorkspace(projectId)
  return {
    writingStyleLabel: label,
    writingStylePrompt: prompt,
    writingWishes: project?.writingStylePrompt.trim(),
    projectConstraints: pickFields(store.getProjectConstraints(projectId), 'title', 'content', 'metadata'),
    renamedCharacters: renamedPeople(board, characters).map(([former, present]) => `${former}现名${present}`),
  }
}
