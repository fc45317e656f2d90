// Where the plan and the chapters meet: a chapter that no item knows has a place in the outline, too.
import { inVolumeOrder } from '@shared/outline/items'
import { followNumber } from '@shared/outline/moved-numbers'
import { hasLowerNumber, insertIntoStory, numberOf, unitNumberOf } from '@shared/outline/next-number'
import type { OutlineItem } from '@shared/outline/types'
import type { ProjectKind } from '@shared/projects/types'
import { readUnitTitle } from '@shared/text/unit-titles'
import type { ProjectWorkspace } from '@shared/workspace/types'
import { bookOf } from './book'
import { chaptersOfBook } from './conflict-copy'
import { retitled } from './heading'
import { plannedRange } from './outline-summary'
import type { ChapterRecord } from './types'

type Items = readonly OutlineItem[]
type Chapters = readonly ChapterRecord[]

const ofVolume =
  (wanted: string) =>
  ({ volumeId }: { volumeId: string }) =>
    volumeId === wanted

/**
 * The plan as the text tells it: chapters may have been moved. What has none yet stays behind what was planned before it. Where
 * a later one was brought forward to its number it is still to come, under no number.
 */
export function inOrderOfText(items: Items, chapters: Chapters): OutlineItem[] {
  const told = new Map(chapters.map(({ outlineItemId }, at) => [outlineItemId, at]))
  const end = Math.max(...items.map(({ id }) => told.get(id) ?? -1))
  const taken = new Set(chapters.map((chapter) => `${chapter.volumeId} ${numberOf(chapter)}`))
  let last = -1
  const places = items.map((item) => {
    const place = told.get(item.id)
    last = Math.max(last, place ?? last)
    const isPassed = place === undefined && last < end && taken.has(`${item.volumeId} ${numberOf(item)}`)
    const title = (isPassed && readUnitTitle(item.title)?.name) || item.title
    return title === item.title ? { item, place: place ?? last + 0.5 } : { item: { ...item, title }, place: end + 0.5 }
  })
  return places.sort((a, b) => a.place - b.place).map(({ item }) => item)
}

/** Prompts print six items. They are those of the chapter's volume that stand around it. */
export function outlineAround(chapter: ChapterRecord | undefined, outlineItems: Items, chapters: Chapters) {
  if (!chapter) return outlineItems.slice(0, 6)
  const { volumeId } = bookOf({ chapters, outlineItems }).itemOf(chapter) ?? chapter
  const items = inOrderOfText(outlineItems.filter(ofVolume(volumeId)), chapters)
  const nearest = bookOf({ chapters, outlineItems: items }).nearestItemOf(chapter)
  const place = chapters.filter(ofVolume(chapter.volumeId)).findIndex(({ id }) => id === chapter.id)
  const position = nearest ? items.indexOf(nearest) : Math.min(place, items.length - 1)
  return items.slice(Math.max(0, position - 3), Math.max(0, position) + 3)
}

/**
 * The item that the volume's next chapter tells: that of the last chapter while it has another one to tell, else the first one
 * behind it that nobody tells. Where nothing is told yet, an item with a number waits for the chapter of that.
 */
export function findNextItem(volumeId: string, outlineItems: Items, chapters: Chapters): OutlineItem | undefined {
  const items = chaptersOfBook(outlineItems.filter(ofVolume(volumeId)))
  const own = chaptersOfBook(chapters.filter(ofVolume(volumeId)))
  const { itemOf, tellersOf } = bookOf({ chapters, outlineItems: items })
  const told = itemOf(own.findLast(itemOf))
  const { first, last } = (told && plannedRange(told)) ?? { first: 1, last: 1 }
  if (told && tellersOf(told.id).filter(ofVolume(volumeId)).length <= last - first) return told
  const isWaiting = !told && own.length > 0 && unitNumberOf(items[0]?.title ?? '')
  const behind = isWaiting ? [] : items.slice(told ? items.indexOf(told) + 1 : 0)
  return behind.find(({ id }) => tellersOf(id).length === 0)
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
  if (before) {
    let at = told.lastIndexOf(before) + 1
    // What was written there without the plan, or planned earlier, goes before it, unless a higher number says otherwise.
    const later = new Set<OutlineItem | undefined>(items.slice(place + 1))
    const isEarlier = (other?: ChapterRecord) => other?.volumeId === chapter.volumeId && !later.has(told[at])
    while (isEarlier(chapters[at]) && !hasLowerNumber(chapter.title, chapters[at]!.title)) at++
    return chapters.toSpliced(at, 0, chapter)
  }
  const next = items.slice(place + 1).find((item) => known.has(item))
  return next ? chapters.toSpliced(told.indexOf(next), 0, chapter) : insertIntoStory(chapters, chapter)
}

interface ItemChange {
  kind: ProjectKind
  /** The item that was given another place. */
  movedId?: string
}

/**
 * The chapters of a book whose items became `next`: one that an item tells goes along with it to another volume. In a
 * short drama it also follows the item's place and number.
 */
export function followItems(
  { chapters, outlineItems, outlineVolumes }: Pick<ProjectWorkspace, 'chapters' | 'outlineItems' | 'outlineVolumes'>,
  next: Items,
  { kind, movedId }: ItemChange,
): ChapterRecord[] {
  const formerOf = new Map(outlineItems.map((item) => [item.id, item]))
  let placed = [...chapters]
  for (const item of next) {
    const former = formerOf.get(item.id)
    const isPlaced = former?.volumeId !== item.volumeId || (kind === 'short-drama' && item.id === movedId)
    const isNumbered = kind === 'short-drama' && former?.title !== item.title
    if (!former || (!isPlaced && !isNumbered)) continue
    for (const chapter of chapters) {
      if (chapter.outlineItemId !== item.id || chapter.volumeId !== former.volumeId) continue
      const title = isNumbered ? followNumber(chapter.title, former.title, item.title) : chapter.title
      const followed = { ...retitled(chapter, title), volumeId: item.volumeId }
      // Another number is no other place: its author may have put the episode elsewhere than its item.
      const others = placed.filter(({ id }) => id !== chapter.id)
      placed = isPlaced
        ? insertByOutline(others, followed, next)
        : placed.map((each) => (each.id === chapter.id ? followed : each))
    }
  }
  return inVolumeOrder(placed, outlineVolumes)
}
