import type { SqliteDatabase } from '@main/support/sqlite'
import type { StoredChapter } from '@shared/channels/workspace'
import type { ChapterVersionRecord } from '@shared/chapters/types'
import { chapterCodec, chapterVersionCodec } from './rows/chapters'
import type { Row } from './rows/codec'
import { selectRow, upsertRow } from './rows/statements'
import { TABLES } from './rows/tables'

/** The second copy of a chapter's asset overrides, which readers take first. */
export const CHAPTER_ASSOCIATIONS = { name: 'chapter_asset_associations', key: ['project_id', 'chapter_id'] }

export function readStoredChapter(db: SqliteDatabase, projectId: string, chapterId: string): StoredChapter | undefined {
  const row = selectRow(db, TABLES.chapters, { project_id: projectId, id: chapterId })
  if (!row) return undefined
  const { id, title, summary, status, wordTarget, content, humanizedContent } = chapterCodec.fromRow(row)
  return { id, title, summary, status, wordTarget, content, humanizedContent }
}

export function readStoredChapterBody(db: SqliteDatabase, projectId: string, chapterId: string): string | undefined {
  return readStoredChapter(db, projectId, chapterId)?.content
}

export function readStoredChapterVersion(
  db: SqliteDatabase,
  projectId: string,
  versionId: string,
): ChapterVersionRecord | undefined {
  const row = selectRow(db, TABLES.chapterVersions, { project_id: projectId, id: versionId })
  return row && chapterVersionCodec.fromRow(row)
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
