import type { AppStore } from '@renderer/store'
import { findActiveScriptSplitRun } from '@renderer/store/split-runs'
import { isOfText, type SourceMark } from '@shared/chapters/source-mark'
import type { ChapterParallelDocument } from '@shared/chapters/types'
import { hashStoryboardContent } from '@shared/storyboard/check-text'
import type { StoryboardSoftCheckReport } from '@shared/storyboard/types'
import { getPlainTextFromEditorContent } from '@shared/text/plain-text'
import { getScriptSplitTextFromEditorContent } from '@shared/text/split-text'
import { isSameValue } from '@shared/values'

export const storyboardTextOf = ({ content }: Pick<ChapterParallelDocument, 'content'>) =>
  getScriptSplitTextFromEditorContent(content)

export const findParallelDocument = (store: AppStore, projectId: string, documentId: string) =>
  store.projectWorkspaces[projectId]?.chapterParallelDocuments.find(({ id }) => id === documentId)

/** Tells whether all that a run rests on is still as it was at its start. Which work is open makes no difference. */
export function createSoftCheckGuard(
  store: AppStore,
  { projectId, formalSourceHash }: { projectId: string; formalSourceHash: SourceMark },
  document: ChapterParallelDocument,
) {
  const textHash = hashStoryboardContent(document.content)
  let expectedReport = document.storyboardSoftCheck

  const findChapter = () => store.projectWorkspaces[projectId]?.chapters.find(({ id }) => id === document.chapterId)
  const isFormalSource = (body: string) => isOfText(formalSourceHash, getPlainTextFromEditorContent(body))

  /** Whether it is the storyboard of the start, whatever its author has corrected in it since. */
  function isSameStoryboard(): boolean {
    const stored = findParallelDocument(store, projectId, document.id)
    if (!stored || !findChapter() || !isSameValue(stored.storyboardSoftCheck, expectedReport)) return false
    return !findActiveScriptSplitRun((run) => run.projectId === projectId && run.documentId === document.id)
  }

  function isDocumentUnchanged(): boolean {
    const stored = findParallelDocument(store, projectId, document.id)
    return (
      !!stored &&
      isSameValue(stored.storyboardOptions, document.storyboardOptions) &&
      isSameValue(stored.storyboardSegmentPlans, document.storyboardSegmentPlans) &&
      (stored.content === document.content || hashStoryboardContent(stored.content) === textHash)
    )
  }

  /** Few bodies stay in memory. One that does not counts as unchanged. */
  function isCurrent(): boolean {
    const chapter = findChapter()
    if (!chapter || !isSameStoryboard()) return false
    const isLoaded = store.getChapterBodyLoadState(chapter.id, projectId) === 'loaded'
    return (!isLoaded || isFormalSource(chapter.content)) && isDocumentUnchanged()
  }

  /** Reads the body when it is not in memory: before a request is paid for, and before anything is written. */
  async function isCurrentForSure(): Promise<boolean> {
    const chapter = findChapter()
    const body = chapter && (await store.peekChapterBody(chapter, projectId))
    // What was typed during the read counts too.
    store.flushEditorContent()
    return body !== undefined && isFormalSource(body) && isCurrent()
  }

  return {
    isSameStoryboard,
    isCurrent,
    isCurrentForSure,
    /** The run's own report does not count as a change. */
    expectReport(report: StoryboardSoftCheckReport | undefined) {
      expectedReport = report
    },
  }
}
