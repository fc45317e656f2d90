import type { ChapterParallelDocument } from '@shared/chapters/types'
import { normalizeChapterParallelDocument } from '@shared/storyboard/parallel-documents'
import { editedTo } from '@shared/storyboard/present-style'
import { splitTitle } from '@shared/storyboard/split-notices'
import { timeAfter } from '@shared/values'
import type { StoreCore } from '../core'
import { removeById, updateById } from '../core/lists'
import { forgetFormerStoryboards, keepFormerStoryboards } from './former-storyboards'
import type { ReplacedDocuments } from './replaced-documents'

/** What was written last counts for its episode, also when a wrong clock has dated another document ahead. */
const writtenAfter = (held: readonly ChapterParallelDocument[], { chapterId }: ChapterParallelDocument) =>
  timeAfter(...held.flatMap((document) => (document.chapterId === chapterId ? document.updatedAt : [])))

type ParallelDocumentChanges = Partial<Omit<ChapterParallelDocument, 'id' | 'chapterId' | 'skillId' | 'createdAt'>>

/** The documents that are kept beside a chapter. */
export function createParallelDocuments(
  { state, workspaces, persistence, editorFlushes, changeProject }: StoreCore,
  replaced: ReplacedDocuments,
) {
  const { selectedProjectId, activeChapterDocumentSelection } = state

  /** Whoever speaks of a document has read it, so its book is in memory. */
  function projectHolding(documentId: string): string | undefined {
    return [selectedProjectId.value, ...state.projects.value.map(({ id }) => id)].find((projectId) =>
      workspaces.findWorkspace(projectId)?.chapterParallelDocuments.some(({ id }) => id === documentId),
    )
  }

  /**
   * Answers the stored document, or nothing when its project or chapter is gone. One that exists keeps its title and
   * its time of creation; it was changed now.
   */
  function upsertChapterParallelDocument(
    projectId: string,
    document: Partial<ChapterParallelDocument>,
  ): ChapterParallelDocument | undefined {
    const given = normalizeChapterParallelDocument(document)
    if (!workspaces.findChapter(projectId, given.chapterId)) return undefined
    const before = workspaces.getProjectWorkspace(projectId)
    const { chapterParallelDocuments: documents } = before
    const held = documents.find(({ id }) => id === given.id)
    const written = { ...given, updatedAt: writtenAfter(documents, given) }
    const stored = held ? { ...written, createdAt: held.createdAt, title: held.title } : written
    if (held) replaced.note([held], [stored])
    changeProject(projectId, (workspace) => ({
      ...workspace,
      chapterParallelDocuments: held
        ? updateById(workspace.chapterParallelDocuments, stored.id, () => stored)
        : [...workspace.chapterParallelDocuments, stored],
    }))
    keepFormerStoryboards(projectId, before, workspaces.getProjectWorkspace(projectId))
    return stored
  }

  /** Also the editor's report, which finds its document even when another project was opened meanwhile. */
  function updateChapterParallelDocument(documentId: string, changes: ParallelDocumentChanges): void {
    const projectId = projectHolding(documentId)
    if (!projectId) return
    const documents = workspaces.getProjectWorkspace(projectId).chapterParallelDocuments
    const update = (held: ChapterParallelDocument) => {
      const { content = held.content } = changes
      const edited = content === held.content ? held : editedTo(replaced.withText(held, content), content)
      const changed = { ...edited, updatedAt: writtenAfter(documents, held), ...changes }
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
    forgetFormerStoryboards(projectId, documentId)
  }

  return { upsertChapterParallelDocument, updateChapterParallelDocument, deleteChapterParallelDocument }
}
