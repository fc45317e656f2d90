import type { AppStore } from '@renderer/store'
import type { ChapterParallelDocument } from '@shared/chapters/types'
import { hashStoryboardCheckText } from '@shared/storyboard/check-text'
import type { StoryboardSoftCheckReport } from '@shared/storyboard/types'
import { hashNormalizedEditorContent } from '@shared/text/fingerprint'
import { getScriptSplitTextFromEditorContent } from '@shared/text/split-text'
import { isSameValue } from '@shared/values'
import { findActiveScriptSplitRun } from './split-runs'

export const storyboardTextOf = ({ content }: Pick<ChapterParallelDocument, 'content'>) =>
  getScriptSplitTextFromEditorContent(content)

/** Tells whether what a check rests on is still as it was at its start. */
export function createSoftCheckGuard(
  store: AppStore,
  { projectId, formalSourceHash }: { projectId: string; formalSourceHash: string },
  document: ChapterParallelDocument,
) {
  const textHash = hashStoryboardCheckText(storyboardTextOf(document))
  let expectedReport: StoryboardSoftCheckReport | undefined = document.storyboardSoftCheck

  const storedDocument = () =>
    store.projectWorkspaces[projectId]?.chapterParallelDocuments.find(({ id }) => id === document.id)
  const storedChapter = () => store.projectWorkspaces[projectId]?.chapters.find(({ id }) => id === document.chapterId)

  function isDocumentUnchanged(): boolean {
    const stored = storedDocument()
    return (
      !!stored &&
      isSameValue(stored.storyboardSoftCheck, expectedReport) &&
      isSameValue(stored.storyboardOptions, document.storyboardOptions) &&
      isSameValue(stored.storyboardSegmentPlans, document.storyboardSegmentPlans) &&
      (stored.content === document.content || hashStoryboardCheckText(storyboardTextOf(stored)) === textHash)
    )
  }

  /** A body that is not in memory counts as unchanged. */
  function isCurrent(): boolean {
    const chapter = storedChapter()
    if (!chapter || store.selectedProjectId !== projectId) return false
    if (findActiveScriptSplitRun((run) => run.projectId === projectId && run.documentId === document.id)) return false
    const isLoaded = store.getChapterBodyLoadState(chapter.id, projectId) === 'loaded'
    return (!isLoaded || hashNormalizedEditorContent(chapter.content) === formalSourceHash) && isDocumentUnchanged()
  }

  /** Also reads a body that is not in memory, for the moments that count. */
  async function isCurrentForSure(): Promise<boolean> {
    const chapter = storedChapter()
    const body = chapter && (await store.peekChapterBody(chapter, projectId))
    return body !== undefined && hashNormalizedEditorContent(body) === formalSourceHash && isCurrent()
  }

  return {
    storedDocument,
    isCurrent,
    isCurrentForSure,
    expectReport: (report: StoryboardSoftCheckReport | undefined) => (expectedReport = report),
  }
}
