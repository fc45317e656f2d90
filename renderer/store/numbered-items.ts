// Outline items whose number is known, such as the episodes of an import. They come in any order and stand in theirs.
import type { AppStore } from '@renderer/store'
import { extractShortDramaEpisodeNumber } from '@shared/chapters/episode-titles'
import type { OutlineItemFields } from './story/outline'

interface Placed {
  id: string
  volumeId: string
  title: string
}

const numberOf = ({ title }: Placed) => extractShortDramaEpisodeNumber(title) ?? 0

/** The entry before which a new one belongs. */
function successorOf(entries: readonly Placed[], created: Placed, number: number): Placed | undefined {
  return entries.find(
    (entry) => entry.id !== created.id && entry.volumeId === created.volumeId && numberOf(entry) > number,
  )
}

/** Where the unit is written already, else where the one before it stands, or the one after it. */
export function volumeOfNumber({ chapters, outlineItems }: AppStore, number: number): string | undefined {
  const units = [...chapters, ...outlineItems].filter((unit) => numberOf(unit) > 0)
  const same = units.find((unit) => numberOf(unit) === number)
  const before = units.filter((unit) => numberOf(unit) < number).toSorted((a, b) => numberOf(b) - numberOf(a))
  return (same ?? before[0] ?? units.toSorted((a, b) => numberOf(a) - numberOf(b))[0])?.volumeId
}

/** Answers the new item's id. A chapter that is made with it takes the same place among the chapters. */
export function createNumberedItem(store: AppStore, fields: OutlineItemFields, number: number): string {
  const earlierChapters = new Set(store.chapters.map(({ id }) => id))
  const itemId = store.createOutlineItem(fields)
  const item = store.outlineItems.find(({ id }) => id === itemId)
  const nextItem = item && successorOf(store.outlineItems, item, number)
  if (nextItem) store.moveOutlineItem(itemId, nextItem.id)
  const chapter = store.chapters.find(({ id, outlineItemId }) => outlineItemId === itemId && !earlierChapters.has(id))
  const nextChapter = chapter && successorOf(store.chapters, chapter, number)
  if (nextChapter) store.moveChapter(chapter.id, nextChapter.id)
  return itemId
}
