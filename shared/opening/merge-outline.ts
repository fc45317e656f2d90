// The volumes, items and chapters of an opening, in a project that has some of them already.

import { buildStarterChapter, normalizeChapterDraft } from '@shared/chapters/normalize'
import {
  type ChapterContext,
  findBlankStarter,
  hasWrittenContent,
  syncOutlineItemsToChapters,
} from '@shared/chapters/outline-sync'
import { ownNameOf } from '@shared/chapters/reimport'
import type { ChapterRecord } from '@shared/chapters/types'
import { findVolume } from '@shared/outline/find-volume'
import { inVolumeOrder } from '@shared/outline/items'
import { insertIntoStory, unitNumberOf } from '@shared/outline/next-number'
import type { OutlineItem, OutlineVolume } from '@shared/outline/types'
import { createOutlineVolume } from '@shared/outline/volumes'
import { normalizeOutlineWordTarget, normalizeVolumeWordTarget } from '@shared/outline/word-targets'
import type { ProjectKind } from '@shared/projects/types'
import { isStarterVolume } from '@shared/stand-ins/outline'
import { isStandIn } from '@shared/stand-ins/texts'
import { extractShortDramaEpisodeNumber, normalizeShortDramaEpisodeTitle } from '@shared/text/episode-titles'
import { isBareUnitNumber, isNamedUnitHeading, volumeNameOf } from '@shared/text/headings'
import { normalizeLookupKey } from '@shared/text/unit-titles'
import { uniqueId } from '@shared/values'
import { normalizePlotThreads } from '@shared/workspace/story-records'
import type { ProjectWorkspace } from '@shared/workspace/types'
import { byTitle, type Find, mergeRecords, withBlanksFilled } from './merge-records'
import { findOpeningChapter, itemsOfChapters, lacksNumber, titleLookup } from './references'
import type { StoryOpeningResult } from './types'

/** 第二卷：出海 is not 第二卷：北境. */
function findSameVolume(volumes: readonly OutlineVolume[], { title }: OutlineVolume, kind: ProjectKind) {
  const found = findVolume(volumes, title, kind)
  const names = [title, found?.title ?? ''].map((text) => normalizeLookupKey(volumeNameOf(text, kind)))
  return new Set(names.filter(Boolean)).size < 2 ? found : undefined
}

/** The starter volume, while it has no outline, becomes the opening's first volume instead of standing before it. */
function mergeVolumes(held: ProjectWorkspace, result: StoryOpeningResult, { projectKind }: ChapterContext) {
  const offered = result.outlineVolumes
    .filter(byTitle)
    .map((volume) =>
      createOutlineVolume({ ...volume, wordTarget: normalizeVolumeWordTarget(volume.wordTarget, projectKind) }),
    )
  const [only, ...others] = held.outlineVolumes
  const [first] = offered
  const isStarter =
    only &&
    others.length + held.outlineItems.length === 0 &&
    isStarterVolume(only) &&
    !offered.some((volume) => byTitle(volume) === byTitle(only))
  const volumes = isStarter && first ? [{ ...only, title: first.title }] : held.outlineVolumes
  const find: Find<OutlineVolume> = (list, volume) => {
    const titled = list.find((other) => byTitle(other) === byTitle(volume))
    const same = titled ?? findSameVolume(volumes, volume, projectKind)
    return list.findIndex(({ id }) => id === same?.id)
  }
  return mergeRecords(volumes, offered, find, ['summary'])
}

/** The chapters whose plot the author has noted. The starter chapter holds only the premise. */
function plannedChapters({ chapters }: ProjectWorkspace, { projectKind }: ChapterContext): ChapterRecord[] {
  const starterTitle = buildStarterChapter('', projectKind).title
  return chapters.filter(({ title, summary }) => title !== starterTitle && !isStandIn(summary))
}

/**
 * An opening numbers its episodes from 1, so one is known by its name, and a new one is numbered on. Only one without a
 * name is known by its number.
 */
