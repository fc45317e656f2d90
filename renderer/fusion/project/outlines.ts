// Writes outlines of the board into the project's own outline. The board learns which items and chapters they became.

import type { AppStore } from '@renderer/store'
import { changeRecord } from '@renderer/store/change-record'
import { highestFirst } from '@shared/ai/context-budget'
import { type Book, bookOf } from '@shared/chapters/book'
import { chaptersOfBook } from '@shared/chapters/conflict-copy'
import { readChapter } from '@shared/chapters/normalize'
import { insertByOutline } from '@shared/chapters/outline-place'
import type { ChapterRecord } from '@shared/chapters/types'
import {
  type BoardChange,
  changeEpisode,
  findEpisode,
  groupEpisodes,
  markReverseStagesStale,
  resolveFusionGroup,
} from '@shared/fusion/board'
import { contestedTexts, writtenBefore } from '@shared/fusion/formal-outline'
import { findGroupVolume, isCollection, withCollection } from '@shared/fusion/outline-volumes'
import type {
  FusionEpisodeGroup,
  FusionEpisodeSlot,
  FusionOutlineText,
  FusionWorkspaceState,
} from '@shared/fusion/types'
import { fusionWords, normalizeGeneratedTitle } from '@shared/fusion/words'
import { buildOutlineCollection } from '@shared/outline/collection'
import { inVolumeOrder } from '@shared/outline/items'
import { nextFree, numberOf, unitNumberOf, unitNumbers } from '@shared/outline/next-number'
import type { OutlineItem } from '@shared/outline/types'
import { isStandIn } from '@shared/stand-ins/texts'
import { hasOwnName } from '@shared/text/episode-titles'
import { isClosingUnit } from '@shared/text/unit-names'
import { cachedFor, nowIso } from '@shared/values'

interface Applying {
  /** Told what was left out. */
  warn(text: string): unknown
  /** What others have written in the project stays. */
  keeps: boolean
}

/** An episode whose outline was deleted in the project comes back only by its own button. */
export const isDeletedThere = (book: Book, episode: FusionEpisodeSlot): boolean =>
  episode.outlineItemId !== '' && !bookOf(book).itemOf(episode)

export const isInProject = (store: AppStore, episode?: FusionEpisodeSlot) => bookOf(store).itemOf(episode) !== undefined

/** What the project has of the board may have been edited there since, and is not written again. */
const isApplied = ({ appliedAt, draft }: FusionEpisodeSlot) => appliedAt !== '' && draft?.status === 'confirmed'

/** The project's outlines which applying these episodes would replace, though the board does not know their texts. */
export function contestedItems(store: AppStore, board: FusionWorkspaceState, episodes: readonly FusionEpisodeSlot[]) {
  return episodes.flatMap((episode) => {
    const item = bookOf(store).itemOf(episode)
    if (item) return !isApplied(episode) && contestedTexts(episode, item).length > 0 ? item : []
    // A blank episode may have a plot of its author's.
    const { own } = findPlace(store, board, episode.episodeNumber)
    const plan = own && store.getChapterWordCount(own.id) === 0 && { ...own, conflict: '' }
    return plan && contestedTexts(episode, plan).includes('summary') ? plan : []
  })
}

/** The chapter goes on bearing what its item says, except for what was written in the chapter itself. */
function followItem(store: AppStore, former: OutlineItem, written: FusionEpisodeSlot['written']): void {
  const item = store.outlineItems.find(({ id }) => id === former.id)
  const chapter = bookOf(store).chapterOf(former.id)
  if (!item || !chapter) return
  const known = (field: 'title' | 'summary' | 'wordTarget') =>
    chapter[field] === written?.[field] || isStandIn(chapter[field]) ? chapter[field] : former[field]
  const base = { title: known('title'), summary: known('summary'), wordTarget: known('wordTarget') }
  const { title, summary, wordTarget } = item
  const address = { projectId: store.selectedProjectId, list: 'chapters', id: chapter.id } as const
  changeRecord(store, address, { base, own: { title, summary, wordTarget } }, { late: 'yields' })
  void store.followTitle(chapter.id, chapter.title)
}

