import { findNearestItem } from '@shared/chapters/outline-place'
import { resolveChapterPlot } from '@shared/chapters/outline-summary'
import type { ProjectWorkspace } from '@shared/workspace/types'
import type { WorkTexts } from './nearness'

const RECENT_CHAPTERS = 12

/** Where the author is in his book, for a task without a chapter of its own: at the open chapter, or else at the last. */
export function placeInBook(
  { chapters, outlineItems }: Pick<ProjectWorkspace, 'chapters' | 'outlineItems'>,
  openChapterId: string,
) {
  const open = chapters.findIndex(({ id }) => id === openChapterId)
  const recent = chapters.slice(0, open + 1 || undefined).slice(-RECENT_CHAPTERS)
  const work: WorkTexts = recent
    .toReversed()
    .map((chapter) => `${chapter.title}\n${resolveChapterPlot(chapter, outlineItems, chapters)}`)
  const lastBegun = outlineItems.findLast(({ status }) => status === 'done' || status === 'drafting')
  const currentOutlineItem = findNearestItem(recent.at(-1), outlineItems, chapters) ?? lastBegun
  return { chapter: recent.at(-1), work, currentOutlineItem, volumeId: (recent.at(-1) ?? currentOutlineItem)?.volumeId }
}
