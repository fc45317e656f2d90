import type { ChapterParallelDocument } from '@shared/chapters/types'
import { hashStoryboardContent } from '@shared/storyboard/check-text'
import { normalizeChapterParallelDocument } from '@shared/storyboard/parallel-documents'
import { splitTitle } from '@shared/storyboard/split-notices'
import { nowIso } from '@shared/values'
import type { StoreCore } from '../core'
import { removeById, updateById } from '../core/lists'

type ParallelDocumentChanges = Partial<Omit<ChapterParallelDocument, 'id' | 'chapterId' | 'skillId' | 'createdAt'>>

/** The editor's history leads back to few more. */
const MAX_REPLACED = 24

type Text = Pick<ChapterParallelDocument, 'id' | 'content'>
const keyOf = ({ id, content }: Text) => `${id}:${hashStoryboardContent(content)}`

/** The documents that are kept beside a chapter. */
export function createParallelDocuments({ state, workspaces, persistence, editorFlushes, changeProject }: StoreCore) {
  const { selectedProjectId, activeChapterDocumentSelection } = state
  /** By text, the documents as they were when another text took its place. */
  const replaced = new Map<string, ChapterParallelDocument>()

  function noteReplaced(held: ChapterParallelDocument, next: Text): void {
    replaced.set(keyOf(held), held)
    // What is said of this text now is newer.
    replaced.delete(keyOf(next))
    for (const key of [...replaced.keys()].slice(0, -MAX_REPLACED)) replaced.delete(key)
  }

  /** An undo brings a text back. It was made from another script, perhaps, than the one that stands in its place. */
  function withText(held: ChapterParallelDocument, content: string): ChapterParallelDocument {
    const wasReplaced = [...replaced.values()].some(({ id }) => id === held.id)
    const former = wasReplaced && replaced.get(keyOf({ id: held.id, content }))
    if (!former) return held
    noteReplaced(held, former)
    return { ...former, title: held.title }
  }

  /** Whoever speaks of a document has read it, so its book is in memory. */
  function projectHolding(documentId: string): string | undefined {
    return [selectedProjectId.value, ...state.projects.value.map(({ id }) => id)].find((projectId) =>
      workspaces.findWorkspace(projectId)?.chapterParallelDocuments.some(({ id }) => id === documentId),
    )
  }

  /**
   * Answers the stored document, or nothing when its project or chapter is gone. One that exists keeps its title and
   * its time of creation.
   */
  function upsertChapterParallelDocument(
    projectId: string,
    document: Partial<ChapterParallelDocument>,
  ): ChapterParallelDocument | undefined {
    const given = normalizeChapterParallelDocument(document)
    if (!workspaces.findChapter(projectId, given.chapterId)) return undefined
    const held = workspaces.getProjectWorkspace(projectId).chapterParallelDocuments.find(({ id }) => id === given.id)
    const stored = held ? { ...given, createdAt: held.createdAt, title: held.title } : given
    if (held && held.content !== stored.content) noteReplaced(held, stored)
    changeProject(projectId, (workspace) => ({
      ...workspace,
      chapterParallelDocuments: held
        ? updateById(workspace.chapterParallelDocuments, stored.id, () => stored)
        : [...workspace.chapterParallelDocuments, stored],
    }))
    return stored
  }

  /** Also the editor's report, which finds its document even when another project was opened meanwhile. */
  function updateChapterParallelDocument(documentId: string, changes: ParallelDocumentChanges): void {
    const projectId = projectHolding(documentId)
    if (!projectId) return
    const update = (held: ChapterParallelDocument) => {
      const isEdited = held.isEdited || (changes.content !== undefined && changes.content !== held.content)
      const told = changes.content === undefined ? held : withText(held, changes.content)
      const changed = { ...told, isEdited, updatedAt: nowIso(), ...changes }
      return normalizeChapterParallelDocument({ ...changed, title: splitTitle(changed.title, changed.content) })
    }
    changeProject(projectId, (held) => ({
      ...held,
      chapterParallelDocuments: updateById(held.chapterParallelDocuments, documentId, update),
    }))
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

  return { upsertChapterParallelDocument, updateChapterParallelDocument, deleteChapterParallelDocument }
}