function createEpisodeTitler(held: ProjectWorkspace, context: ChapterContext): (title: string) => string {
  const written = held.chapters.filter((chapter) => hasWrittenContent(chapter, context))
  const taken = [...held.outlineItems, ...written, ...plannedChapters(held, context)].map(({ title }) => title)
  const free = new Set(taken)
  let last = Math.max(0, ...taken.map((title) => extractShortDramaEpisodeNumber(title) ?? 0))
  return (title) => {
    const name = ownNameOf({ title })
    const alike = [...free].filter((other) => ownNameOf({ title: other }) === name)
    const number = extractShortDramaEpisodeNumber(title)
    const same = alike.find((other) => extractShortDramaEpisodeNumber(other) === number) ?? (name && alike[0])
    // Two episodes of one opening are never one.
    if (same) free.delete(same)
    return same || normalizeShortDramaEpisodeTitle(title, ++last, '剧情节点')
  }
}

type Place = Pick<OutlineItem, 'title' | 'volumeId'>

/** Every volume may have its own 第1章 or 尾声. Any other title is that of one thing in the whole book. */
function findPlaced<Entry extends Place>(entries: readonly Entry[], { title, volumeId }: Place): Entry | undefined {
  const titled = entries.filter((entry) => byTitle(entry) === byTitle({ title }))
  const isOfEveryVolume = isNamedUnitHeading(title) || isBareUnitNumber(title, 'novel')
  return titled.find((entry) => entry.volumeId === volumeId) ?? (isOfEveryVolume ? undefined : titled[0])
}

interface Target {
  outlineVolumes: readonly OutlineVolume[]
  /** Of what names no volume. */
  volumeId: string
  context: ChapterContext
}

/** `told` holds the items that the opening tells of, one by one. */
function mergeItems(held: ProjectWorkspace, result: StoryOpeningResult, target: Target) {
  const { outlineVolumes, context } = target
  const { projectKind } = context
  const isDrama = projectKind === 'short-drama'
  const ownTitle = isDrama ? createEpisodeTitler(held, context) : (title: string) => title
  const plans = plannedChapters(held, context)
  const written = held.chapters.filter((chapter) => hasWrittenContent(chapter, context))
  const ids = new Set<string>()
  const astray: string[] = []
  let items = held.outlineItems
  for (const { volumeTitle, title, conflict, ...offered } of result.outlineItems) {
    const volume = findVolume(outlineVolumes, volumeTitle, projectKind)
    const offeredPlace = { title: ownTitle(title), volumeId: volume?.id ?? target.volumeId }
    // What a written chapter tells belongs to its volume, whatever the answer says.
    const chapter = findPlaced(written, offeredPlace)
    const place = { ...offeredPlace, volumeId: chapter?.volumeId ?? offeredPlace.volumeId }
    const texts = { conflict, summary: findPlaced(plans, place)?.summary ?? offered.summary }
    const match = findPlaced(
      items.filter(({ id }) => !ids.has(id)),
      place,
    )
    const id = match?.id ?? uniqueId('outline')
    ids.add(id)
    if (match) {
      items = items.with(items.indexOf(match), withBlanksFilled(match, texts, ['conflict', 'summary']))
      continue
    }
    // An opening gives every episode the usual length, also where the author's are longer.
    const length = (isDrama && items.at(-1)?.wordTarget) || offered.wordTarget
    const wordTarget = normalizeOutlineWordTarget(length, projectKind)
    items = insertIntoStory(items, { ...place, ...texts, id, wordTarget, status: 'planned', sortOrder: 0 })
    if (volumeTitle && !volume && !chapter) astray.push(place.title)
  }
  const told = [...ids].flatMap((id) => items.find((item) => item.id === id) ?? [])
  return { items, told, astray }
}

/** Several chapters may tell one item. With another number it is another one of them. */
function findTelling(chapters: readonly ChapterRecord[], item: OutlineItem | undefined, title: string) {
  const telling = chapters.filter(({ outlineItemId }) => outlineItemId === item?.id)
  const number = extractShortDramaEpisodeNumber(title)
  return (
    telling.find((chapter) => byTitle(chapter) === byTitle({ title })) ??
    telling.find((chapter) => !number || (extractShortDramaEpisodeNumber(chapter.title) ?? number) === number)
  )
}

/** A second chapter 1 beside the written one would be one too many, unless nobody can say which is meant. */
function findWrittenChapterOfSameUnit(ownerless: readonly ChapterRecord[], place: Place): ChapterRecord | undefined {
  const number = unitNumberOf(place.title)
  const [match, ...others] = ownerless.filter(
    ({ volumeId, title }) => number && volumeId === place.volumeId && unitNumberOf(title) === number,
  )
  return others.length === 0 ? match : undefined
}

