import type { Renamed } from '@shared/chapters/source-mark'
import type { ChapterParallelDocument } from '@shared/chapters/types'
import { withPresentNames } from '@shared/storyboard/present-names'
import { findRenewal } from '@shared/storyboard/script-changes'
import { isOfOrder } from '@shared/storyboard/split-target'
import { withStandingSegments } from '@shared/storyboard/standing-segments'
import { isIncompleteScriptSplitDocument } from '@shared/storyboard/unfinished'
import { getScriptSplitTextFromEditorContent } from '@shared/text/split-text'

/** A script with one scene more is cut into one segment more. */
function withoutCount(made: Partial<ChapterParallelDocument>): Partial<ChapterParallelDocument> {
  const { storyboardOptions: options } = made
  return { ...made, ...(options && { storyboardOptions: { ...options, segmentCount: 'unlimited' } }) }
}

/** Puts the segments back of which the script is as it was, in what a like order has made anew. `kept` are their numbers. */
export function keeperOfStanding(
  order: Partial<ChapterParallelDocument>,
  replaced: ChapterParallelDocument | undefined,
  script: string,
  renamed: Renamed,
) {
  const former = replaced && withPresentNames(replaced, script, renamed)
  const isFollowing =
    former?.sourceText &&
    !isIncompleteScriptSplitDocument(former.content) &&
    // Whoever might have had a few of them made anew or taken out, and orders all, wants all.
    findRenewal(former, script, renamed) === 'rest' &&
    isOfOrder(withoutCount(former), withoutCount(order))
  return (storyboard: string): { storyboard: string; kept: number[] } => {
    if (!isFollowing) return { storyboard, kept: [] }
    const before = { storyboard: getScriptSplitTextFromEditorContent(former.content), script: former.sourceText! }
    const hasOtherCount = former.storyboardOptions?.segmentCount !== order.storyboardOptions?.segmentCount
    return withStandingSegments(storyboard, { ...before, hasOtherCount }, script)
  }
}
