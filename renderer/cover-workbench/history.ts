import type { CoverWorkbenchHistoryItem } from '@shared/projects/types'
import { nowIso, uniqueId } from '@shared/values'
import { type CoverInputs, type CoverPromptWorkbenchResult, inputsOfHistoryItem } from './cover-prompt'

/** Of one book. Those of another never push its covers out. */
export const MAX_COVER_HISTORY = 24

export const titleOf = (item: CoverWorkbenchHistoryItem) => inputsOfHistoryItem(item).bookTitle

/** The newest first. */
export function withNewestCover(
  items: readonly CoverWorkbenchHistoryItem[],
  newest: CoverWorkbenchHistoryItem,
): CoverWorkbenchHistoryItem[] {
  const title = titleOf(newest)
  // Another tab may have collected the same picture.
  const others = items.filter(({ id }) => id !== newest.id)
  const oldest = others.filter((item) => titleOf(item) === title).slice(MAX_COVER_HISTORY - 1)
  return [newest, ...others.filter((item) => !oldest.includes(item))]
}

export function createHistoryItem(
  cover: string,
  { genre, targetPlatform, authorName, extraNotes }: CoverInputs,
  { title, prompt, summary, keywords }: CoverPromptWorkbenchResult,
): CoverWorkbenchHistoryItem {
  const made = { id: uniqueId('cover'), createdAt: nowIso(), cover }
  return { ...made, promptTitle: title, prompt, summary, keywords, genre, targetPlatform, authorName, extraNotes }
}

export function formatHistoryTime(createdAt: string): string {
  const time = new Date(createdAt)
  if (Number.isNaN(time.getTime())) return ''
  return `${time.getMonth() + 1}/${time.getDate()} ${time.toTimeString().slice(0, 5)}`
}