interface Items {
  items: readonly OutlineItem[]
  /** Of each chapter that the opening tells. */
  itemOf: readonly (OutlineItem | undefined)[]
}

function mergeNovelChapters(
  { chapters: held, outlineItems: former }: ProjectWorkspace,
  result: StoryOpeningResult,
  { items, itemOf }: Items,
  { outlineVolumes, volumeId, context }: Target,
): ChapterRecord[] {
  let chapters = [...held]
  const told = new Set<string>()
  const replace = (old: ChapterRecord, own: ChapterRecord) => chapters.with(chapters.indexOf(old), own)
  for (const [index, { outlineTitle, title: given, summary, wordTarget }] of result.chapters.entries()) {
    const item =
      itemOf[index] ??
      findPlaced(items, { title: outlineTitle, volumeId }) ??
      findPlaced(items, { title: given, volumeId })
    const title = item && lacksNumber(given, item.title) ? item.title : given
    const place = { title, outlineItemId: item?.id ?? '', volumeId: item?.volumeId ?? volumeId }
    // Of an item that was there before, its author may have cut the chapter.
    const tied = (chapter: ChapterRecord) =>
      former.some(({ id }) => id === item?.id) ? chapter : { ...chapter, outlineItemId: place.outlineItemId }
    const free = chapters.filter(({ id }) => !told.has(id))
    const match = findTelling(free, item, title) ?? findPlaced(free, place)
    const starter = findBlankStarter(chapters, context)
    const ownerless = chapters.filter(({ outlineItemId }) => !items.some(({ id }) => id === outlineItemId))
    const written = findWrittenChapterOfSameUnit(ownerless, place)
    const created = normalizeChapterDraft({ ...place, summary, wordTarget })
    told.add((match ?? starter ?? written ?? created).id)
    if (match) {
      const bound = match.outlineItemId ? match : tied(match)
      const tellsOther = hasWrittenContent(match, context) && byTitle(match) !== byTitle(place)
      chapters = replace(match, tellsOther ? bound : withBlanksFilled(bound, { summary }, ['summary']))
    } else if (starter) {
      chapters = [withBlanksFilled({ ...starter, ...place }, { summary }, ['summary'])]
    } else if (written) {
      // Its text was not written after this plan, so it keeps its own title and summary.
      chapters = replace(written, tied(written))
    } else {
      chapters = insertIntoStory(chapters, created)
    }
  }
  return inVolumeOrder(chapters, outlineVolumes)
}

export function mergeOutline(
  held: ProjectWorkspace,
  result: StoryOpeningResult,
  context: ChapterContext,
  volumeId: string,
) {
  const outlineVolumes = mergeVolumes(held, result, context)
  const target = { outlineVolumes, volumeId, context }
  const { items: outlineItems, told, astray } = mergeItems(held, result, target)
  const itemOf = itemsOfChapters(result.chapters, titleLookup(told, result.outlineItems))
  const changedItems = outlineItems.filter((item) => !held.outlineItems.includes(item))
  const { chapters, chapterVersions } =
    context.projectKind === 'short-drama'
      ? syncOutlineItemsToChapters({ ...held, outlineVolumes, outlineItems }, changedItems, context, held.outlineItems)
      : { ...held, chapters: mergeNovelChapters(held, result, { items: outlineItems, itemOf }, target) }

  // The opening's own titles come first: a drama's episodes may bear other numbers in the project.
  const toldChapters = [...result.outlineItems, ...result.chapters].flatMap(({ title }, index) => {
    const item = index < told.length ? told[index] : itemOf[index - told.length]
    const chapter =
      item && (findTelling(chapters, item, title) ?? chapters.find(({ outlineItemId }) => outlineItemId === item.id))
    return chapter ? { title, chapter } : []
  })
  const threads = result.plotThreads.map(({ openedInChapterTitle: title, ...thread }) => {
    const own = findOpeningChapter(
      title,
      toldChapters,
      toldChapters.map(({ chapter }) => chapter),
    )
    return { ...thread, openedInChapterId: (own ?? findOpeningChapter(title, chapters, chapters))?.id }
  })
  return {
    outline: { outlineVolumes, outlineItems, chapters, chapterVersions },
    offeredThreads: normalizePlotThreads(threads).filter(byTitle),
    astray,
  }
}
