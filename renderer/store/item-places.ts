// Where a new outline item belongs that comes in any order, such as one of a proposal.
import type { AppStore } from '@renderer/store'
import { numberOf, successorOf, titledRange, unitNumberOf } from '@shared/outline/next-number'
import type { OutlineItemFields } from './story/outline'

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

/** An item that was given another number comes to stand by it in its volume. */
export function placeByNumber(store: AppStore, itemId: string): void {
  const item = store.outlineItems.find(({ id }) => id === itemId)
  const number = item && unitNumberOf(item.title)
  if (!number) return
  const own = store.outlineItems.filter(({ volumeId }) => volumeId === item.volumeId)
  const at = own.indexOf(item)
  const lower = own.slice(at + 1).findLast(({ title }) => (unitNumberOf(title) ?? number) < number)
  const higher = own.slice(0, at).find(({ title }) => (unitNumberOf(title) ?? number) > number)
  const passed = lower ?? higher
  if (passed) store.moveOutlineItem(itemId, passed.id)
}

/** Answers the new item's id. */
export function createItemInPlace(store: AppStore, fields: OutlineItemFields): string {
  const itemId = store.createOutlineItem(fields)
  const items = store.outlineItems
  const place = items.findIndex(({ id }) => id === itemId)
  const item = items[place]
  const next = item && successorOf(items.toSpliced(place, 1), item)
  if (next && items.indexOf(next) < place) store.moveOutlineItem(itemId, next.id)
  return itemId
}
