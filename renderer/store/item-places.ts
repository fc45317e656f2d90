import type { AppStore } from '@renderer/store'
import { bookOf } from '@shared/chapters/book'
import { numberOf, numbersOf, titledRange } from '@shared/outline/next-number'

type Book = Pick<AppStore, 'chapters' | 'outlineItems' | 'outlineVolumes'>

/**
 * The volume of a new unit, which follows the one before it: under the number with which the next volume begins, it ends its own.
 * 第11-20集 begins with the 11th, also while that is missing.
 */
export function volumeOfNumber(book: Book, number: number) {
  const { outlineItems, outlineVolumes } = book
  const texts = bookOf(book).unplannedChapters()
  const firstIn = (id: string) => Math.min(...numbersOf({ id }, [...texts, ...outlineItems]))
  const begun = outlineVolumes
    .map((volume) => {
      const [first, promised = first] = [firstIn(volume.id), titledRange(volume)?.start]
      return { volume, start: promised < first ? promised : first + 1 }
    })
    .filter(({ start }) => Number.isFinite(start))
    .sort((a, b) => a.start - b.start)
  const last = begun.findLast(({ start }) => start <= number) ?? begun[0]
  const taken =
    texts.find((text) => numberOf(text) === number) ??
    outlineItems.find((item) => numberOf(item) === number && firstIn(item.volumeId) < number)
  return outlineVolumes.find(({ id }) => id === taken?.volumeId) ?? last?.volume
}
