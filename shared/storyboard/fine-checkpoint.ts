// Where a fine storyboard that stopped half-way can be taken up again.
import { markIn } from '@shared/chapters/source-mark'
import type { ChapterParallelDocument } from '@shared/chapters/types'
import { getScriptSplitTextFromEditorContent } from '@shared/text/split-text'
import { isRecoveryCopy, stripFineStoryboardCheckpointNotice } from './split-notices'
import { FINE_STORYBOARD_SKILL_ID } from './split-profiles'
import { isIncompleteScriptSplitDocument } from './unfinished'
import { FINE_STORYBOARD_UNIT_HEADING, inspectFineStoryboardBatch } from './unit-batches'

/** The units to go on from. A copy of a broken stream may end inside its last one, so that one is written again. */
export function readFineStoryboardCheckpoint(content: string): string {
  const text = stripFineStoryboardCheckpointNotice(getScriptSplitTextFromEditorContent(content))
  if (!isRecoveryCopy(content)) return text
  const lastUnit = [...text.matchAll(FINE_STORYBOARD_UNIT_HEADING)].at(-1)
  return text.slice(0, lastUnit?.index).trimEnd()
}

const unitCountOf = ({ content }: ChapterParallelDocument) =>
  inspectFineStoryboardBatch(readFineStoryboardCheckpoint(content)).unitNumbers.length

/** A later run for the same script may have stopped earlier than the one before it. */
function furthestCheckpoint(checkpoints: readonly ChapterParallelDocument[]) {
  const latest = checkpoints.at(-1)
  return checkpoints
    .filter((checkpoint) => latest && markIn(checkpoint) === markIn(latest))
    .toSorted((a, b) => unitCountOf(a) - unitCountOf(b))
    .at(-1)
}

/** The unfinished document that is open, else the furthest of the episode; none that a finished one has overtaken. */
export function findFineStoryboardCheckpoint(
  documents: readonly ChapterParallelDocument[],
  chapterId: string,
  openDocumentId?: string,
): ChapterParallelDocument | undefined {
  const own = documents.filter((one) => one.chapterId === chapterId && one.skillId === FINE_STORYBOARD_SKILL_ID)
  const isUnfinished = ({ content }: ChapterParallelDocument) => isIncompleteScriptSplitDocument(content)
  const finished = own.filter((document) => !isUnfinished(document))
  const unfinished = own.filter(
    (document) => isUnfinished(document) && finished.every(({ generatedAt }) => generatedAt < document.generatedAt),
  )
  const checkpoints = unfinished.filter(({ content }) => !isRecoveryCopy(content))
  // A copy of received text serves only when it holds the beginning.
  const startsAtFirst = ({ content }: ChapterParallelDocument) =>
    inspectFineStoryboardBatch(readFineStoryboardCheckpoint(content)).unitNumbers[0] === 1
  return (
    checkpoints.find(({ id }) => id === openDocumentId) ??
    furthestCheckpoint(checkpoints) ??
    unfinished.findLast(startsAtFirst)
  )
}