/** The author may have numbered the project's episodes anew, and a second 第11集 would belong to nobody. */
function titleAs(number: number | undefined, { title }: FusionOutlineText, kind: FusionWorkspaceState['projectKind']) {
  return !number || unitNumberOf(title) === number ? title : normalizeGeneratedTitle(kind, number, title)
}

/** Answers what the board now knows of the item. */
function updateItem(
  store: AppStore,
  { projectKind }: FusionWorkspaceState,
  episode: FusionEpisodeSlot,
  item: OutlineItem,
  keeps: boolean,
): FusionEpisodeSlot['written'] {
  const { draft, written } = episode
  const kept = keeps ? contestedTexts(episode, item) : []
  // A title without its plot would tell of another story.
  if (!draft || kept.includes('summary') || kept.includes('conflict')) return written
  const { conflict, summary } = draft
  const title = kept.includes('title') ? item.title : titleAs(unitNumberOf(item.title), draft, projectKind)
  const wordTarget = written && written.wordTarget !== item.wordTarget ? item.wordTarget : draft.wordTarget
  store.updateOutlineItem(item.id, { title, wordTarget, conflict, summary })
  followItem(store, item, written)
  const known = writtenTexts(store, item.id)
  return known && kept.includes('title') ? { ...known, title: written?.title ?? '' } : known
}

function writtenTexts(store: AppStore, itemId: string): FusionEpisodeSlot['written'] {
  const item = store.outlineItems.find(({ id }) => id === itemId)
  return item && { title: item.title, wordTarget: item.wordTarget, conflict: item.conflict, summary: item.summary }
}

const asChapter = cachedFor(({ id: outlineItemId, title, volumeId }: OutlineItem) =>
  readChapter({ title, volumeId, outlineItemId }),
)

/** All chapters, also planned ones, with their episodes. What isn't handed over gets the next number that is free. */
export function placesInBook(store: AppStore, projectId: string, board: FusionWorkspaceState, givesWay = false) {
  const { episodes, projectKind } = board
  const { outlineItems, outlineVolumes, ...book } = store.getProjectWorkspace(projectId)
  // A novel's plan has numbers of its own.
  const told = givesWay && projectKind === 'novel' ? outlineItems.map(asChapter) : chaptersOfBook(book.chapters)
  const known = new Set(told.map(({ outlineItemId }) => outlineItemId))
  const untold = outlineItems.filter(({ id }) => !known.has(id)).map(asChapter)
  const withNode = (held: ChapterRecord[], chapter: ChapterRecord) => insertByOutline(held, chapter, outlineItems)
  const chapters = inVolumeOrder(untold.reduce(withNode, told), outlineVolumes)
  const { chapterOf, itemOf } = bookOf({ outlineItems, chapters })
  const slots = new Map(episodes.map((slot) => [chapterOf(slot.outlineItemId)?.id ?? slot.chapterId, slot]))
  // A blank one that nobody has planned waits for whatever comes.
  const isBegun = ({ id, title }: ChapterRecord) => hasOwnName(title) || store.getChapterWordCount(id, projectId) > 0
  const places = chapters
    .map((chapter) => ({ chapter, slot: slots.get(chapter.id) }))
    .filter(({ chapter, slot }) => slot || itemOf(chapter) || isBegun(chapter))
  const counted = highestFirst(places, ({ chapter }) => -(numberOf(chapter) ?? 0))
  const own = places.flatMap(({ chapter, slot }) => (slot ? [] : chapter))
  const taken = [...unitNumbers(own.filter((chapter) => !(givesWay && itemOf(chapter)))), 0]
  for (const slot of episodes) {
    const held = places.find((place) => place.slot === slot)
    const number = (held && numberOf(held.chapter)) ?? nextFree(taken)
    // A deleted one leaves its number to what its author has planned there, else, in a drama, to the next.
    if (held || !slot.outlineItemId || own.some((chapter) => numberOf(chapter) === number)) taken.push(number)
    else if (projectKind === 'novel') taken.push(taken.at(-1)! + 1)
    if (held) continue
    const next = counted.find(({ chapter }) => numberOf(chapter)! >= number)
    const at = next ? places.indexOf(next) : places.findIndex(({ chapter }) => isClosingUnit(chapter.title))
    places.splice(at < 0 ? places.length : at, 0, { slot, chapter: readChapter({ title: `第${number}集` }) })
  }
  return places
}

