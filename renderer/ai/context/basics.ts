import type { AppStore } from '@renderer/store'
import { projectBasics } from '@shared/ai/project-basics'

/** What every request for new story material says of the open project, with what its author has ruled. */
export const storyBasics = ({ currentProject, projectConstraints }: AppStore) => ({
  ...projectBasics(currentProject),
  knowledgeDocuments: projectConstraints,
})
