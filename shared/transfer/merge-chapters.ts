// How the chapters of a text file join a project.

import { bookOf } from '@shared/chapters/book'
import { leavingTitle, withoutTitleLine } from '@shared/chapters/heading'
import { normalizeChapterDraft } from '@shared/chapters/normalize'
import { type ChapterContext, hasWrittenContent } from '@shared/chapters/outline-sync'
import { findPairs } from '@shared/chapters/plan-links'
import {
  type ChapterCollections,
  type ChapterOverwrite,
  matchStableChapterImportIds,
  overwriteChaptersFromImport,
} from '@shared/chapters/reimport'
import type { ChapterRecord } from '@shared/chapters/types'
import { findVolume } from '@shared/outline/find-volume'
import { inVolumeOrder } from '@shared/outline/items'
import { followNumber } from '@shared/outline/moved-numbers'
import { countsThrough } from '@shared/outline/next-number'
import type { ProjectKind } from '@shared/projects/types'
import { isStarterVolume } from '@shared/stand-ins/outline'
import { isStandIn } from '@shared/stand-ins/texts'
import { serializePlainTextToHtml } from '@shared/text/editor-html'
import {
  cleanEpisodeTitleBody,
  extractShortDramaEpisodeNumber,
  hasOwnName,
  normalizeShortDramaUnitTitle,
} from '@shared/text/episode-titles'
import { getPlainTextFromEditorContent } from '@shared/text/plain-text'
import { NAMELESS_PRELUDE } from '@shared/text/unit-names'
import { normalizeLookupKey, readUnitTitle } from '@shared/text/unit-titles'
import { uniqueBy, uniqueId } from '@shared/values'
import type { ProjectWorkspace } from '@shared/workspace/types'
import { isPreludeHeading } from '../text/headings'
import { matchByTitle } from './match-titles'
import { placeVolumes } from './merge-volumes'
import { inFileOrder, placeAsInFile } from './place-as-in-file'
import type { ChapterTextImportPayload, ImportedChapter, ImportMode } from './types'

type Volumes = Pick<ProjectWorkspace, 'outlineVolumes'>
type Book = ChapterCollections & Volumes & Pick<ProjectWorkspace, 'outlineItems'>
type Titles = Pick<Book, 'chapters' | 'outlineVolumes' | 'outlineItems'>
type ImportedBook = Pick<ChapterTextImportPayload, 'chapters' | 'outlineVolumes'>

const NAMELESS_EPISODE = '导入正文'

/** An episode is titled at once as every load would title it. */
function titleOf({ title }: ImportedChapter, position: number, kind: ProjectKind): string {
  return kind === 'short-drama' ? normalizeShortDramaUnitTitle(title, position, NAMELESS_EPISODE) : title
}

/** A prelude is stored as 第1集, like every title that has no number of its own. */
const isPrelude = ({ title }: { title: string }) => isPreludeHeading(cleanEpisodeTitleBody(title))

/** The episodes that stand for their number: one that an import has numbered gives way to another of that number. */
function numberedEpisodes(chapters: readonly ChapterRecord[]): ChapterRecord[] {
  const numberOf = ({ title }: ChapterRecord) => extractShortDramaEpisodeNumber(title)
  const isNameless = ({ title }: ChapterRecord) => cleanEpisodeTitleBody(title) === NAMELESS_EPISODE
  const episodes = chapters.filter((chapter) => !isPrelude(chapter))
  const named = new Set(episodes.filter((chapter) => !isNameless(chapter)).map(numberOf))
  return episodes.filter((chapter) => !isNameless(chapter) || !named.has(numberOf(chapter)))
}

/** A chapter that was exported alone has its title on the first line, which need not look like a heading. */
function withHeldTitle(chapter: ImportedChapter, { chapters }: Titles): ImportedChapter {
  const { isHeadless, ...headed } = chapter
  const [title = '', ...lines] = chapter.content.split('\n')
  const isHeld = isHeadless && chapters.some((held) => normalizeLookupKey(held.title) === normalizeLookupKey(title))
  return isHeld ? { ...headed, title, content: lines.join('\n').trim() } : chapter
}

