// Which volume a new outline item belongs to that comes in any order, such as one of a proposal.
import type { AppStore } from '@renderer/store'
import { numberOf, titledRange } from '@shared/outline/next-number'

type Book = Pick<AppStore, 'chapters' | 'outlineItems' | 'outlineVolumes'>

/** The volume of the unit with the number, else of the one before it, or the one after it. 第11-20集 begins with the 11th. */
export function volumeFinder({ chapters, outlineItems, outlineVolumes }: Book) {
  const promised = outlineVolumes.map((volume) => ({ number: titledRange(volume)?.start, volumeId: volume.id }))
  const units = [...chapters, ...outlineItems].map((unit) => ({ number: numberOf(unit), volumeId: unit.volumeId }))
  const numbered = [...units, ...promised].flatMap(({ number, volumeId }) => (number ? { number, volumeId } : []))
  // The first of a number comes last, since a search from the end finds that.
  const ascending = numbered.toReversed().toSorted((a, b) => a.number - b.number)
  return {
    volumeOf: (wanted: number): string | undefined =>
      (ascending.findLast(({ number }) => number <= wanted) ?? ascending[0])?.volumeId,
    /** Each volume has a first chapter of its own. */
    startsAnew: new Set(units.flatMap(({ number, volumeId }) => (number === 1 ? volumeId : []))).size > 1,
  }
}
