import type { ChapterParallelDocument } from '@shared/chapters/types'
import type { WaitingDocument } from '@shared/cloud-sync/document-status'
import { isIncompleteScriptSplitDocument } from '@shared/storyboard/unfinished'

/** Where a split document stands on its way to the cloud, if it `waits` there. An unfinished one is not sent. */
export function resolveScriptSplitPublicationState(
  { content }: Pick<ChapterParallelDocument, 'content'>,
  waits?: WaitingDocument['state'],
) {
  return isIncompleteScriptSplitDocument(content) ? 'local-checkpoint' : waits
}
