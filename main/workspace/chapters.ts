import type { SqliteDatabase } from '@main/support/sqlite'
import type { StoredChapter } from '@shared/channels/workspace'
import { underHeadingOf } from '@shared/chapters/heading'
import { createChapterVersion } from '@shared/chapters/normalize'
import {
  editsBetween,
  isOfText,
  lengthInMark,
  type Renamed,
  renamer,
  type SourceMark,
  sourceMarkOfBody,
} from '@shared/chapters/source-mark'
import type { ChapterVersionRecord } from '@shared/chapters/types'
import { followerOfNames } from '@shared/humanize/present-names'
import { normalizeChapterAssetAssociationOverrides } from '@shared/images/associations'
import type { ChapterAssetAssociationOverrides } from '@shared/images/types'
import { textFingerprint } from '@shared/text/fingerprint'
import { getPlainTextFromEditorContent } from '@shared/text/plain-text'
import { conflictCopyTitle } from '@shared/text/title-marks'
import { cachedFor, parseJson } from '@shared/values'
import { readRenamed } from './cast'
import { chapterCodec, chapterVersionCodec, parallelDocumentCodec } from './rows/chapters'
import { cellText, type Row } from './rows/codec'
import { insertRow, selectRow, statement, updateRow, upsertRow } from './rows/statements'
import { TABLES } from './rows/tables'

/** The second copy of a chapter's asset overrides, which readers take first. */
export const CHAPTER_ASSOCIATIONS = { name: 'chapter_asset_associations', key: ['project_id', 'chapter_id'] }

/** In SQL, whether a chapter is one of `chaptersOfBook`. */
export const IS_OF_BOOK = `instr(title, '${conflictCopyTitle('')}') = 0`

export function readStoredChapter(db: SqliteDatabase, projectId: string, chapterId: string): StoredChapter | undefined {
  const row = selectRow(db, TABLES.chapters, { project_id: projectId, id: chapterId })
  if (!row) return undefined
  const { id, title, summary, summarySource, status, wordTarget, ...texts } = chapterCodec.fromRow(row)
  const { content, humanizedContent, humanizedFrom } = texts
  return { id, title, summary, summarySource, status, wordTarget, content, humanizedContent, humanizedFrom }
}

export function readStoredChapterBody(db: SqliteDatabase, projectId: string, chapterId: string): string | undefined {
  return readStoredChapter(db, projectId, chapterId)?.content
}

/** By the fingerprint of the body: a book is asked for again and again, and everybody waits meanwhile. */
const marks = new Map<string, SourceMark>()

function markOf(body: unknown): SourceMark {
  const content = cellText(body)
  const key = textFingerprint(content)
  const mark = marks.get(key) ?? sourceMarkOfBody(content)
  marks.set(key, mark)
  return mark
}

/** The names that only one of two lists has, or has with others. */
const differingNames = cachedFor((before: Renamed) =>
  cachedFor((now: Renamed) => {
    const [held, known] = [before, now].map((list) => new Set(list.map(String)))
    return [...before, ...now]
      .filter((one) => !held!.has(String(one)) || !known!.has(String(one)))
      .map(([name]) => name)
  }),
)

/** Likewise, for texts that have changed: whether in more than names. `same` is the verdict on one that has not. */
export function judgedOnce<Source, Verdict>(
  markIn: (source: Source) => SourceMark,
  same: Verdict,
  judge: (source: Source, content: string, renamed: Renamed) => Verdict,
) {
  const verdicts = new Map<string, { renamed: Renamed; verdict: Verdict }>()
  return (source: Source, body: unknown, renamed: Renamed = []): Verdict => {
    const [mark, present] = [markIn(source), markOf(body)]
    if (!mark || mark === present) return same
    const content = cellText(body)
    const key = `${mark}|${present}`
    const known = verdicts.get(key)
    // Another name of somebody who isn't there changes nothing, and a long book has many chapters.
    const isKnown = known && !differingNames(known.renamed)(renamed).some((name) => content.includes(name))
    const verdict = isKnown ? known.verdict : judge(source, content, renamed)
    verdicts.set(key, { renamed, verdict })
    return verdict
  }
}

/** `isOfText` for a stored body. */
export const isOfBody = judgedOnce(
  (mark: SourceMark) => mark,
  true,
  (mark, content, renamed) => isOfText(mark, getPlainTextFromEditorContent(content), renamed),
)

