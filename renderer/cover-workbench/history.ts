import type { CoverWorkbenchHistoryItem } from '@shared/projects/types'
import { nowIso, uniqueId } from '@shared/values'
import type { CoverInputs, CoverPromptWorkbenchResult } from './cover-prompt'

export const MAX_COVER_HISTORY = 24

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
