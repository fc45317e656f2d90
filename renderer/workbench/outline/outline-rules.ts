import { knownChapterStatus } from '@shared/chapters/status'
import type { ChapterRecord } from '@shared/chapters/types'
import { buildOutlineCollection } from '@shared/outline/collection'
import { titledRange, unitNumbers } from '@shared/outline/next-number'
import type { OutlineItem, OutlineVolume } from '@shared/outline/types'
import { isStandIn } from '@shared/stand-ins/texts'
import { extractShortDramaEpisodeNumber as unitNumberOf } from '@shared/text/episode-titles'
import type { UnitWords } from '@shared/text/unit-words'
import type { ProjectWorkspace } from '@shared/workspace/types'

const CHAPTER_STATE_WORDS = { draft: '写作中', review: '审阅中', polish: '待润色', final: '已定稿' }

export const itemsOfVolume = (items: readonly OutlineItem[], volumeId: string) =>
  items.filter((item) => item.volumeId === volumeId)

export function resolveVolumeUnitRange(volume: OutlineVolume, items: readonly OutlineItem[]) {
  const titled = titledRange(volume)
  if (titled && titled.end >= titled.start) return titled
  const numbers = unitNumbers(items)
  if (numbers.length === 0) return { start: 1, end: Math.max(1, items.length) }
  return { start: Math.min(...numbers), end: Math.max(...numbers) }
}

export function buildVolumeOutlineCollection(volume: OutlineVolume, allItems: OutlineItem[], words: UnitWords): string {
  const items = itemsOfVolume(allItems, volume.id)
  const { start, end } = resolveVolumeUnitRange(volume, items)
  const units = items.map((item, index) => ({ ...item, unitNumber: unitNumberOf(item.title) ?? start + index }))
  return buildOutlineCollection({ startUnit: start, endUnit: end, unitLabel: words.counter, units })
}

/** A volume that stands for a group of a fusion board: its summary is the collection of its plots. */
export function isFusionVolume(volume: OutlineVolume, { fusionWorkspace }: ProjectWorkspace): boolean {
  return volume.id.startsWith('fusion-volume-') || (Boolean(fusionWorkspace) && titledRange(volume) !== undefined)
}

export const awaitsCollection = ({ summary }: OutlineVolume): boolean => isStandIn(summary)

export function linkedChapterLabel(chapter: ChapterRecord | undefined, { unit }: UnitWords): string {
  return chapter ? unit + CHAPTER_STATE_WORDS[knownChapterStatus(chapter.status)] : `未生成${unit}`
}