/** What it tells otherwise since, whatever people are called by now: see `editsBetween`. */
export const editsSince = judgedOnce<unknown, string[] | undefined>(markOf, [], (before, content, renamed) => {
  const present = renamer(renamed)
  const textOf = (body: string) => getPlainTextFromEditorContent(present(body))
  return editsBetween(textOf(cellText(before)), textOf(content))
})

const asItIs = (version: string) => version

const followerOf = judgedOnce<unknown, typeof asItIs | undefined>(markOf, asItIs, (from, content, renamed) =>
  followerOfNames(getPlainTextFromEditorContent(from), getPlainTextFromEditorContent(content), renamed),
)

/** The de-AI version with the names of today. Empty where its chapter says something else by now. */
export function presentHumanized({ content, humanized_content, humanized_from: from }: Row, renamed: Renamed): string {
  const follow = from ? followerOf(from, content, renamed) : asItIs
  return follow?.(cellText(humanized_content)) ?? ''
}

const MOST_ADDED = 0.1

/** Whether the chapter has grown since: its older de-AI version would leave a part of the story out. */
export const hasOutgrown = ({ content, humanized_from: from }: Row): boolean =>
  !!from && lengthInMark(markOf(content)) > lengthInMark(markOf(from)) * (1 + MOST_ADDED)

/** Called after the chapter was written: a trigger takes every new de-AI version for one of the present text. */
export function writeHumanizedSource(db: SqliteDatabase, { project_id, id, humanized_from }: Row): void {
  if (humanized_from) updateRow(db, TABLES.chapters, { project_id, id, humanized_from })
}

/**
 * A trigger takes every new de-AI version for one of the present text. One that returns from the history is still of the text
 * that it was made from.
 */
export function keepHumanizedSource(db: SqliteDatabase, projectId: string, chapterId: string): void {
  const sql = `UPDATE chapters SET humanized_from = version.extra_json ->> 'sourceMark' FROM chapter_versions AS version
    WHERE chapters.project_id = ? AND chapters.id = ? AND version.project_id = chapters.project_id
      AND chapter_id = chapters.id AND version.content = humanized_content AND version.extra_json ->> 'sourceMark' <> ''`
  statement(db, sql).run(projectId, chapterId)
}

/** The de-AI version as long as it says what the author has written, and else the author's own text. */
export function readNewestText(db: SqliteDatabase, projectId: string, chapterId: string): string | undefined {
  const row = selectRow(db, TABLES.chapters, { project_id: projectId, id: chapterId })
  if (!row) return undefined
  const version = row.humanized_content && presentHumanized(row, readRenamed(db, projectId))
  return version ? underHeadingOf(cellText(row.content), version) : cellText(row.content)
}

export function readStoredDocumentBody(db: SqliteDatabase, projectId: string, documentId: string): string | undefined {
  const row = selectRow(db, TABLES.chapterParallelDocuments, { project_id: projectId, id: documentId })
  return row && parallelDocumentCodec.fromRow(row).content
}

export function readStoredChapterVersion(
  db: SqliteDatabase,
  projectId: string,
  versionId: string,
): ChapterVersionRecord | undefined {
  const row = selectRow(db, TABLES.chapterVersions, { project_id: projectId, id: versionId })
  return row && chapterVersionCodec.fromRow(row)
}

/** Saves a chapter as it is stored as one of its versions, and answers the version's id. */
export function keepChapterVersion(db: SqliteDatabase, projectId: string, chapter: StoredChapter): string {
  const version = createChapterVersion(chapter)
  insertRow(db, TABLES.chapterVersions, { ...chapterVersionCodec.toRow(version), project_id: projectId })
  return version.id
}

export function readChapterAssociations(
  db: SqliteDatabase,
  projectId: string,
  chapterId: string,
): ChapterAssetAssociationOverrides | undefined {
  const row = selectRow(db, TABLES.chapters, { project_id: projectId, id: chapterId })
  const copy = selectRow(db, CHAPTER_ASSOCIATIONS, { project_id: projectId, chapter_id: chapterId })
  const stored = copy?.overrides_json ?? row?.asset_association_overrides_json
  return row && normalizeChapterAssetAssociationOverrides(parseJson(stored))
}

/** Copies the overrides of a chapter row that has just been written. */
export function writeChapterAssociations(db: SqliteDatabase, chapter: Row, updatedAt: string): void {
  upsertRow(db, CHAPTER_ASSOCIATIONS, {
    project_id: chapter.project_id,
    chapter_id: chapter.id,
    overrides_json: chapter.asset_association_overrides_json,
    updated_at: updatedAt,
  })
}
