import { findActiveScriptSplitRun } from '@renderer/store/split-runs'
import type { ChapterParallelDocument } from '@shared/chapters/types'
import type { WaitingDocument } from '@shared/cloud-sync/document-status'
import { isIncompleteScriptSplitDocument } from '@shared/storyboard/unfinished'
import { isConflictCopy } from '@shared/text/title-marks'

/** Where a split document stands on its way to the cloud, if it `waits` there. An unfinished one is not sent. */
export function resolveScriptSplitPublicationState(
  { content }: Pick<ChapterParallelDocument, 'content'>,
  waits?: WaitingDocument['state'],
) {
  return isIncompleteScriptSplitDocument(content) ? 'local-checkpoint' : waits
}

export const isUnfinishedSplit = (document: ChapterParallelDocument) =>
  isIncompleteScriptSplitDocument(document.content) ||
  !!findActiveScriptSplitRun(({ documentId, copyIds }) => [documentId, ...(copyIds ?? [])].includes(document.id))

/** What an episode's pages go by: the document in the editor, else the newest that is finished and no mere copy. */
export function currentSplitDocument(documents: readonly ChapterParallelDocument[], shownId?: string) {
  const newestFirst = documents.toSorted(
    (a, b) => Number(isConflictCopy(a)) - Number(isConflictCopy(b)) || b.generatedAt.localeCompare(a.generatedAt),
  )
  return (
    newestFirst.find(({ id }) => id === shownId) ??
    newestFirst.find((document) => !isUnfinishedSplit(document)) ??
    newestFirst[0]
  )
}
