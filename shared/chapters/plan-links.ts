// Which chapter tells which item of the plan. It is found once, when one of the two comes in; from then on the id alone says so.
import { inVolumeOrder } from '@shared/outline/items'
import { numberAcross } from '@shared/outline/moved-numbers'
import {
  countsThrough,
  goesOn,
  hasLowerNumber,
  insertIntoStory,
  numberOf,
  unitNumberOf,
  unitNumbers,
} from '@shared/outline/next-number'
import type { OutlineItem } from '@shared/outline/types'
import { isStandIn } from '@shared/stand-ins/texts'
import { createAsideTests, isClosingUnit, isNamedUnit } from '@shared/text/unit-names'
import { normalizeLookupKey, withNumber } from '@shared/text/unit-titles'
import type { ProjectWorkspace } from '@shared/workspace/types'
import { type Book, bookOf } from './book'
import { chaptersOfBook } from './conflict-copy'
import { normalizeChapterDraft } from './normalize'
import { placedByPlan, standsAsPlanned } from './outline-place'
import { isPlaceholderSummary, plannedRange, tellsNumber } from './outline-summary'
import { type ChapterContext, hasWrittenContent, nextChapterOf } from './outline-sync'
import { isBlankChapter, ownNameOf, uniqueIndex, uniquePairs } from './reimport'
import type { ChapterRecord } from './types'

type Plan = Pick<ProjectWorkspace, 'chapters' | 'outlineItems' | 'outlineVolumes'>
type Unit = Pick<OutlineItem, 'id' | 'volumeId' | 'title'>
type Ties = Map<string, string>

/** Every volume may have its own 尾声. */
const nameOf = (unit: Unit) => (isNamedUnit(unit.title) ? '' : ownNameOf(unit))

export const haveTwoNames = (...units: Pick<Unit, 'title'>[]): boolean =>
  new Set(units.map(ownNameOf).filter(Boolean)).size > 1

/** Whether both sides tell the same story under other numbers. Else 第30章 重逢 is not 第3章 重逢. */
function isNumberedAnew(chapters: readonly Unit[], items: readonly Unit[]): boolean {
  const [names, planned] = [chapters, items].map((units) => uniqueIndex(units, nameOf))
  const known = [...names!.keys()].filter((name) => planned!.has(name)).length
  return known > 1 && known > Math.min(names!.size, planned!.size) / 2
}

type Pairs = readonly (readonly [chapter: Unit, item: Unit | undefined])[]

/**
 * Id → counterpart, for what agrees in its title, its name or its number. Where two could be meant, nothing does. Those that
 * are `tied` already tell how far the numbers have moved.
 */
export function findPairs(
  chapters: readonly Unit[],
  items: readonly Unit[],
  crosses: boolean,
  tied: Pairs = [],
): Map<string, Unit> {
  const pairs = new Map<string, Unit>()
  const taken = new Set<Unit>()
  function match(keyOf: (unit: Unit) => string, itemKeyOf = keyOf): void {
    const untied = chapters.filter(({ id }) => !pairs.has(id))
    const free = items.filter((item) => !taken.has(item))
    for (const [{ id }, item] of uniquePairs(untied, free, keyOf, itemKeyOf)) {
      pairs.set(id, item)
      if (!plannedRange(item)) taken.add(item)
    }
  }
  const within =
    (keyOf: (unit: Unit) => string | number | undefined, isAnywhere = false) =>
    (unit: Unit) => {
      const key = keyOf(unit)
      return key ? `${isAnywhere ? '' : unit.volumeId}\n${key}` : ''
    }
  // A bare number is no title: it may have moved.
  match(within((unit) => (numberOf(unit) && !ownNameOf(unit) ? '' : normalizeLookupKey(unit.title))))
  if (isNumberedAnew(chapters, items)) match(nameOf)
  const found = chapters.map((chapter) => [chapter, pairs.get(chapter.id)] as const)
  const plannedNumber = numberAcross([...tied, ...found])
  match(within(plannedNumber), within(numberOf))
  if (crosses) match(within(plannedNumber, true), within(numberOf, true))
  const ranges = items.filter(plannedRange)
  for (const chapter of ranges.length > 0 ? chapters.filter(({ id }) => !pairs.has(id)) : []) {
    const number = numberOf(chapter) ?? 0
    const isOfVolume = ({ volumeId }: Unit) => crosses || volumeId === chapter.volumeId
    const range = ranges.find((item) => isOfVolume(item) && tellsNumber(item, number))
    if (range) pairs.set(chapter.id, range)
  }
  return pairs
}

/** Whether the plan is for the rest of a text. Its numbers then say which chapter is meant, in any volume. */
const plansRest = ({ chapters, outlineItems }: Pick<Plan, 'chapters' | 'outlineItems'>) =>
  goesOn(unitNumbers(outlineItems)) && countsThrough(chapters) && countsThrough(outlineItems)