/** A written episode keeps its name when its outline item gets another. A script may bear either. */
function underNamesOf(imported: readonly { title: string }[], book: Titles): ChapterRecord[] {
  const nameOf = ({ title }: { title: string }) => normalizeLookupKey(cleanEpisodeTitleBody(title))
  const names = new Set(imported.map(nameOf))
  return book.chapters.map((chapter) => {
    const item = names.has(nameOf(chapter)) ? undefined : bookOf(book).itemOf(chapter)
    return item && names.has(nameOf(item)) ? { ...chapter, title: item.title } : chapter
  })
}

/** Imported id → held id, where the file is a revision of a novel. */
type Revision = ReadonlyMap<string, string>

/** What is planned and not yet written takes the text of its name or its number, in a file with volumes that of its own. */
function findPlannedFor(
  imported: readonly { id: string; title: string; volumeId: string }[],
  { chapters, outlineItems, outlineVolumes }: Titles,
  volumes: ImportedBook['outlineVolumes'],
  taken: ReadonlySet<string>,
  context?: ChapterContext,
): [string, string][] {
  if (!context) return []
  const { itemOf } = bookOf({ chapters, outlineItems })
  const isPlanned = (chapter: ChapterRecord) =>
    itemOf(chapter) && !taken.has(chapter.id) && !hasWrittenContent(chapter, context)
  const homes = new Map(
    volumes.map(({ id, title }) => [id, findVolume(outlineVolumes, title, context.projectKind)?.id ?? id]),
  )
  const arriving = imported.map(({ id, title, volumeId }) => ({ id, title, volumeId: homes.get(volumeId) ?? '' }))
  const crosses = volumes.length === 0 && countsThrough(chapters)
  return [...findPairs(arriving, chapters.filter(isPlanned), crosses)].map(([importedId, { id }]) => [importedId, id])
}

/** Imported id → the chapter that an overwriting import replaces with it. A made-up number matches nothing. */
export function findReplacedChapters(
  book: Titles,
  { chapters, outlineVolumes }: ImportedBook,
  kind: ProjectKind,
  revision?: Revision,
  context?: ChapterContext,
) {
  const byId = new Map(book.chapters.map((chapter) => [chapter.id, chapter]))
  if (revision) return new Map([...revision].map(([importedId, id]) => [importedId, byId.get(id)]))
  const titled = chapters.flatMap((imported, position) => {
    const chapter = withHeldTitle(imported, book)
    const isNumbered = !isPrelude(chapter) && extractShortDramaEpisodeNumber(chapter.title) !== undefined
    return chapter.isHeadless ? [] : { ...chapter, title: titleOf(chapter, position, kind), isNumbered }
  })
  const numbered = kind === 'short-drama' ? titled.filter(({ isNumbered }) => isNumbered) : []
  const byNumber = matchStableChapterImportIds(numberedEpisodes(underNamesOf(numbered, book)), numbered, kind)
  const taken = new Set(byNumber.values())
  const byTitle = matchByTitle(
    { entries: book.chapters.filter(({ id }) => !taken.has(id)), volumes: book.outlineVolumes },
    { entries: titled.filter(({ id }) => !byNumber.has(id)), volumes: outlineVolumes },
    kind,
  )
  const known = new Map([...byNumber, ...byTitle])
  const planned = findPlannedFor(
    titled.filter(({ id }) => !known.has(id)),
    book,
    outlineVolumes,
    new Set(known.values()),
    context,
  )
  return new Map([...known, ...planned].map(([importedId, id]) => [importedId, byId.get(id)]))
}

/** The volume in which the book ends so far. */
function lastWrittenVolumeId({ outlineVolumes, chapters }: Volumes & ChapterCollections): string {
  const used = new Set(chapters.map(({ volumeId }) => volumeId))
  return (outlineVolumes.findLast(({ id }) => used.has(id)) ?? outlineVolumes[0])?.id ?? ''
}

const linesOf = (body: string) =>
  getPlainTextFromEditorContent(body)
    .split(/(?<!\s)\s*\n\s*/)
    .join('\n')

