import { isOneOf } from '@shared/values'
import { CHAPTER_STATUSES, type ChapterStatus } from './types'

export const CHAPTER_STATUS_LABELS: Record<ChapterStatus, string> = {
  draft: '草稿中',
  review: '待检查',
  polish: '待润色',
  final: '已定稿',
}

/** A stored status that is none of the four is shown as a draft. */
export function knownChapterStatus(status: string): ChapterStatus {
  return isOneOf(status, CHAPTER_STATUSES) ? status : 'draft'
}