/** Whether one of the two has no volumes: all of it lies in one, whatever the other has. */
function lacksVolumes({ chapters, outlineItems, outlineVolumes }: Plan, isNew: (id: string) => boolean): boolean {
  const first = outlineVolumes[0]?.id
  // What comes to a plan without volumes joins it where that stands.
  const home = outlineItems.some(({ id }) => isNew(id)) && outlineItems.find(({ id }) => !isNew(id))?.volumeId
  const ofText = chapters.every(({ volumeId }) => volumeId === first)
  const ofPlan = outlineItems.every(({ volumeId }) => volumeId === (home || first))
  const spans = [chapters, outlineItems].some((units) => new Set(units.map(({ volumeId }) => volumeId)).size > 1)
  if (ofText === ofPlan) return false
  return spans ? countsThrough(chapters) && countsThrough(outlineItems) : plansRest({ chapters, outlineItems })
}

/**
 * Ties what `isNew` to its counterpart, if that has none yet. Whatever stood there before is left as it is: without a tie,
 * its author may have cut it. A blank chapter becomes the item's. In a file a number says which is meant, in any volume; of what
 * is typed one by one, a number alone ties no chapter that its author has named, nor one before a volume that counts anew.
 */
export function linkNewcomers<Held extends Plan>(
  book: Held,
  context: ChapterContext,
  isNew: (id: string) => boolean = () => true,
  isTyped = false,
): Held {
  const isOther = (chapter: ChapterRecord, item: Unit) =>
    isTyped && !chapter.outlineItemId && !plannedRange(item) && haveTwoNames(chapter, item)
  const { itemOf, chapterOf } = bookOf(book)
  const present = chaptersOfBook(book.chapters)
  const isOpen = (item?: OutlineItem) => !item || plannedRange(item) !== undefined
  const chapters = present.filter((chapter) => isOpen(itemOf(chapter)))
  const items = book.outlineItems.filter((item) => !chapterOf(item.id) || plannedRange(item))
  if (items.length === 0 || ![...chapters, ...items].some(({ id }) => isNew(id))) return book
  const blank = new Set(chapters.filter((chapter) => isBlankChapter(chapter, book, context)))
  const begun = (chapter: ChapterRecord) => !blank.has(chapter)
  const isLater = ({ volumeId }: Unit) => volumeId !== book.outlineVolumes[0]?.id
  const isAnew = (item: Unit) => isTyped && numberOf(item) === 1 && isLater(chapterOf(item.id) ?? item)
  const crosses =
    (!isTyped && plansRest({ ...book, chapters: present })) ||
    (!book.outlineItems.some(isAnew) && lacksVolumes({ ...book, chapters: present.filter(begun) }, isNew))
  const pairs = new Map<string, Unit>()
  // A 第4章：新章节 that was only opened may stand beside the written 第4章, and takes what that leaves.
  for (const part of [chapters.filter(begun), [...blank]]) {
    const taken = new Set(pairs.values())
    const left = items.filter((item) => !taken.has(item) || plannedRange(item))
    const tied = present.map((chapter) => [chapter, pairs.get(chapter.id) ?? itemOf(chapter)] as const)
    for (const [id, item] of findPairs(part, left, crosses, tied)) pairs.set(id, item)
  }
  const linked = book.chapters.map((chapter) => {
    const item = itemOf({ outlineItemId: pairs.get(chapter.id)?.id ?? '' })
    if (!item || !(isNew(chapter.id) || isNew(item.id)) || isOther(chapter, item)) return chapter
    const { id: outlineItemId, summary, wordTarget } = item
    const isItems = blank.has(chapter) && !plannedRange(item)
    // The text may count one more by now than the plan.
    const number = context.projectKind === 'novel' && numberOf(chapter)
    const title = number ? withNumber(item.title, number) : item.title
    return { ...chapter, ...(isItems && { title, summary, wordTarget }), outlineItemId }
  })
  return linked.some((chapter, at) => chapter !== book.chapters[at]) ? { ...book, chapters: linked } : book
}

/** For a book that comes whole: it was tied where it comes from, and what is free was cut; but older studios tied nothing. */
export function linkWholeBook<Held extends Plan>(book: Held, context: ChapterContext): Held {
  return book.chapters.some(bookOf(book).itemOf) ? book : linkNewcomers(book, context)
}

/**
 * What has no volume of its own stands in that of its counterpart, else in that of the one before it. What was set between
 * others stays there.
 */
