import { knownChapterStatus } from '@shared/chapters/status'
import type { ChapterRecord } from '@shared/chapters/types'
import { titledRange } from '@shared/outline/next-number'
import type { OutlineItem, OutlineVolume } from '@shared/outline/types'
import type { UnitWords } from '@shared/text/unit-words'
import type { ProjectWorkspace } from '@shared/workspace/types'

const CHAPTER_STATE_WORDS = { draft: '写作中', review: '审阅中', polish: '待润色', final: '已定稿' }

export const itemsOfVolume = (items: readonly OutlineItem[], volumeId: string) =>
  items.filter((item) => item.volumeId === volumeId)

/** A volume that stands for a group of a fusion board: its summary is the collection of its plots. */
export function isFusionVolume(volume: OutlineVolume, { fusionWorkspace }: ProjectWorkspace): boolean {
  return volume.id.startsWith('fusion-volume-') || (Boolean(fusionWorkspace) && titledRange(volume) !== undefined)
}

/** Each planned episode of a drama has a chapter from the first day, without text. */
export const linkedChapterLabel = (chapter: ChapterRecord | undefined, length: number, { unit }: UnitWords) =>
  chapter && length > 0 ? unit + CHAPTER_STATE_WORDS[knownChapterStatus(chapter.status)] : `未生成${unit}`
