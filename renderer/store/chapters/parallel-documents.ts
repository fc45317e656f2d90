import { normalizeChapterParallelDocument } from '@shared/chapters/parallel-documents'
import type { ChapterParallelDocument } from '@shared/chapters/types'
import { nowIso } from '@shared/values'
import type { StoreCore } from '../core'
import { removeById, updateById } from '../core/lists'

export type ParallelDocumentChanges = Partial<
  Omit<ChapterParallelDocument, 'id' | 'chapterId' | 'skillId' | 'createdAt'>
>

/** The documents that are kept beside a chapter. */
export function createParallelDocuments({ state, workspaces, persistence, editorFlushes, changeProject }: StoreCore) {
  const { selectedProjectId, activeChapterDocumentSelection } = state

  function projectHolding(documentId: string): string | undefined {
    return [selectedProjectId.value, ...state.projects.value.map(({ id }) => id)].find((projectId) =>
      workspaces.getProjectWorkspace(projectId).chapterParallelDocuments.some(({ id }) => id === documentId),
    )
  }

  /** Also the editor's report, which finds its document even when another project was opened meanwhile. */
  function updateChapterParallelDocument(documentId: string, changes: ParallelDocumentChanges): void {
    const projectId = projectHolding(documentId)
    if (!projectId) return
    const update = (held: ChapterParallelDocument) =>
      normalizeChapterParallelDocument({ ...held, updatedAt: nowIso(), ...changes })
    workspaces.updateProjectWorkspace(projectId, (held) => ({
      ...held,
      chapterParallelDocuments: updateById(held.chapterParallelDocuments, documentId, update),
    }))
    // Typing comes in a stream, and only a snapshot of everything carries it.
    persistence.schedulePersist('content' in changes ? 'autosave' : 'fast')
  }

  function deleteChapterParallelDocument(documentId: string): void {
    editorFlushes.call()
    const projectId = projectHolding(documentId)
    if (!projectId) return
    persistence.queueExplicitCloudDelete(projectId, 'chapter_parallel_document', documentId)
    const shown = activeChapterDocumentSelection.value
    if (shown.type === 'parallel' && shown.documentId === documentId) {
      activeChapterDocumentSelection.value = { type: 'main', chapterId: shown.chapterId }
    }
    changeProject(projectId, (held) => ({
      ...held,
      chapterParallelDocuments: removeById(held.chapterParallelDocuments, documentId),
    }))
  }

  return { updateChapterParallelDocument, deleteChapterParallelDocument }
}
