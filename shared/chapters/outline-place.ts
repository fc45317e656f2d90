// Where the plan and the chapters meet: a chapter that no item knows has a place in the outline, too.
import { inVolumeOrder } from '@shared/outline/items'
import { insertByNumber, unitNumberOf } from '@shared/outline/next-number'
import type { OutlineItem } from '@shared/outline/types'
import type { ProjectWorkspace } from '@shared/workspace/types'
import { findPlannedItem, resolveChapterOutlineItem } from './outline-summary'
import type { ChapterRecord } from './types'

type Items = readonly OutlineItem[]
type Chapters = readonly ChapterRecord[]

const ofVolume =
  (wanted: string) =>
  ({ volumeId }: { volumeId: string }) =>
    volumeId === wanted

/** The chapter's own item, else that of the nearest chapter before it in its volume. */
export function findNearestItem(chapter: ChapterRecord | undefined, items: Items, chapters: Chapters) {
  if (!chapter || items.length === 0) return null
  const position = chapters.findIndex(({ id }) => id === chapter.id)
  const earlier = chapters.slice(0, position).filter(ofVolume(chapter.volumeId))
  for (const each of [chapter, ...earlier.reverse()]) {
    const item = findPlannedItem(each, items, chapters)
    if (item) return item
  }
  return null
}

/** The item that the volume's next chapter tells: the one behind that of its last chapter, unless it has a chapter. */
export function findNextItem(volumeId: string, outlineItems: Items, chapters: Chapters): OutlineItem | undefined {
  const items = outlineItems.filter(ofVolume(volumeId))
  const last = chapters.findLast(ofVolume(volumeId))
  const told = findPlannedItem(last, items, chapters)
  const number = last && (unitNumberOf(last.title) ?? Number.NaN) + 1
  const next = items.find(({ title }, at) => (told ? items[at - 1] === told : !last || unitNumberOf(title) === number))
  return next && !chapters.some((chapter) => findPlannedItem(chapter, items, chapters) === next) ? next : undefined
}

/** Among the chapters of its volume the new one stands as its item does among the items, else by its number. */
export function insertByOutline(chapters: Chapters, chapter: ChapterRecord, outlineItems: Items): ChapterRecord[] {
  const items = outlineItems.filter(ofVolume(chapter.volumeId))
  const place = items.findIndex(({ id }) => id === chapter.outlineItemId)
  if (place < 0) return insertByNumber(chapters, chapter)
  const told = chapters.map((each) =>
    each.volumeId === chapter.volumeId ? findPlannedItem(each, items, chapters) : null,
  )
  const before = items.slice(0, place).findLast((item) => told.includes(item))
  if (before) return chapters.toSpliced(told.lastIndexOf(before) + 1, 0, chapter)
  const next = items.slice(place + 1).find((item) => told.includes(item))
  return next ? chapters.toSpliced(told.indexOf(next), 0, chapter) : insertByNumber(chapters, chapter)
}

/** The chapters of a book whose items became `next`: one that an item tells goes along with it to another volume. */
export function followItems(
  { chapters, outlineItems, outlineVolumes }: Pick<ProjectWorkspace, 'chapters' | 'outlineItems' | 'outlineVolumes'>,
  next: Items,
): ChapterRecord[] {
  const before = new Map(outlineItems.map((item) => [item.id, item]))
  const moved = next.filter(({ id, volumeId }) => volumeId !== (before.get(id)?.volumeId ?? volumeId))
  if (moved.length === 0) return chapters
  let placed = chapters
  for (const { id: outlineItemId, volumeId } of moved) {
    const item = before.get(outlineItemId)
    const own = chapters.filter(
      (chapter) => chapter.volumeId === item?.volumeId && resolveChapterOutlineItem(chapter, outlineItems) === item,
    )
    for (const chapter of own) {
      const others = placed.filter(({ id }) => id !== chapter.id)
      placed = insertByOutline(others, { ...chapter, outlineItemId, volumeId }, next)
    }
  }
  return inVolumeOrder(placed, outlineVolumes)
}