/** What the author has put beside the episodes. Half of one tells the other half's outline. */
export const ownBeside = (store: AppStore, board: FusionWorkspaceState) =>
  placesInBook(store, store.selectedProjectId, board)
    .flatMap(({ chapter, slot }) => (slot ? [] : (bookOf(store).itemOf(chapter) ?? chapter)))
    .filter(({ id }) => !board.episodes.some(({ outlineItemId }) => outlineItemId === id))

/** The number that the project gives to an episode which it has not, and what has it already, unless that makes room. */
function findPlace(store: AppStore, board: FusionWorkspaceState, episodeNumber: number) {
  const { episodes, projectKind } = board
  const at = episodes.findIndex((episode) => episode.episodeNumber === episodeNumber)
  const isDrama = projectKind === 'short-drama'
  const isThere = (episode: FusionEpisodeSlot) => isInProject(store, episode)
  const isBetween = episodes.slice(0, at).some(isThere) && episodes.slice(at + 1).some(isThere)
  const isPassing = isDrama && (isBetween || Boolean(episodes[at]?.scriptDraft))
  // An item of the author's may tell the same.
  const places = placesInBook(store, store.selectedProjectId, board, !isPassing)
  const number = numberOf(places.find(({ slot }) => slot === episodes[at])!.chapter) ?? episodeNumber
  const taken = store.outlineItems.find((item) => numberOf(item) === number)
  const isOfBoard = episodes.some(({ outlineItemId }) => outlineItemId === taken?.id)
  const own = ownTextOf(store, board, episodes[at]!, isDrama ? number : undefined)
  return isDrama && (isOfBoard || isPassing) ? { number, own } : { number, own, taken, isOfBoard }
}

/** What the author has written for it, or begun under its number, before it was planned there. */
function ownTextOf(store: AppStore, { episodes }: FusionWorkspaceState, { chapterId }: FusionEpisodeSlot, number = -1) {
  const told = new Set(episodes.map((slot) => slot.chapterId))
  const isOwn = (own: ChapterRecord) => own.id === chapterId || (numberOf(own) === number && !told.has(own.id))
  return bookOf(store).unplannedChapters().find(isOwn)
}

/** The items that applying these episodes would add, where nothing stands yet. */
export const findNewItems = (store: AppStore, board: FusionWorkspaceState, episodes: readonly FusionEpisodeSlot[]) =>
  episodes.flatMap((episode) => {
    if (!episode.draft || bookOf(store).itemOf(episode) || ownTextOf(store, board, episode)) return []
    const { number, taken } = findPlace(store, board, episode.episodeNumber)
    return taken ? [] : { title: `第${number}${fusionWords(board.projectKind).unit}` }
  })

/**
 * Answers what the board has to note, or nothing for an episode that cannot be applied. An item that the author wrote for
 * the same episode is kept.
 */
