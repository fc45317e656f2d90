import type { ProjectRecord } from '@shared/projects/types'
import { buildProjectWritingStyleContext } from './writing-styles'

/** What every request for story material says of its project. */
export function projectBasics(project: ProjectRecord | undefined) {
  const { label, prompt } = buildProjectWritingStyleContext(project)
  return {
    projectId: project?.id,
    projectTitle: project?.title,
    projectGenre: project?.genre,
    projectKind: project?.projectKind,
    writingStyleLabel: label,
    writingStylePrompt: prompt,
  }
}
