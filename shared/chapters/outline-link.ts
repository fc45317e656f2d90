import { isPlaceholderSummary } from '@shared/outline/placeholders'
import type { OutlineItem } from '@shared/outline/types'
import type { ChapterRecord } from './types'

type LinkedChapter = Pick<ChapterRecord, 'volumeId' | 'outlineItemId' | 'title'>
type Summarized = { summary: string } | null | undefined

/** The item of the chapter's volume that it is bound to, else the first one with the chapter's title. */
export function resolveChapterOutlineItem(
  chapter: LinkedChapter | null | undefined,
  outlineItems: readonly OutlineItem[],
): OutlineItem | null {
  if (!chapter) return null
  const title = chapter.title.trim()
  const candidates = outlineItems.filter(({ volumeId }) => volumeId === chapter.volumeId)
  const bound = candidates.find(({ id }) => id === chapter.outlineItemId)
  return bound ?? candidates.find((item) => title !== '' && item.title.trim() === title) ?? null
}

/** The item's summary leads; a placeholder counts only when nothing else is written. */
export function resolveChapterOutlineSummary(chapter: Summarized, outlineItem: Summarized): string {
  const summaries = [outlineItem, chapter].map((record) => record?.summary.trim() ?? '')
  return summaries.find((text) => !isPlaceholderSummary(text)) ?? summaries.find(Boolean) ?? ''
}

export function resolveChapterOutlineSummaryFromItems(
  chapter: (LinkedChapter & { summary: string }) | null | undefined,
  outlineItems: readonly OutlineItem[],
): string {
  return resolveChapterOutlineSummary(chapter, resolveChapterOutlineItem(chapter, outlineItems))
}
