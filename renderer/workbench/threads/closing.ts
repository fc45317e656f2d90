import type { ChapterRecord } from '@shared/chapters/types'
import type { PlotThread } from '@shared/workspace/types'

/** The open chapter closes a thread, unless it comes before the one that opens it. Chapters are in reading order. */
export function closingChapterId(
  { openedInChapterId }: Pick<PlotThread, 'openedInChapterId'>,
  chapters: readonly Pick<ChapterRecord, 'id'>[],
  openChapterId: string,
): string {
  const placeOf = (chapterId: string) => chapters.findIndex(({ id }) => id === chapterId)
  return placeOf(openChapterId) < placeOf(openedInChapterId) ? '' : openChapterId
}