/** An exported text has its title above it, and no longer as its first line. */
const isTextOf = (imported: string, held: ChapterRecord) =>
  [held.content, withoutTitleLine(held.content, leavingTitle(held))].some((body) => linesOf(body) === linesOf(imported))

/** The title that a chapter gets: a file may give it a number alone, or the importer a name of its own. */
function titleInFile({ title }: ChapterRecord, replaced: ChapterRecord): string {
  if (cleanEpisodeTitleBody(title) === NAMELESS_EPISODE) return followNumber(replaced.title, replaced.title, title)
  if (title.endsWith(NAMELESS_PRELUDE)) return replaced.title
  const { name, label } = readUnitTitle(title) ?? {}
  return name === '' && hasOwnName(replaced.title) ? `${label}：${cleanEpisodeTitleBody(replaced.title)}` : title
}

/**
 * A file says nothing of a chapter's summary or of how its words are set, and a bare 第3集 nothing of its name: what the
 * author wrote stays.
 */
function keepingOwnWords(imported: ChapterRecord, replaced: ChapterRecord | undefined): ChapterRecord {
  if (!replaced) return imported
  const hasOwnSummary = !isStandIn(replaced.summary)
  return {
    ...imported,
    title: titleInFile(imported, replaced),
    summary: hasOwnSummary ? replaced.summary : imported.summary,
    content: isTextOf(imported.content, replaced) ? replaced.content : imported.content,
  }
}

/** A replaced chapter has kept its volume, so only the added ones still name one of the file's. */
function placeInVolumes(
  { outlineVolumes: held, outlineItems }: Book,
  { outlineVolumes: imported, chapters: inFile }: ImportedBook,
  merged: ChapterOverwrite,
  kind: ProjectKind,
): ChapterOverwrite & Volumes {
  const used = new Set([...merged.chapters, ...outlineItems].map(({ volumeId }) => volumeId))
  const needed = imported.filter(({ id }) => used.has(id))
  // The first episode of a new drama has taken its text from the file, and the others join it.
  const fileVolumes = new Map(merged.importedChapterIds.map((id, at) => [id, inFile[at]?.volumeId]))
  const { volumes, ids } = placeVolumes(held, needed, kind, {
    reusable: held,
    homeOf(volume, at) {
      const others = [...outlineItems, ...merged.chapters].filter(({ id }) => fileVolumes.get(id) !== volume.id)
      const [home] = held.slice(at, at + 1).filter(isStarterVolume)
      return others.some(({ volumeId }) => volumeId === home?.id) ? undefined : home?.id
    },
  })
  if (needed.length === 0) return { ...merged, outlineVolumes: held }
  const chapters = merged.chapters.map((chapter) => {
    const volumeId = ids.get(chapter.volumeId)
    return volumeId ? { ...chapter, volumeId } : chapter
  })
  return { ...merged, outlineVolumes: volumes, chapters: inVolumeOrder(chapters, volumes) }
}

/**
 * What a revision inserts stands as in the file, and an item that bears its chapter's title gets the new one. The episodes
 * of a drama all stand as the file has them, and their items follow, in number and place.
 */