function inVolumesOf<T extends Unit>(
  units: readonly T[],
  isNew: (id: string) => boolean,
  homeOf: (unit: T) => string | undefined,
  home = '',
): T[] {
  const isHeld = ({ id }: T) => !isNew(id)
  const [first, last] = [units.findIndex(isHeld), units.findLastIndex(isHeld)]
  return units.map((unit, at) => {
    home = at >= first && at <= last ? unit.volumeId : (homeOf(unit) ?? (home || unit.volumeId))
    return home === unit.volumeId ? unit : { ...unit, volumeId: home }
  })
}

/** For an import: a plan without volumes takes those of the text, and the other way round. */
export function inCommonVolumes<Held extends Plan>(book: Held, isNew: (id: string) => boolean): Held {
  const { chapters, outlineItems, outlineVolumes } = book
  const { itemOf, tellersOf } = bookOf(book)
  if (!lacksVolumes(book, isNew)) return book
  if (chapters.every(({ volumeId }) => volumeId === outlineVolumes[0]?.id)) {
    const placed = inVolumesOf(chapters, isNew, (chapter) => itemOf(chapter)?.volumeId)
    return { ...book, chapters: inVolumeOrder(placed, outlineVolumes) }
  }
  // Of a text that is half written, often only the rest is planned.
  const before = chapters.findLast(({ title }) => hasLowerNumber(title, outlineItems[0]?.title ?? ''))
  const placed = inVolumesOf(outlineItems, isNew, ({ id }) => tellersOf(id).at(-1)?.volumeId, before?.volumeId)
  return { ...book, outlineItems: inVolumeOrder(placed, outlineVolumes) }
}

/** The chapter with another tie, or none. What it had from its former item alone stays with that. */
export function withTie(book: Book, chapter: ChapterRecord, outlineItemId: string): ChapterRecord {
  const [former, next] = [chapter, { outlineItemId }].map(bookOf(book).itemOf)
  const isOwn = chapter.summarySource || !(isStandIn(chapter.summary) || chapter.summary === former?.summary.trim())
  const summary = next && !plannedRange(next) ? next.summary : ''
  return { ...chapter, outlineItemId, ...(!isOwn && { summary }) }
}

/** Whether the title says which item the chapter tells. Its number may have moved. */
export const isNamedAs = (chapter: Pick<Unit, 'title'>, item: Pick<Unit, 'title'>): boolean =>
  (ownNameOf(chapter) || chapter.title) === (ownNameOf(item) || item.title)

/** The chapters once this one tells another item, or none. With `formerTitle`, it was just called as that. */
export function tieTo(
  book: Plan,
  chapter: ChapterRecord,
  itemId: string,
  context: ChapterContext,
  formerTitle = chapter.title,
): ChapterRecord[] {
  const { chapters, outlineItems } = book
  const { itemOf, ownItemOf, chapterOf } = bookOf(book)
  const putting = (...changed: ChapterRecord[]) =>
    chapters.map((each) => changed.find(({ id }) => id === each.id) ?? each)
  function titled(one: ChapterRecord, { title }: Unit, number = numberOf(one)): string {
    const former = itemOf(one)
    if (ownNameOf(one) && !(former && isNamedAs(one, former))) return one.title
    return number ? withNumber(title, number) : title
  }
  const [own, next, other] = [ownItemOf(chapter), itemOf({ outlineItemId: itemId }), chapterOf(itemId)]
  const isBlank = next && !hasWrittenContent(chapter, context)
  // Older openings gave it a sentence of its own beside the plot of its item.
  const summary = isBlank && !isPlaceholderSummary(own?.summary) ? '' : chapter.summary
  const told = normalizeChapterDraft(withTie(book, { ...chapter, summary }, itemId), context.projectKind)
  if (!isBlank) return putting(told)

  const isNovel = context.projectKind === 'novel'
  const isTyped = formerTitle !== chapter.title
  const at = chapters.findIndex(({ id }) => id === chapter.id)
  // With a blank chapter further on it exchanges plots, and with any that is called so. Both may change places instead.
  if (isNovel && other && ownItemOf(other) && !hasWrittenContent(other, context)) {
    const taking = { ...chapter, outlineItemId: itemId, summary: other.summary }
    const giving = { ...other, outlineItemId: chapter.outlineItemId, summary: chapter.summary, title: formerTitle }
    const otherAt = chapters.indexOf(other)
    const isTaken = isTyped ? ownNameOf(other) === ownNameOf(chapter) : otherAt > at
    const saysPlace = numberOf(chapter) || isNamedUnit(chapter.title) || !itemOf(chapter)
    const isWhole = itemOf(chapter) ? other.title === chapter.title : isPlaceholderSummary(chapter.summary)
    if (isTyped && isTaken && isWhole && other.volumeId === chapter.volumeId)
      return saysPlace ? chapters.with(at, giving).with(otherAt, taking) : putting(taking, giving)
    if (isTaken && own?.volumeId === next.volumeId)
      return putting({ ...taking, title: titled(chapter, next) }, { ...giving, title: titled(other, own) })
  }
  // It takes the name of its plot and goes along to that, unless its author has named it, or moved it by hand.
  const others = chapters.toSpliced(at, 1)
  const planned = nextChapterOf(bookOf({ outlineItems, chapters: others }).presentItem(itemId) ?? next, others)
  const staying = { ...told, title: titled(chapter, planned) }
  const fits = () => insertIntoStory(chapters, staying).every(({ id }, place) => id === chapters[place]?.id)
  const isAstray = standsAsPlanned(book, { ...chapter, title: formerTitle }) && !standsAsPlanned(book, staying)
  const goesAlong = chapters[at]?.volumeId !== chapter.volumeId || (isAstray && !(isTyped && fits()))
  return isNovel && goesAlong ? placedByPlan(book, { ...told, title: titled(chapter, planned, 0) }) : putting(staying)
}

