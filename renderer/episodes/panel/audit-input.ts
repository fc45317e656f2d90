import { currentSplitDocument } from '@renderer/storyboard/publication-state'
import type { ChapterParallelDocument } from '@shared/chapters/types'
import { resolveScriptSplitProductionProfile } from '@shared/storyboard/units/compile'

/** The split document on show, else the episode's newest finished one that can be cut into segments. */
export function auditedDocument(
  documents: readonly ChapterParallelDocument[],
  chapterId: string,
  shownId?: string,
): ChapterParallelDocument | undefined {
  const own = documents.filter((document) => document.chapterId === chapterId)
  const isCut = (document: ChapterParallelDocument) =>
    resolveScriptSplitProductionProfile(document) !== 'skill-native-manual'
  return own.find(({ id }) => id === shownId) ?? currentSplitDocument(own.filter(isCut))
}