function placeRevised<Merged extends ChapterOverwrite>(book: Book, merged: Merged, kind: ProjectKind) {
  const former = new Map(book.chapters.map((chapter) => [chapter.id, chapter]))
  const items = new Map(book.outlineItems.map((item) => [item.id, item]))
  const byId = new Map(merged.chapters.map((chapter) => [chapter.id, chapter]))
  const inFile = merged.importedChapterIds.flatMap((id) => byId.get(id) ?? [])
  const titles = new Map(
    inFile.flatMap(({ id, outlineItemId, title }) => {
      const [before, item] = [former.get(id), items.get(outlineItemId)]
      if (!before || !item) return []
      if (item.title === before.title) return [[item.id, title]]
      return kind === 'short-drama' ? [[item.id, followNumber(item.title, before.title, title)]] : []
    }),
  )
  const held = merged.chapters.filter(({ id }) => former.has(id))
  const chapters = placeAsInFile(held, inFile)
  const outlineItems = book.outlineItems.map((item) => ({ ...item, title: titles.get(item.id) ?? item.title }))
  // Where only some have the bare numbers of their chapters, two would have one.
  const countTitles = (plan: Book['outlineItems']) => uniqueBy(plan, ({ volumeId, title }) => volumeId + title).length
  const isClear = countTitles(outlineItems) >= countTitles(book.outlineItems)
  if (kind === 'novel') return { ...merged, chapters, outlineItems: isClear ? outlineItems : book.outlineItems }
  const toldItemIds = [...new Set(inFile.map(({ outlineItemId }) => outlineItemId))]
  return {
    ...merged,
    chapters: inFileOrder(chapters, merged.importedChapterIds, ({ id }) => id),
    outlineItems: inFileOrder(outlineItems, toldItemIds, ({ id }) => id),
  }
}

/** For "overwrite", the chapters that `findReplacedChapters` names must come with their bodies. */
export function mergeImportedChapters(
  book: Book,
  payload: ImportedBook,
  mode: ImportMode,
  context: ChapterContext,
  revision?: Revision,
): ChapterOverwrite & Volumes & Partial<Pick<Book, 'outlineItems'>> {
  const kind = context.projectKind
  const lastVolumeId = lastWrittenVolumeId(book)
  const replaced = mode === 'overwrite' ? findReplacedChapters(book, payload, kind, revision, context) : undefined
  const matches = new Map<string, string>()
  const isFollowed = kind === 'short-drama' || revision !== undefined
  const revises = isFollowed || !book.chapters.some((chapter) => hasWrittenContent(chapter, context))
  // What a revision inserts belongs to the volume of the chapter before it, or of the one behind it where it opens a volume.
  let home = revises ? payload.chapters.flatMap(({ id }) => replaced?.get(id) ?? [])[0]?.volumeId : undefined
  // The author may call a volume otherwise than his file does.
  const knownVolumeIds = new Map(
    payload.chapters.toReversed().flatMap(({ id, volumeId }) => {
      const held = revision && replaced?.get(id)
      return held ? [[volumeId, held.volumeId] as const] : []
    }),
  )
  const chapters = payload.chapters.map((imported, position) => {
    const { isHeadless: _, ...chapter } = mode === 'overwrite' ? withHeldTitle(imported, book) : imported
    const title = titleOf(chapter, position, kind)
    const content = chapter.content && serializePlainTextToHtml(chapter.content)
    const match = replaced?.get(chapter.id)
    if (revises && match) home = match.volumeId
    else if (chapter.volumeId !== payload.chapters[position - 1]?.volumeId)
      home = knownVolumeIds.get(chapter.volumeId) ?? home
    const volumeId = (!knownVolumeIds.has(chapter.volumeId) && chapter.volumeId) || home || lastVolumeId
    const record = normalizeChapterDraft({ ...chapter, id: uniqueId('chapter'), volumeId, title, content }, kind)
    if (match) matches.set(record.id, match.id)
    return keepingOwnWords(record, match)
  })
  if (mode === 'overwrite') {
    const collections = { chapters, chapterVersions: [], chapterParallelDocuments: [] }
    const overwritten = overwriteChaptersFromImport(book, collections, context, matches)
    const merged = placeInVolumes(book, payload, overwritten, kind)
    const placed = revises ? placeRevised(book, merged, kind) : merged
    // What was only planned keeps its name in the plan.
    return isFollowed ? placed : { ...placed, outlineItems: book.outlineItems }
  }

  const end = book.chapters.findLastIndex((chapter) => chapter.volumeId === lastVolumeId) + 1
  const added = {
    chapters: [...book.chapters.slice(0, end), ...chapters, ...book.chapters.slice(end)],
    chapterVersions: book.chapterVersions,
    chapterParallelDocuments: book.chapterParallelDocuments,
    importedChapterIds: chapters.map(({ id }) => id),
    removedChapterIds: [],
  }
  return placeInVolumes(book, payload, added, kind)
}
