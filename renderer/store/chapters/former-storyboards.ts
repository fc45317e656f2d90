// A scene that has left its episode may turn up in another one, and its clips are paid for.
import type { ChapterParallelDocument } from '@shared/chapters/types'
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
  const present = new Map(now.chapterParallelDocuments.map((document) => [document.id, document]))
  function isFormer({ id, chapterId, content, sourceText, storyboardOptions }: ChapterParallelDocument): boolean {
    const next = present.get(id)
    const isLeft = next
      ? next.content === content || next.sourceText === sourceText
      : now.chapters.some((chapter) => chapter.id === chapterId)
    return !!storyboardOptions && !isLeft
  }
  const made = before.chapterParallelDocuments.filter(isFormer)
  // The report can be longer than the storyboard.
  const light = made.map((document) => ({ ...document, storyboardSoftCheck: undefined }))
  // Two windows keep the same.
  const entries = light.map((document) => ({ id: `${document.id} ${document.updatedAt}`, projectId, document }))
  if (entries.length > 0) former.keep(...entries)
}

const formerOf = (projectId: string) => former.list().filter((held) => held.projectId === projectId)
/** The latest comes first. */
export const formerStoryboards = (projectId: string) => formerOf(projectId).map(({ document }) => document)
export const forgetFormerStoryboards = (projectId: string) => former.forget(...formerOf(projectId).map(({ id }) => id))
