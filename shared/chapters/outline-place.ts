// Where the plan and the chapters meet: a chapter that no item knows has a place in the outline, too.
import { inVolumeOrder } from '@shared/outline/items'
import { followNumber } from '@shared/outline/moved-numbers'
import { hasLowerNumber, insertIntoStory, nextUnitNumber, numberOf } from '@shared/outline/next-number'
import type { OutlineItem } from '@shared/outline/types'
import type { ProjectKind } from '@shared/projects/types'
import { isGivenBack } from '@shared/text/title-marks'
import { isClosingUnit, isEpilogue } from '@shared/text/unit-names'
import type { ProjectWorkspace } from '@shared/workspace/types'
import { type Book, bookOf } from './book'
import { chaptersOfBook } from './conflict-copy'
import { retitled } from './heading'
import { plannedRange } from './outline-summary'
import type { ChapterRecord } from './types'

type Plan = Pick<ProjectWorkspace, 'chapters' | 'outlineItems' | 'outlineVolumes'>
type Items = readonly OutlineItem[]
type Chapters = readonly ChapterRecord[]

const ofVolume =
  (wanted: string) =>
  ({ volumeId }: { volumeId: string }) =>
    volumeId === wanted

/**
 * The item that the volume's next chapter tells: that of the last chapter while it has another one to tell, else the first one
 * behind it that nobody tells or has ticked off, as where two chapters were joined. Where nothing is told yet, an item with a
 * number waits for the chapter of that. A plan that goes on from a written text only waits until that has come so far.
 */
export function findNextItem(volumeId: string, book: Book): OutlineItem | undefined {
  const items = chaptersOfBook(bookOf(book).presentPlan().filter(ofVolume(volumeId)))
  // An epilogue may be written first.
  const own = chaptersOfBook(book.chapters.filter(ofVolume(volumeId))).filter(({ title }) => !isClosingUnit(title))
  const { itemOf, tellersOf, chapterOf } = bookOf({ ...book, outlineItems: items })
  const told = itemOf(own.findLast(itemOf))
  const { first, last } = (told && plannedRange(told)) ?? { first: 1, last: 1 }
  if (told && tellersOf(told.id).filter(ofVolume(volumeId)).length <= last - first) return told
  // As it was numbered: behind another volume, the present numbers count on with the text.
  const planned = chaptersOfBook(book.outlineItems).find(ofVolume(volumeId))
  const [start = 1, next = 0] = [own[0], planned].map((unit) => unit && numberOf(unit))
  const goesOn = start < next && next <= nextUnitNumber([], volumeId, own, 'novel')
  if (!told && own.length > 0 && next > 0 && !goesOn) return undefined
  return items.slice(told && items.indexOf(told) + 1).find(({ id, status }) => status !== 'done' && !chapterOf(id))
}

/** The plot that had a chapter `before`. No new one will be offered it, as others go on behind it. */
export function findLeftPlot(before: Book, now: Book): OutlineItem | undefined {
  const [had, has] = [before, now].map((book) => bookOf(book).chapterOf)
  return now.outlineItems.find(({ id, volumeId }) => had!(id) && !has!(id) && findNextItem(volumeId, now)?.id !== id)
}

/**
 * Among the chapters of its volume the new one stands as its item does among the items, and behind the others that the
 * item tells. Without an item it stands by its number.
 */
export function insertByOutline(chapters: Chapters, chapter: ChapterRecord, outlineItems: Items): ChapterRecord[] {
  const items = outlineItems.filter(ofVolume(chapter.volumeId))
  const place = items.findIndex(({ id }) => id === chapter.outlineItemId)
  if (place < 0) return insertIntoStory(chapters, chapter)
  const byId = new Map(items.map((item) => [item.id, item]))
  const told = chapters.map((each) => (each.volumeId === chapter.volumeId ? byId.get(each.outlineItemId) : undefined))
  const known = new Set(told)
  const before = items.slice(0, place + 1).findLast((item) => known.has(item))
  const later = new Set<OutlineItem | undefined>(items.slice(place + 1))
  const isOpening = !numberOf(chapter) || !chapters.some(ofVolume(chapter.volumeId))
  if (!before && isOpening && !told.some((item) => later.has(item))) return insertIntoStory(chapters, chapter)
  let at = before ? told.lastIndexOf(before) + 1 : chapters.findIndex(ofVolume(chapter.volumeId))
  // What was written there without the plan, or planned earlier, goes before it, unless a higher number says otherwise.
  const isEarlier = (other?: ChapterRecord) =>
    other?.volumeId === chapter.volumeId && !later.has(told[at]) && !isEpilogue(other.title)
  while (isEarlier(chapters[at]) && !hasLowerNumber(chapter.title, chapters[at]!.title)) at++
  return chapters.toSpliced(at, 0, chapter)
}

/** The chapters with this one where it would stand if it were new. */
export function placedByPlan(
  { chapters, outlineItems, outlineVolumes }: Plan,
  chapter: ChapterRecord,
): ChapterRecord[] {
  const others = chapters.filter(({ id }) => id !== chapter.id)
  return inVolumeOrder(insertByOutline(others, chapter, outlineItems), outlineVolumes)
}

/** Whether nobody has moved the chapter by hand. */
export const standsAsPlanned = (book: Plan, chapter: ChapterRecord): boolean =>
  placedByPlan(book, chapter).every(({ id }, at) => id === book.chapters[at]?.id)

interface ItemChange {
  kind: ProjectKind
  /** The item that was given another place. */
  movedId?: string
  isBlank?(chapter: ChapterRecord): boolean
}

/**
 * The chapters of a book whose items became `next`: one that an item tells goes along with it to another volume, and a
 * blank one to any place. In a short drama it always does, and follows the item's number.
 */
export function followItems(book: Plan, next: Items, { kind, movedId, isBlank }: ItemChange): ChapterRecord[] {
  const { chapters, outlineItems, outlineVolumes } = book
  const formerOf = new Map(outlineItems.map((item) => [item.id, item]))
  let placed = [...chapters]
  for (const item of next) {
    const former = formerOf.get(item.id)
    const isNumbered = kind === 'short-drama' && former?.title !== item.title
    if (!former || (former.volumeId === item.volumeId && item.id !== movedId && !isNumbered)) continue
    for (const chapter of chapters) {
      if (chapter.outlineItemId !== item.id || chapter.volumeId !== former.volumeId) continue
      const numbered = isNumbered ? followNumber(chapter.title, former.title, item.title) : chapter.title
      const title = isGivenBack(former, item) ? item.title : numbered
      const followed = { ...retitled(chapter, title), volumeId: item.volumeId }
      // Another number is no other place: its author may have put the episode elsewhere than its item.
      const others = placed.filter(({ id }) => id !== chapter.id)
      const isFree = kind === 'short-drama' || (isBlank?.(chapter) && standsAsPlanned(book, chapter))
      placed =
        former.volumeId !== item.volumeId || (item.id === movedId && isFree)
          ? insertByOutline(others, followed, next)
          : placed.map((each) => (each.id === chapter.id ? followed : each))
    }
  }
  return inVolumeOrder(placed, outlineVolumes)
}
