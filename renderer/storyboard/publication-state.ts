import type { ChapterParallelDocument } from '@shared/chapters/types'
import { isIncompleteScriptSplitDocument } from '@shared/storyboard/unfinished'

/** Where a split document stands on its way to the team; nothing for one that is finished. */
export function resolveScriptSplitPublicationState({ content }: Pick<ChapterParallelDocument, 'content'>) {
  return isIncompleteScriptSplitDocument(content) ? 'local-checkpoint' : undefined
}
