// What the assistant's requests tell of the project.
import { castFor } from '@renderer/ai/context/cast'
import { enabledProjectSkills } from '@renderer/ai/context/project-skills'
import type { AppStore } from '@renderer/store'
import type { GlobalAssistantContext } from '@shared/ai/tasks/global-assistant'
import type { ProjectRecord } from '@shared/projects/types'
import { buildProjectWritingStyleContext } from '@shared/projects/writing-styles'

/** No prompt shows more of a document, and one may be a whole book. */
const DOCUMENT_EXCERPT_LENGTH = 1000

export function projectFacts(project: ProjectRecord) {
  return {
    projectId: project.id,
    projectTitle: project.title,
    projectGenre: project.genre,
    projectKind: project.projectKind,
    projectSkills: enabledProjectSkills(project),
  }
}

export function projectMaterial(store: AppStore, project: ProjectRecord, maxConstraints = 24) {
  const workspace = store.getProjectWorkspace(project.id)
  const style = buildProjectWritingStyleContext(project)
  const openThreads = workspace.plotThreads.filter(({ status }) => status === 'open')
  const documents = store.getProjectKnowledgeDocuments(project.id).slice(0, 30)
  return {
    ...projectFacts(project),
    dramaMode: project.dramaMode,
    dramaLanguage: project.dramaLanguage,
    writingStyleLabel: style.label,
    writingStylePrompt: style.prompt,
    worldviewEntries: workspace.worldviewEntries.slice(0, 40),
    characters: castFor(workspace.characters.slice(0, 40)),
    organizations: workspace.organizations.slice(0, 24),
    characterRelationships: workspace.characterRelationships.slice(0, 60),
    inspirationEntries: workspace.inspirationEntries.slice(0, 30),
    outlineItems: workspace.outlineItems.slice(0, 80),
    plotThreads: openThreads.slice(0, 20),
    workflowDocuments: workspace.workflowDocuments,
    knowledgeDocuments: documents.map(({ id, title, sourceLabel, summary, content }) => ({
      id,
      title,
      sourceLabel,
      summary,
      content: content.slice(0, DOCUMENT_EXCERPT_LENGTH),
    })),
    projectConstraints: store.getProjectConstraints(project.id).slice(0, maxConstraints),
  } satisfies Partial<GlobalAssistantContext>
}
