import type { AgentToolScope } from '@main/ai/agent/tool-groups'
import type { ProjectSnapshot } from '@main/workspace/snapshot/project'
import type { WorkspaceStore } from '@main/workspace/store'
import { isTicked, withoutUnticked } from '@shared/assistant/context-modules'
import { chaptersOfBook } from '@shared/chapters/conflict-copy'
import { documentsByWork } from '@shared/knowledge/document-owners'
import { isReferenceDocument } from '@shared/knowledge/reference-documents'
import type { KnowledgeDocument } from '@shared/knowledge/types'
import { withoutStandIns } from '@shared/stand-ins/texts'
import { uniqueBy } from '@shared/values'

/** All that a run in one project may read. */
export interface ProjectMaterial extends ProjectSnapshot {
  /** The project's own documents, and the reference documents of the works that it has selected; the newest first. */
  visibleDocuments: KnowledgeDocument[]
}

export type ProjectMaterialReader = (projectId: string, parts?: { bodies?: boolean }) => Promise<ProjectMaterial>

/** Reads nothing that the author keeps from this run, nor a deleted chapter's copy, unless he has that open. */
export function readTicked(
  readMaterial: ProjectMaterialReader,
  { request, chapterId }: Pick<AgentToolScope, 'request' | 'chapterId'>,
): ProjectMaterialReader {
  const ticked = request.context.enabledContextModules
  return async (projectId, parts) => {
    const material = await readMaterial(projectId, parts)
    const workspace = withoutUnticked(material.workspace, ticked)
    const isShown = (document: KnowledgeDocument) =>
      isTicked(ticked, isReferenceDocument(document) ? 'deconstructionLibrary' : 'knowledge')
    return {
      ...material,
      workspace: { ...workspace, chapters: chaptersOfBook(workspace.chapters, chapterId) },
      knowledgeDocuments: material.knowledgeDocuments.filter(isShown),
      visibleDocuments: material.visibleDocuments.filter(isShown),
    }
  }
}

type Source = Pick<WorkspaceStore, 'readProject' | 'getLatestKnowledge'>

export function createProjectMaterialReader(store: Source): ProjectMaterialReader {
  return async (projectId, parts) => {
    if (!projectId) throw new Error('Missing projectId')
    const snapshot = await store.readProject(projectId, { ...parts, documents: true })
    if (!snapshot) throw new Error(`Project not found: ${projectId}`)

    const { selectedReferenceWorkIds } = snapshot.project
    const library = selectedReferenceWorkIds.length > 0 ? store.getLatestKnowledge() : undefined
    const byWork = library && documentsByWork(library.referenceWorks, library.knowledgeDocuments)
    const lent = uniqueBy(
      selectedReferenceWorkIds.flatMap((id) => byWork?.get(id) ?? []),
      ({ id }) => id,
    ).filter((document) => document.projectId !== projectId)
    const visibleDocuments = [...snapshot.knowledgeDocuments, ...lent].sort(
      (a, b) => b.updatedAt.localeCompare(a.updatedAt) || b.createdAt.localeCompare(a.createdAt),
    )
    return { ...snapshot, workspace: withoutStandIns(snapshot.workspace), visibleDocuments }
  }
}
