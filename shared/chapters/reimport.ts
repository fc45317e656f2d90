import { insertIntoVolumeSection } from '@shared/outline/items'
import { numberAcross } from '@shared/outline/moved-numbers'
import type { ProjectKind } from '@shared/projects/types'
import { isDefaultSummary } from '@shared/stand-ins/outline'
import { getChapterCharacterCount } from '@shared/text/plain-text'
import { normalizeLookupKey } from '@shared/text/unit-titles'
import { uniqueBy } from '@shared/values'
import type { ProjectWorkspace } from '@shared/workspace/types'
import { cleanEpisodeTitleBody, extractShortDramaEpisodeNumber, hasOwnName } from '../text/episode-titles'
import { createChapterVersion, createHumanizedVersion } from './normalize'
import { type ChapterContext, hasWrittenContent } from './outline-sync'
import type { ChapterParallelDocument, ChapterRecord } from './types'

type ChapterArtifacts = Pick<ProjectWorkspace, 'chapterVersions' | 'chapterParallelDocuments'>
export type ChapterCollections = ChapterArtifacts & Pick<ProjectWorkspace, 'chapters'>
type Volumes = Pick<ProjectWorkspace, 'outlineVolumes'>
type ExistingChapters = ChapterCollections & Volumes
type MatchableChapter = Pick<ChapterRecord, 'id' | 'title'> & Partial<Pick<ChapterRecord, 'outlineItemId'>>

export interface ChapterOverwrite extends ChapterCollections {
  /** The ids that the imported chapters now have, in the order of the import. */
  importedChapterIds: string[]
  /** The chapters that held nothing and made way. */
  removedChapterIds: string[]
}

/** The entries by key, for the keys that exactly one entry holds. Empty keys are skipped. */
export function uniqueIndex<T>(entries: readonly T[], keyOf: (entry: T) => string): Map<string, T> {
  const index = new Map<string, T>()
  const seen = new Set([''])
  for (const entry of entries) {
    const key = keyOf(entry)
    if (seen.has(key)) index.delete(key)
    else index.set(key, entry)
    seen.add(key)
  }
  return index
}

/** What has a key that stands once on each side. */
export function uniquePairs<One, Other>(
  ones: readonly One[],
  others: readonly Other[],
  keyOf: (one: One) => string,
  otherKeyOf: (other: Other) => string,
): [One, Other][] {
  const index = uniqueIndex(others, otherKeyOf)
  return [...uniqueIndex(ones, keyOf)].flatMap(([key, one]): [One, Other][] => {
    const other = index.get(key)
    return other ? [[one, other]] : []
  })
}

const episodeNumberOf = ({ title }: MatchableChapter) => extractShortDramaEpisodeNumber(title)
/** The name that somebody has given it; '' for a number alone. */
export const ownNameOf = ({ title }: Pick<ChapterRecord, 'title'>) =>
  hasOwnName(title) ? normalizeLookupKey(cleanEpisodeTitleBody(title)) : ''

/**
 * Whether the import is another version of these episodes, which may number them anew. Among new episodes, 第30集 重逢 is
 * not 第3集 重逢.
 */
function isRevision(existing: readonly MatchableChapter[], imported: readonly MatchableChapter[]): boolean {
  const names = new Set(existing.map(ownNameOf))
  const known = imported.map(ownNameOf).filter((name) => name && names.has(name))
  return imported.length > 1 && known.length > imported.length / 2
}

/**
 * Imported chapter id → existing chapter id, by episode number, then outline item, then title. In a revision of a short
 * drama the names come first.
 */
export function matchStableChapterImportIds(
  existing: readonly MatchableChapter[],
  imported: readonly MatchableChapter[],
  kind: ProjectKind,
): Map<string, string> {
  const pairs: (readonly [existing: MatchableChapter, imported: MatchableChapter])[] = []
  function match(keyOf: (chapter: MatchableChapter) => string, existingKeyOf = keyOf): void {
    const taken = new Set(pairs.flat())
    const [held, arriving] = [existing, imported].map((chapters) => chapters.filter((chapter) => !taken.has(chapter)))
    for (const [chapter, twin] of uniquePairs(arriving!, held!, keyOf, existingKeyOf)) pairs.push([twin, chapter])
  }
  if (kind === 'short-drama') {
    if (isRevision(existing, imported)) match(ownNameOf)
    const presentNumberOf = numberAcross(pairs.map(([{ title }, chapter]) => [{ title }, chapter]))
    match(
      (chapter) => String(episodeNumberOf(chapter) ?? ''),
      ({ title }) => String(presentNumberOf({ title }) ?? ''),
    )
  }
  match(({ outlineItemId = '' }) => outlineItemId.trim())
  match(({ title }) => normalizeLookupKey(title))
  return new Map(pairs.map(([twin, chapter]) => [chapter.id, twin.id]))
}

/** All existing versions and documents stay. An imported document with a known id takes that one's place. */
export function preserveMatchedChapterImportArtifacts(
  existing: ChapterArtifacts,
  imported: ChapterArtifacts,
): ChapterArtifacts {
  const chapterVersions = uniqueBy([...existing.chapterVersions, ...imported.chapterVersions], ({ id }) => id)
  const documents = new Map<string, ChapterParallelDocument>()
  for (const document of [...existing.chapterParallelDocuments, ...imported.chapterParallelDocuments]) {
    documents.set(document.id, { ...document, createdAt: documents.get(document.id)?.createdAt || document.createdAt })
  }
  return { chapterVersions, chapterParallelDocuments: [...documents.values()] }
}

