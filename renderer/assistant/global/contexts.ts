// What the assistant's requests tell of the project.
import { createAskedTest } from '@renderer/ai/context/asked-units'
import { BOOK_ROOM } from '@renderer/ai/context/book'
import { castAround } from '@renderer/ai/context/cast'
import { placeInBook } from '@renderer/ai/context/place'
import { enabledProjectSkills } from '@renderer/ai/context/project-skills'
import { roomOnLine } from '@renderer/ai/context/rooms'
import type { AppStore } from '@renderer/store'
import { highestFirst, notesWithin } from '@shared/ai/context-budget'
import { nearestEntries, nearnessIn } from '@shared/ai/nearness'
import type { GlobalAssistantContext } from '@shared/ai/tasks/global-assistant'
import { buildProjectWritingStyleContext } from '@shared/ai/writing-styles'
import { adaptedWorkId } from '@shared/fusion/board'
import { toldSourceOf } from '@shared/knowledge/binding'
import { isProjectConstraint } from '@shared/knowledge/constraints'
import { isOpeningDraft } from '@shared/knowledge/opening-drafts'
import { isReferenceDocument } from '@shared/knowledge/reference-documents'
import { toldDocuments } from '@shared/opening/told-documents'
import type { ProjectRecord } from '@shared/projects/types'
import type { ProjectWorkspace } from '@shared/workspace/types'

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

/** Of a long outline, what the request names and what lies around the author's place, in its order. */
function outlineAround(
  { outlineItems, outlineVolumes }: ProjectWorkspace,
  place: string | undefined,
  request: string,
  kind: ProjectRecord['projectKind'],
) {
  const nearness = nearnessIn([request])
  const isAsked = createAskedTest(request, outlineVolumes, kind)
  const at = outlineItems.findIndex(({ id }) => id === place)
  const nearest = highestFirst(outlineItems, (item, index) => {
    const distance = Math.abs(index - at)
    return nearness(item.title) || (isAsked(item) ? 1 / (1 + distance) : -distance)
  })
  const kept = new Set(nearest.slice(0, 80))
  return outlineItems.filter((item) => kept.has(item)).map((item) => ({ ...item, isCurrent: item.id === place }))
}

/** `request` is what was said. Of a long book the lists hold what it names, and what the author has written last. */
export function projectMaterial(store: AppStore, project: ProjectRecord, request: string) {
  const workspace = store.getProjectWorkspace(project.id)
  const style = buildProjectWritingStyleContext(project)
  const place = placeInBook(workspace, store.authorChapterId(project.id))
  const work = [request, ...place.work]
  const nearness = nearnessIn(work)
  const cast = castAround(workspace, work)
  const characters = cast.characters.slice(0, 40)
  const listed = new Set(characters.map(({ id }) => id))
  const openThreads = workspace.plotThreads.filter(({ status }) => status === 'open')
  const originalId = adaptedWorkId(workspace.fusionWorkspace)
  // The constraints have a place of their own. A reference work may have hundreds of documents.
  const documents = store
    .getProjectKnowledgeDocuments(project.id)
    .filter((document) => !isProjectConstraint(document) && !isOpeningDraft(document))
    .sort((a, b) => Number(isReferenceDocument(a)) - Number(isReferenceDocument(b)))
    .slice(0, 30)
  return {
    ...projectFacts(project),
    dramaMode: project.dramaMode,
    dramaLanguage: project.dramaLanguage,
    writingStyleLabel: style.label,
    writingStylePrompt: style.prompt,
    worldviewEntries: nearestEntries(workspace.worldviewEntries, work, 40),
    characters,
    organizations: cast.organizations.slice(0, 24),
    characterRelationships: cast.characterRelationships
      .filter(({ fromCharacterId, toCharacterId }) => listed.has(fromCharacterId) && listed.has(toCharacterId))
      .slice(0, 60),
    inspirationEntries: workspace.inspirationEntries.slice(0, 30),
    outlineItems: outlineAround(workspace, place.currentOutlineItem?.id, request, project.projectKind),
    plotThreads: highestFirst(openThreads.toReversed(), ({ title }) => nearness(title)).slice(0, 20),
    workflowDocuments: notesWithin(toldDocuments(workspace, project, place.volumeId), roomOnLine(BOOK_ROOM.documents)),
    knowledgeDocuments: documents.map((document) => ({
      id: document.id,
      title: document.title,
      sourceLabel: toldSourceOf(document, originalId),
      summary: document.summary,
      content: document.content.slice(0, DOCUMENT_EXCERPT_LENGTH),
    })),
    projectConstraints: store.getProjectConstraints(project.id),
  } satisfies Partial<GlobalAssistantContext>
}