export function applyEpisodeToFormal(
  store: AppStore,
  board: FusionWorkspaceState,
  episodeNumber: number,
  { warn, keeps }: Applying,
): BoardChange | undefined {
  const episode = findEpisode(board, episodeNumber)
  const draft = episode?.draft
  if (!draft) return undefined
  const { unit } = fusionWords(board.projectKind)
  const item = bookOf(store).itemOf(episode)
  let { outlineItemId, written } = episode
  if (!item) {
    const { number, own, taken, isOfBoard } = findPlace(store, board, episodeNumber)
    if (taken) {
      const reason = isOfBoard ? '大纲节点，已跳过。' : '未关联的大纲节点，已跳过以避免覆盖。'
      warn(`第${number}${unit}已有${reason}请先在大纲中调整${unit}号，再同步画布的第${episodeNumber}${unit}。`)
      return undefined
    }
    // The author may have deleted its group.
    const groups = board.groups.filter(({ startEpisode }) => startEpisode <= episodeNumber)
    const volume = groups.flatMap((group) => findGroupVolume(store.outlineVolumes, group, unit) ?? []).at(-1)
    const isDrama = board.projectKind === 'short-drama'
    const outline = (keeps && contestedItems(store, board, [episode])[0]) || draft
    // It keeps its name, by which it finds its outline, and joins the group with all that is numbered behind it.
    const title = own && hasOwnName(own.title) ? own.title : titleAs(number, outline, board.projectKind)
    const isJoining = (chapter: ChapterRecord) => chapter.volumeId === own?.volumeId && numberOf(chapter)! >= number
    for (const { id, outlineItemId: itemId } of isDrama ? store.chapters.filter(isJoining) : []) {
      store.updateOutlineItem(itemId, { volumeId: volume?.id })
      store.updateChapter(id, { volumeId: volume?.id })
    }
    outlineItemId = store.createOutlineItem({ ...outline, title, volumeId: volume?.id, status: 'planned' })
    if (outline === draft) written = writtenTexts(store, outlineItemId)
  } else if (!isApplied(episode)) {
    written = updateItem(store, board, episode, item, keeps)
  }
  const chapter = bookOf(store).chapterOf(outlineItemId)
  const appliedAt = nowIso()
  return (present) =>
    changeEpisode(present, episodeNumber, (held) => ({
      ...held,
      outlineItemId,
      chapterId: chapter?.id ?? held.chapterId,
      appliedAt,
      written,
      // An earlier board may have had another outline.
      ...(held.draft?.summary === draft.summary && {
        dirty: false,
        draft: { ...held.draft, status: 'confirmed' as const },
      }),
    }))
}

/** `isFormer` gives it as it was before anybody has rewritten an outline in the project. */
function collectionOf(
  store: AppStore,
  board: FusionWorkspaceState,
  group: FusionEpisodeGroup,
  isFormer = false,
): string {
  const items = new Map(store.outlineItems.map((item) => [item.id, item]))
  const units = groupEpisodes(group, board).flatMap((episode) => {
    const { episodeNumber, draft, appliedAt, outlineItemId } = episode
    const written = isFormer ? writtenBefore(episode) : undefined
    if (!draft || !(written || (appliedAt && items.has(outlineItemId)))) return []
    const present = items.get(outlineItemId) ?? draft
    const unitNumber = unitNumberOf(present.title) ?? episodeNumber
    const shift = unitNumber - episodeNumber
    return { unitNumber, shift, ...present, ...written, conflict: written?.conflict || present.conflict }
  })
  const numbers = units.map(({ unitNumber }) => unitNumber)
  return buildOutlineCollection({
    startUnit: Math.min(group.startEpisode + (units[0]?.shift ?? 0), ...numbers),
    endUnit: Math.max(group.endEpisode + (units.at(-1)?.shift ?? 0), ...numbers),
    unitLabel: fusionWords(board.projectKind).unit,
    units,
  })
}

/** Nothing when none of the episodes could be applied. They are of one group, whose volume tells all of its plots. */
export function applyEpisodes(
  store: AppStore,
  board: FusionWorkspaceState,
  episodes: readonly FusionEpisodeSlot[],
  applying: Applying,
): FusionWorkspaceState | undefined {
  const group = episodes[0] && resolveFusionGroup(board, episodes[0].episodeNumber)
  const { unit } = fusionWords(board.projectKind)
  const volume = group && findGroupVolume(store.outlineVolumes, group, unit)
  const isOwnCollection =
    volume &&
    (isStandIn(volume.summary) ||
      isCollection(volume, board) ||
      // Older boards do not know it.
      [false, true].some((isFormer) => volume.summary === collectionOf(store, board, group, isFormer)))

  const applied = episodes.reduce(
    (held, { episodeNumber }) => applyEpisodeToFormal(store, held, episodeNumber, applying)?.(held) ?? held,
    board,
  )
  if (applied === board) return undefined
  const present = markReverseStagesStale(applied)
  const summary = group && collectionOf(store, applied, group)
  if (!volume || !summary || volume.summary === summary) return present
  if (isOwnCollection) store.updateOutlineVolume(volume.id, { summary })
  else applying.warn(`《${volume.title}》的剧情合集里有改过的内容，没有替换；清空后会按现在的大纲重新汇总。`)
  return isOwnCollection ? withCollection(present, volume, summary) : present
}
