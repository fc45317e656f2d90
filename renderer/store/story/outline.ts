import { bookOf } from '@shared/chapters/book'
import { chaptersWithoutVolume, episodesWithoutItem } from '@shared/chapters/deletion'
import { retitled } from '@shared/chapters/heading'
import { followItems } from '@shared/chapters/outline-place'
import { type ChapterContext, hasWrittenContent } from '@shared/chapters/outline-sync'
import { haveTwoNames } from '@shared/chapters/plan-links'
import type { ChapterRecord, ChapterVersionRecord } from '@shared/chapters/types'
import { withNotesOfPlan } from '@shared/outline/expansion-notes'
import { insertIntoVolumeSection } from '@shared/outline/items'
import { withoutGap, withPresentRanges, withRoomFor } from '@shared/outline/moved-numbers'
import {
  countsThrough,
  createUnitTitles,
  insertIntoStory,
  nextUnitNumber,
  unitNumberOf,
} from '@shared/outline/next-number'
import type { OutlineItem } from '@shared/outline/types'
import { nextWordTarget, normalizeOutlineWordTarget } from '@shared/outline/word-targets'
import type { ProjectKind } from '@shared/projects/types'
import { resolveFallbackChapterSummary } from '@shared/stand-ins/outline'
import { NEW_ITEM_CONFLICT, NEW_ITEM_SUMMARY } from '@shared/stand-ins/texts'
import { extractShortDramaEpisodeNumber, hasOwnName, withEpisodeNumber } from '@shared/text/episode-titles'
import { isConflictCopy, isGivenBack } from '@shared/text/title-marks'
import { conflictUnder } from '@shared/transfer/outline-units'
import { uniqueBy, uniqueId } from '@shared/values'
import type { ProjectWorkspace } from '@shared/workspace/types'
import type { ChapterHeadings } from '../chapters/headings'
import type { ChapterList } from '../chapters/list'
import { listChapterVersions } from '../chapters/stored-versions'
import type { StoreCore } from '../core'
import { moveOnto, removeById, renumbered, resolveVolumeId, updateById } from '../core/lists'
import { optionalText, type UpdateOptions } from './fields'
import type { OutlineVolumes } from './outline-volumes'

export type OutlineItemFields = Partial<Omit<OutlineItem, 'id'>>

const NEW_ITEM_TITLE = '新剧情节点'

type Unit = Pick<OutlineItem, 'id' | 'title' | 'volumeId'>

interface Place {
  volumeId: string
  number: number
  before: readonly Pick<OutlineItem, 'wordTarget'>[]
}

function buildItem(fields: OutlineItemFields, { volumeId, number, before }: Place, kind: ProjectKind): OutlineItem {
  const isNovel = kind === 'novel'
  const title = fields.title?.trim()
  return {
    id: uniqueId('outline'),
    volumeId,
    title: isNovel ? title || `第${number}章：${NEW_ITEM_TITLE}` : withEpisodeNumber(title || NEW_ITEM_TITLE, number),
    wordTarget: fields.wordTarget ? normalizeOutlineWordTarget(fields.wordTarget, kind) : nextWordTarget(before, kind),
    conflict: fields.conflict?.trim() || NEW_ITEM_CONFLICT,
    summary: fields.summary?.trim() || (isNovel ? NEW_ITEM_SUMMARY : resolveFallbackChapterSummary(kind)),
    status: fields.status || 'planned',
    sortOrder: 0,
  }
}

function withTitles<T extends Unit>(units: readonly T[], titles: ReadonlyMap<string, string>): T[] {
  return units.map((unit) => {
    const title = titles.get(unit.id) ?? unit.title
    return title === unit.title ? unit : { ...unit, title }
  })
}

/** Pasted plots follow the new titles. Any other item stays the very same, so that it is neither read nor drawn again. */
function withPresentHeadings(former: readonly OutlineItem[], items: readonly OutlineItem[]): OutlineItem[] {
  const titles = new Map(former.map(({ id, title }) => [id, title]))
  return items.map((item) => {
    const title = titles.get(item.id) ?? item.title
    return title === item.title ? item : retitled({ ...item, title }, item.title)
  })
}