/** That of 遗嘱（下） is 遗嘱. 第5章（下） has none: its number tells whose half it is. */
const wholeNameOf = ({ title }: Pick<Unit, 'title'>) =>
  ownNameOf({ title: title.replace(/(?:\s(?=[上中下续终])|[（(·])[上中下续终一二三四五六\d][)）]?$/, '') })

/** Chapter id → item id, for the ties that change once this chapter has got its title. */
export function tiesByName(book: Plan, chapterId: string, formerTitle: string, context: ChapterContext): Ties {
  const { itemOf, tellersOf } = bookOf(book)
  const chapter = book.chapters.find(({ id }) => id === chapterId)
  const name = chapter && ownNameOf(chapter)
  if (!name || name === ownNameOf({ title: formerTitle })) return new Map()
  const isWritten = (one: ChapterRecord) => hasWrittenContent(one, context)
  // What its author has planned in it alone is told under any name.
  const isFixed = isWritten(chapter) || !(itemOf(chapter) || isPlaceholderSummary(chapter.summary))
  const isNamesake = (other: ChapterRecord) => ownNameOf(other) === name && (isFixed || isWritten(other))
  // Two items may have one name, and each volume its own 尾声.
  const isOpen = ({ id, title, volumeId }: Unit) =>
    (volumeId === chapter.volumeId || !isNamedUnit(title)) && !tellersOf(id, chapterId).some(isNamesake)
  const number = numberOf(chapter)
  const hasItsNumber = (unit: Unit) => !!number && numberOf(unit) === number && unit.volumeId === chapter.volumeId
  const whole = wholeNameOf(chapter)
  const open = book.outlineItems.filter((item) => (whole || hasItsNumber(item)) && isOpen(item))
  const itemCalled = (called: string) => open.find((item) => called && ownNameOf(item) === called)
  const item = itemCalled(name) ?? itemCalled(whole)
  if (item) {
    // For whoever told it under another name, it was only the next one of the plan.
    const givenUp = tellersOf(item.id, chapterId).filter((other) => wholeNameOf(other) !== whole)
    // Two chapters may exchange their names.
    return new Map([
      ...givenUp.map((other) => [other.id, itemCalled(ownNameOf(other))?.id ?? ''] as const),
      [chapterId, item.id],
    ])
  }
  const others = chaptersOfBook(book.chapters).filter(({ id }) => id !== chapterId)
  // Half of a chapter tells what the other half does.
  const half = whole !== name && others.find((other) => (whole ? wholeNameOf(other) === whole : hasItsNumber(other)))
  if (half) return new Map([[chapterId, half.outlineItemId]])
  // While nobody has gone on with the plan, a prologue or a notice tells nothing of it, nor what is put between others.
  const told = itemOf(chapter)
  const next = told && book.outlineItems[book.outlineItems.indexOf(told) + 1]
  if (!told || (next && tellersOf(next.id, chapterId).length > 0)) return new Map()
  const { isNotice, isSideStory } = createAsideTests(others.map(({ title }) => title))
  // Ten that are planned together may become eleven. The author may have made room by hand before.
  const isBetween = () =>
    number !== unitNumberOf(formerTitle) &&
    !plannedRange(told) &&
    others.some((other) => other.volumeId === chapter.volumeId && numberOf(other)! >= number!)
  // An epilogue may tell the last plot.
  const isEnd = (title: string) => isClosingUnit(title) && next?.volumeId !== told.volumeId
  const isAside = ({ title }: Unit) => isNotice(title) || isSideStory(title) || (isNamedUnit(title) && !isEnd(title))
  return new Map((number ? isBetween() : isAside(chapter)) ? [[chapterId, '']] : [])
}