/** The chapter keeps its id, place and bindings. What the import leaves blank stays as it was. */
function overwrite(chapter: ChapterRecord, imported: ChapterRecord): ChapterRecord {
  const { summarySource, ...held } = chapter
  const keepsSummary = isDefaultSummary(imported.summary) || imported.summary === chapter.summary
  return {
    ...held,
    ...(keepsSummary && summarySource && { summarySource }),
    outlineItemId: chapter.outlineItemId || imported.outlineItemId,
    title: imported.title.trim() || chapter.title,
    summary: keepsSummary ? chapter.summary : imported.summary,
    content: getChapterCharacterCount(imported.content) > 0 ? imported.content : chapter.content,
    humanizedContent: imported.humanizedContent || chapter.humanizedContent,
  }
}

/** A whole record in place of another. One that has no text does not empty a chapter. */
export function withoutEmptying(chapter: ChapterRecord, imported: ChapterRecord): ChapterRecord {
  if (getChapterCharacterCount(imported.content) > 0 || getChapterCharacterCount(chapter.content) === 0) return imported
  return {
    ...imported,
    content: chapter.content,
    humanizedContent: imported.humanizedContent || chapter.humanizedContent,
  }
}

type StoredCounts = Pick<ChapterContext, 'storedCharacterCount'>

function losesText(before: ChapterRecord, after: ChapterRecord, context: StoredCounts): boolean {
  if (before.content === after.content) return false
  if (getChapterCharacterCount(before.content) > 0) return true
  if (context.storedCharacterCount(before.id) > 0) throw new Error(`正文尚未读取，无法覆盖：${before.title}`)
  return false
}

/** What an overwrite takes from a chapter, as versions: its text, then its de-AI text. */
export function versionsOfLostTexts(before: ChapterRecord, after: ChapterRecord, context: StoredCounts) {
  const versions = losesText(before, after, context) ? [createChapterVersion(before)] : []
  if (before.humanizedContent === after.humanizedContent || !getChapterCharacterCount(before.humanizedContent))
    return versions
  return [...versions, createHumanizedVersion(before)]
}

/** The starter chapter of a new project repeats the premise, with which its volume's summary begins. */
function hasOwnSummary({ summary, volumeId }: ChapterRecord, { outlineVolumes }: Volumes): boolean {
  return !isDefaultSummary(summary) && !outlineVolumes.find(({ id }) => id === volumeId)?.summary.startsWith(summary)
}

/** Nobody has named, planned or written it. It may still have versions or documents. */
export function isBlankChapter(chapter: ChapterRecord, book: Volumes, context: ChapterContext): boolean {
  if (chapter.outlineItemId || hasOwnName(chapter.title)) return false
  return !hasOwnSummary(chapter, book) && !hasWrittenContent(chapter, context)
}

function holdsNothing(chapter: ChapterRecord, existing: ExistingChapters, context: ChapterContext): boolean {
  if (!isBlankChapter(chapter, existing, context)) return false
  const belongs = ({ chapterId }: { chapterId: string }) => chapterId === chapter.id
  return !existing.chapterVersions.some(belongs) && !existing.chapterParallelDocuments.some(belongs)
}

/**
 * An overwriting import: matched chapters take the imported text and keep their old one as a version, the other
 * imported chapters are added, and of the remaining chapters only those go that hold nothing.
 *
 * The imported records must be normalized, with ids and volumes valid in this project. The bodies of the chapters
 * that `matches` names must be loaded; otherwise this throws rather than lose their text.
 */
export function overwriteChaptersFromImport(
  existing: ExistingChapters,
  imported: ChapterCollections,
  context: ChapterContext,
  matches = matchStableChapterImportIds(existing.chapters, imported.chapters, context.projectKind),
): ChapterOverwrite {
  const finalId = (id: string) => matches.get(id) ?? id
  const rebound = <T extends { chapterId: string }>(record: T): T => ({
    ...record,
    chapterId: finalId(record.chapterId),
  })
  const artifacts = preserveMatchedChapterImportArtifacts(existing, {
    chapterVersions: imported.chapterVersions.map(rebound),
    chapterParallelDocuments: imported.chapterParallelDocuments.map(rebound),
  })
  const incoming = new Map(imported.chapters.map((chapter) => [finalId(chapter.id), chapter]))
  const removedChapterIds: string[] = []
  let chapters: ChapterRecord[] = []
  for (const chapter of existing.chapters) {
    const replacement = incoming.get(chapter.id)
    if (replacement) {
      const next = overwrite(chapter, replacement)
      artifacts.chapterVersions.unshift(...versionsOfLostTexts(chapter, next, context))
      chapters.push(next)
      incoming.delete(chapter.id)
    } else if (imported.chapters.length > 0 && holdsNothing(chapter, existing, context)) {
      removedChapterIds.push(chapter.id)
    } else {
      chapters.push(chapter)
    }
  }
  for (const chapter of incoming.values()) chapters = insertIntoVolumeSection(chapters, chapter)
  return {
    ...artifacts,
    chapters,
    importedChapterIds: imported.chapters.map(({ id }) => finalId(id)),
    removedChapterIds,
  }
}