export function createOutlineItems(
  core: StoreCore,
  { whileTitlesChange }: ChapterHeadings,
  { addNextChapter, dropChapters, nextChapter }: ChapterList,
  { deleteOutlineVolume }: OutlineVolumes,
) {
  const { state, workspaces, persistence, editorFlushes, changeProject, requireProject } = core
  const { selectedProjectId } = state
  const itemsOf = (projectId: string) => workspaces.getProjectWorkspace(projectId).outlineItems

  /** What a new item follows: the plan, and the chapters that were written without one, as in an imported book. */
  function getPlottedUnits(projectId = selectedProjectId.value): Pick<OutlineItem, 'volumeId' | 'title'>[] {
    const book = workspaces.getProjectWorkspace(projectId)
    const isWritten = (chapter: ChapterRecord) => core.ledger.wordCount(projectId, chapter) > 0
    return [...bookOf(book).unplannedChapters().filter(isWritten), ...book.outlineItems]
  }

  interface ItemChanges {
    /** In a short drama they also make or update their episodes. */
    changed?: OutlineItem[]
    movedId?: string
    /** The new titles of chapters that no item tells, by their ids. */
    titles?: ReadonlyMap<string, string>
    /** The episodes without an item that come or have gone along with this. */
    added?: readonly Unit[]
    gone?: readonly Unit[]
  }

  function setItems(
    projectId: string,
    next: readonly OutlineItem[],
    { changed = [], movedId, titles = new Map(), added = [], gone = [] }: ItemChanges = {},
  ): boolean {
    const kind = workspaces.getProjectKind(projectId)
    const items = withPresentHeadings(itemsOf(projectId), next)
    const changedIds = new Set(changed.map(({ id }) => id))
    const own = unplannedEpisodes(projectId)
    const before = [...itemsOf(projectId), ...own, ...gone]
    const all = [before, [...items, ...withTitles(own, titles), ...added]] as const
    const set = () =>
      changeProject(projectId, (held) => {
        const present = { ...held, chapters: withTitles(held.chapters, titles) }
        const isBlank = (chapter: ChapterRecord) => core.ledger.wordCount(projectId, chapter) === 0
        const chapters = followItems(present, items, { kind, movedId, isBlank })
        const noted = withNotesOfPlan(held.outlineVolumes, held.outlineItems, items)
        const outlineVolumes = kind === 'novel' ? noted : withPresentRanges(noted, held.outlineItems, items, all)
        const workspace = { ...held, outlineItems: renumbered(items), outlineVolumes, chapters }
        const changedItems = items.filter(({ id }) => changedIds.has(id))
        return workspaces.withChaptersOfPlan(projectId, workspace, changedItems)
      })
    return whileTitlesChange(projectId, set)
  }

  /** The episodes that the plan of a drama does not know. */
  function unplannedEpisodes(projectId: string): ChapterRecord[] {
    if (workspaces.getProjectKind(projectId) === 'novel') return []
    return bookOf(workspaces.getProjectWorkspace(projectId)).unplannedChapters()
  }

  /** The new titles of a drama's plan, and of the episodes that count on from it, unless two already have one number. */
  function titlesAfter(projectId: string, items: readonly Unit[], change: (units: readonly Unit[]) => readonly Unit[]) {
    const isNovel = workspaces.getProjectKind(projectId) === 'novel'
    const units = [...items, ...unplannedEpisodes(projectId)]
    const changed = isNovel ? [] : change(countsThrough(units) ? units : items)
    return new Map(changed.filter((unit) => !units.includes(unit)).map(({ id, title }) => [id, title]))
  }

  /**
   * With room for new items. An episode that no item tells becomes that of the new one with its number, but not where it is
   * written in another group, or where somebody has given it another name.
   */
  function titlesBeside(added: readonly OutlineItem[], projectId: string) {
    const unplanned = new Map(unplannedEpisodes(projectId).map((episode) => [episode.id, episode]))
    function isInTheWay(unit: Unit, { title, volumeId }: OutlineItem): boolean {
      if (unitNumberOf(unit.title) !== unitNumberOf(title)) return false
      const episode = unplanned.get(unit.id)
      if (!episode) return true
      if (core.ledger.wordCount(projectId, episode) === 0) return hasOwnName(episode.title) && unit.title !== title
      return episode.volumeId !== volumeId || haveTwoNames(episode, { title })
    }
    const withRoom = (held: readonly Unit[], item: OutlineItem) =>
      held.some((unit) => isInTheWay(unit, item)) ? withRoomFor(item.title, held) : held
    return titlesAfter(projectId, itemsOf(projectId), (units) => added.reduce(withRoom, units))
  }

  /** The new item, and what the others are called beside it. */
  function withNewItem(fields: OutlineItemFields, projectId: string) {
    const { outlineVolumes, outlineItems, chapters } = workspaces.getProjectWorkspace(projectId)
    const openChapter = workspaces.findChapter(projectId, state.selectedChapterId.value)
    const volumeId = resolveVolumeId(outlineVolumes, fields.volumeId, openChapter?.volumeId)
    const kind = workspaces.getProjectKind(projectId)
    const units = getPlottedUnits(projectId)
    const title =
      fields.title?.trim() ||
      (kind === 'novel' ? createUnitTitles(outlineVolumes, volumeId, units)(NEW_ITEM_TITLE) : '')
    const number = nextUnitNumber(outlineVolumes, volumeId, units, kind)
    const item = buildItem({ ...fields, title }, { volumeId, number, before: [...chapters, ...outlineItems] }, kind)
    return { item, titles: titlesBeside([item], projectId) }
  }

  /** Answers the new item's id, or the empty text when the project is gone. */
  function createOutlineItem(fields: OutlineItemFields = {}, projectId = selectedProjectId.value): string {
    const { item, titles } = withNewItem(fields, projectId)
    const others = withTitles(itemsOf(projectId), titles)
    return setItems(projectId, insertIntoStory(others, item), { changed: [item], titles }) ? item.id : ''
  }

  /** The written episodes that have another one of these titles, or whose items do. */
  function writtenAmong(titles: ReadonlyMap<string, string>): ChapterRecord[] {
    const projectId = selectedProjectId.value
    const { chapters, outlineItems } = workspaces.getProjectWorkspace(projectId)
    const isMoved = ({ id, title }: Unit) => (titles.get(id) ?? title) !== title
    const moved = new Set([...outlineItems, ...chapters].filter(isMoved).map(({ id }) => id))
    const context = workspaces.getChapterContext(projectId)
    const hasMoved = ({ id, outlineItemId }: ChapterRecord) => moved.has(id) || moved.has(outlineItemId)
    return chapters.filter((chapter) => hasMoved(chapter) && hasWrittenContent(chapter, context))
  }

  /** The written episodes that would get other numbers with these new items. */
  function episodesMovedBy(list: readonly OutlineItemFields[]): ChapterRecord[] {
    const moved = list.map((fields) => writtenAmong(withNewItem(fields, selectedProjectId.value).titles))
    return uniqueBy(moved.flat(), ({ id }) => id)
  }

  /** What the others are called beside an episode that nobody has planned. */
  const titlesBesideEpisode = ({ outlineItemId, title }: ChapterRecord) =>
    titlesAfter(selectedProjectId.value, itemsOf(selectedProjectId.value), (units) =>
      outlineItemId ? units : withRoomFor(title, units),
    )

  /** The chapter with which the volume goes on. In a drama it gets room as a new item does. Answers its id. */
  function createChapter(volumeId?: string): string {
    const projectId = selectedProjectId.value
    const next = nextChapter(volumeId)
    const titles = titlesBesideEpisode(next)
    if (titles.size > 0) setItems(projectId, withTitles(itemsOf(projectId), titles), { titles, added: [next] })
    return addNextChapter(next)
  }

  /** Answers the ids of the new items. */
  function createOutlineItemsAfter(
    anchorId: string,
    list: OutlineItemFields[],
    projectId = selectedProjectId.value,
  ): string[] {
    if (list.length === 0 || !requireProject(projectId)) return []
    const { outlineVolumes, outlineItems } = workspaces.getProjectWorkspace(projectId)
    const kind = workspaces.getProjectKind(projectId)
    const position = outlineItems.findIndex(({ id }) => id === anchorId) + 1
    const anchor = outlineItems[position - 1]
    if (!anchor) return []
    const added = list.map((fields, index) => {
      const volumeId = resolveVolumeId(outlineVolumes, fields.volumeId, anchor.volumeId)
      const place = { volumeId, number: position + index + 1, before: [anchor] }
      return buildItem(fields, place, kind)
    })
    const titles = titlesBeside(added, projectId)
    const items = withTitles(outlineItems, titles).toSpliced(position, 0, ...added)
    setItems(projectId, items, { changed: added, titles })
    return added.map(({ id }) => id)
  }

  function updateOutlineItem(itemId: string, fields: OutlineItemFields, options: UpdateOptions = {}): void {
    const { projectId = selectedProjectId.value, fromForm } = options
    const items = itemsOf(projectId)
    const held = items.find(({ id }) => id === itemId)
    if (!requireProject(projectId) || !held) return
    const kind = workspaces.getProjectKind(projectId)
    const title = fields.title?.trim() || held.title
    const summary = fields.summary?.trim() || held.summary
    const conflict = optionalText(fields.conflict, held.conflict, fromForm)
    const item: OutlineItem = {
      ...held,
      volumeId: fields.volumeId || held.volumeId,
      status: fields.status || held.status,
      title: kind === 'novel' ? title : withEpisodeNumber(title, extractShortDramaEpisodeNumber(held.title)),
      conflict: conflict === held.conflict ? conflictUnder(summary, held, kind) : conflict,
      summary,
      wordTarget: normalizeOutlineWordTarget(fields.wordTarget ?? held.wordTarget, kind),
    }
    const isBack = isGivenBack(held, item)
    const titles = isBack ? titlesBeside([item], projectId) : new Map()
    const placed =
      item.volumeId === held.volumeId && !isBack
        ? updateById(items, itemId, () => item)
        : insertIntoStory(withTitles(items, titles), item)
    setItems(projectId, placed, { changed: [item], titles, ...(isBack && { movedId: itemId }) })
  }

  /** The item takes the target's place and volume. Within a volume only an episode goes along, no chapter of a novel. */
  function moveOutlineItem(itemId: string, targetId: string): void {
    const items = itemsOf(selectedProjectId.value)
    const target = items.find(({ id }) => id === targetId)
    const moved = moveOnto(items, itemId, targetId)
    if (!moved || !target) return
    const placed = updateById(moved, itemId, (item) => ({ ...item, volumeId: target.volumeId }))
    setItems(selectedProjectId.value, placed, { movedId: itemId })
  }

  /** Puts the item at the near end of a volume that has others, so that a step back leads to where it was. */
  function moveOutlineItemIntoVolume(itemId: string, volumeId: string, end: 'first' | 'last'): void {
    const items = itemsOf(selectedProjectId.value)
    const held = items.find(({ id }) => id === itemId)
    if (!held) return
    const [rest, item] = [removeById(items, itemId), { ...held, volumeId }]
    const first = rest.findIndex((other) => other.volumeId === volumeId)
    const placed = end === 'first' && first >= 0 ? rest.toSpliced(first, 0, item) : insertIntoVolumeSection(rest, item)
    setItems(selectedProjectId.value, placed, { movedId: itemId })
  }

  /** The chapters that go, and those that stay. */
  async function judgeWith(
    part: (book: ProjectWorkspace, context: ChapterContext) => Record<'going' | 'staying', ChapterRecord[]>,
  ) {
    const projectId = selectedProjectId.value
    function judge(chapterVersions: ChapterVersionRecord[]) {
      editorFlushes.call()
      const book = workspaces.getProjectWorkspace(projectId)
      return part({ ...book, chapterVersions }, workspaces.getChapterContext(projectId))
    }
    const judged = judge([])
    const ids = judged.going.map(({ id }) => id)
    if (ids.length === 0) return judged
    const versions = await listChapterVersions(core, projectId, ids).catch(() => undefined)
    // What cannot be read is not empty.
    return versions ? judge(versions) : { going: [], staying: [...judged.going, ...judged.staying] }
  }

  const episodesWithout = (item: OutlineItem) => judgeWith((book, context) => episodesWithoutItem(item, book, context))

  const chaptersOfVolume = (volumeId: string) =>
    judgeWith((book, context) => chaptersWithoutVolume(volumeId, book, context))

  const withoutItems = (dropped: readonly OutlineItem[]) =>
    itemsOf(selectedProjectId.value).filter((item) => !dropped.some(({ id }) => id === item.id))

  const withoutGapOf = (left: readonly Unit[], { title }: Unit): readonly Unit[] => withoutGap(title, left)

  /** What stands right behind these items in a drama moves back: a gap would block its publication. */
  const titlesWithoutItems = (dropped: readonly OutlineItem[]) =>
    titlesAfter(selectedProjectId.value, withoutItems(dropped), (units) => dropped.reduceRight(withoutGapOf, units))

  function dropItems(dropped: readonly OutlineItem[], titles = titlesWithoutItems(dropped), more?: ItemChanges): void {
    for (const { id } of dropped) persistence.queueExplicitCloudDelete(selectedProjectId.value, 'outline_item', id)
    setItems(selectedProjectId.value, withTitles(withoutItems(dropped), titles), { titles, ...more })
  }

  /**
   * What a drama is called without these episodes. Whatever stands right behind one that no item would bring back moves up to
   * its number. Where nothing is planned, only a blank one leaves no gap.
   */
  function titlesWithoutEpisodes(chapterIds: readonly string[]): Map<string, string> {
    const projectId = selectedProjectId.value
    const outlineItems = itemsOf(projectId)
    const isGoing = ({ id }: Unit) => chapterIds.includes(id)
    const leavesNoGap = (one: ChapterRecord) => outlineItems.length > 0 || core.ledger.wordCount(projectId, one) === 0
    const lastFirst = unplannedEpisodes(projectId)
      .filter((one) => isGoing(one) && leavesNoGap(one))
      .sort((a, b) => (unitNumberOf(b.title) ?? 0) - (unitNumberOf(a.title) ?? 0))
    const withoutGoing = (units: readonly Unit[]) => units.filter((unit) => !isGoing(unit))
    return titlesAfter(projectId, outlineItems, (units) => lastFirst.reduce(withoutGapOf, withoutGoing(units)))
  }

  /** Answers how many were deleted. What is left of a drama is numbered without them, and the item of a copy goes with it. */
  function deleteChapters(chapterIds: readonly string[]): number {
    const titles = titlesWithoutEpisodes(chapterIds)
    const gone = unplannedEpisodes(selectedProjectId.value).filter(({ id }) => chapterIds.includes(id))
    const deleted = dropChapters(chapterIds)
    const told = new Set(workspaces.getProjectWorkspace(selectedProjectId.value).chapters.map((c) => c.outlineItemId))
    const copies = itemsOf(selectedProjectId.value).filter((item) => isConflictCopy(item) && !told.has(item.id))
    if (deleted > 0 && titles.size + copies.length + gone.length > 0) dropItems(copies, titles, { gone })
    return deleted
  }

  /** With its items and blank chapters. False when something is written in it, or when it is the only one. */
  async function deleteVolumeWithOutline(volumeId: string): Promise<boolean> {
    const projectId = selectedProjectId.value
    const isOnly = () => workspaces.getProjectWorkspace(projectId).outlineVolumes.length < 2
    const { going, staying } = await chaptersOfVolume(volumeId)
    if (staying.length > 0 || isOnly() || projectId !== selectedProjectId.value) return false
    dropChapters(going.map(({ id }) => id))
    dropItems(itemsOf(projectId).filter((item) => item.volumeId === volumeId))
    return deleteOutlineVolume(volumeId)
  }

  async function deleteOutlineItem(itemId: string): Promise<void> {
    const projectId = selectedProjectId.value
    const found = itemsOf(projectId).find(({ id }) => id === itemId)
    if (!found) return
    const { going, staying } = await episodesWithout(found)
    const item = itemsOf(projectId).find(({ id }) => id === itemId)
    if (!item || projectId !== selectedProjectId.value) return
    // An episode that stays keeps its number.
    dropItems([item], staying.length > 0 ? new Map() : undefined, { added: staying })
    dropChapters(going.map(({ id }) => id))
  }

  return {
    getPlottedUnits,
    createOutlineItem,
    createOutlineItemsAfter,
    updateOutlineItem,
    moveOutlineItem,
    moveOutlineItemIntoVolume,
    createChapter,
    episodesMovedBy,
    episodesMovedByNext: (volumeId: string) => writtenAmong(titlesBesideEpisode(nextChapter(volumeId))),
    episodesMovedWithout: (dropped: readonly OutlineItem[]) => writtenAmong(titlesWithoutItems(dropped)),
    episodesWithout,
    deleteOutlineItem,
    deleteChapters,
    deleteChapter: (chapterId: string) => deleteChapters([chapterId]),
    episodesMovedWithoutEpisodes: (chapterIds: readonly string[]) => writtenAmong(titlesWithoutEpisodes(chapterIds)),
    chaptersOfVolume,
    deleteVolumeWithOutline,
  }
}
