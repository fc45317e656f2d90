// Outline items whose number is known, such as the episodes of an import. They come in any order and stand in theirs.
import type { AppStore } from '@renderer/store'
import { extractShortDramaEpisodeNumber } from '@shared/text/episode-titles'
import { isClosingUnit } from '@shared/text/unit-names'
import { cachedFor } from '@shared/values'
import type { OutlineItemFields } from './story/outline'

interface Placed {
  id: string
  volumeId: string
  title: string
}

const numberOf = cachedFor(({ title }: Placed) => extractShortDramaEpisodeNumber(title) ?? 0)

/** The entry before which a new one belongs, where it stands behind it: an epilogue closes its volume. */
function passedSuccessor(entries: readonly Placed[], created: Placed, number: number): Placed | undefined {
  const others = entries.filter(({ id, volumeId }) => id !== created.id && volumeId === created.volumeId)
  const successor =
    others.find((entry) => numberOf(entry) > number) ??
    others[others.findLastIndex(({ title }) => !isClosingUnit(title)) + 1]
  const isPassed = successor && entries.indexOf(successor) < entries.findIndex(({ id }) => id === created.id)
  return isPassed ? successor : undefined
}

/** The volume of the unit with the number, else of the one before it, or the one after it. */
export function volumeFinder({ chapters, outlineItems }: Pick<AppStore, 'chapters' | 'outlineItems'>) {
  const numbered = [...chapters, ...outlineItems].filter((unit) => numberOf(unit) > 0)
  // The first of a number comes last, since a search from the end finds that.
  const ascending = numbered.toReversed().toSorted((a, b) => numberOf(a) - numberOf(b))
  return {
    volumeOf: (number: number): string | undefined =>
      (ascending.findLast((unit) => numberOf(unit) <= number) ?? ascending[0])?.volumeId,
    /** Each volume has a first chapter of its own. */
    startsAnew: new Set(numbered.filter((unit) => numberOf(unit) === 1).map(({ volumeId }) => volumeId)).size > 1,
  }
}

/** Answers the new item's id. A chapter that is made with it takes the same place among the chapters. */
export function createNumberedItem(store: AppStore, fields: OutlineItemFields, number: number): string {
  const earlierChapters = new Set(store.chapters.map(({ id }) => id))
  const itemId = store.createOutlineItem(fields)
  const item = store.outlineItems.find(({ id }) => id === itemId)
  const nextItem = item && passedSuccessor(store.outlineItems, item, number)
  if (nextItem) store.moveOutlineItem(itemId, nextItem.id)
  const chapter = store.chapters.find(({ id, outlineItemId }) => outlineItemId === itemId && !earlierChapters.has(id))
  const nextChapter = chapter && passedSuccessor(store.chapters, chapter, number)
  if (nextChapter) store.moveChapter(chapter.id, nextChapter.id)
  return itemId
}
