// A scene that has left its episode may turn up in another one, and its clips are paid for.
import { normalizeChapterParallelDocument } from '@shared/storyboard/parallel-documents'
import { asText } from '@shared/values'
import type { ProjectWorkspace } from '@shared/workspace/types'
import { createKeptList } from '../kept-list'

const former = createKeptList(
  'plotvane:former-storyboards',
  ({ id, projectId, document }) => ({
    id: asText(id),
    projectId: asText(projectId),
    document: normalizeChapterParallelDocument(document),
  }),
  // Some twenty.
  500_000,
)

type Boards = Pick<ProjectWorkspace, 'chapters' | 'chapterParallelDocuments'>

/** Those that follow another script now, or have gone with their episodes, here or on another machine. */
export function keepFormerStoryboards(projectId: string, before: Boards, now: Boards): void {
  const chapterIds = now.chapters.map(({ id }) => id)
  const present = new Map(now.chapterParallelDocuments.map((document) => [document.id, document]))
  const entries = before.chapterParallelDocuments.flatMap((document) => {
    const { id, chapterId, content, sourceText, storyboardOptions, updatedAt } = document
    const next = present.get(id)
    const isFollowed = next && (next.content === content || next.sourceText === sourceText)
    if (!storyboardOptions || (next ? isFollowed : chapterIds.includes(chapterId))) return []
    // Two windows keep the same. The report can be longer than the storyboard.
    return { id: `${id} ${updatedAt}`, projectId, document: { ...document, storyboardSoftCheck: undefined } }
  })
  if (entries.length > 0) former.keep(...entries)
}

const formerOf = (projectId: string) => former.list().filter((held) => held.projectId === projectId)
/** The latest comes first. */
export const formerStoryboards = (projectId: string) => formerOf(projectId).map(({ document }) => document)
/** All of a project, or the earlier versions of one that its author has deleted: he wants nothing of it back. */
export const forgetFormerStoryboards = (projectId: string, documentId?: string) =>
  former.forget(
    ...formerOf(projectId).flatMap(({ id, document }) => (documentId && documentId !== document.id ? [] : id)),
  )
