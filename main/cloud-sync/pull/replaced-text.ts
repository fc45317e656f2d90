import type { SqliteDatabase } from '@main/support/sqlite'
import { keepChapterVersion, readStoredChapter } from '@main/workspace/chapters'
import { cellText } from '@main/workspace/rows/codec'
import { insertRow, selectRow } from '@main/workspace/rows/statements'
import { TABLES } from '@main/workspace/rows/tables'
import { conflictCopyTitle } from '@shared/chapters/conflict-copy'
import { payloadRecord, type WorkspaceCloudEntity } from '@shared/cloud-sync/entities'
import { getChapterCharacterCount } from '@shared/text/plain-text'
import { asText, nowIso, uniqueId } from '@shared/values'
import type { PagePatch } from '@shared/workspace/patch'
import { moveChapterBelongings } from '../entities/chapter-belongings'
import { createPagePatch } from './page-patch'

type Replacement = Pick<WorkspaceCloudEntity, 'entityType' | 'entityId' | 'payload' | 'deleted'>

/** For a chapter that is about to be deleted: its text, versions and documents live on in another one. */
function copyChapter(db: SqliteDatabase, projectId: string, chapterId: string, title: string) {
  const id = uniqueId('chapter')
  const row = selectRow(db, TABLES.chapters, { project_id: projectId, id: chapterId })
  insertRow(db, TABLES.chapters, { ...row, id, title })
  return [{ entityType: 'chapter', entityId: id }, ...moveChapterBelongings(db, projectId, chapterId, id)]
}

/** Documents have no versions: what was written here lives on beside the cloud's. */
function copyDocument(db: SqliteDatabase, projectId: string, entity: Replacement) {
  const row = selectRow(db, TABLES.chapterParallelDocuments, { project_id: projectId, id: entity.entityId })
  if (!row?.content || row.content === asText(payloadRecord(entity)?.content)) return []
  const id = uniqueId('parallel')
  insertRow(db, TABLES.chapterParallelDocuments, { ...row, id, title: conflictCopyTitle(cellText(row.title)) })
  return [{ entityType: 'chapter_parallel_document', entityId: id }]
}

/**
 * Where the cloud's text of a chapter is about to replace another one, that becomes a version. As a copy it is kept even
 * when it is the same, under a title that says so.
 */
export function keepReplacedTexts(
  db: SqliteDatabase,
  projectId: string,
  entities: readonly Replacement[],
  { asCopy = false } = {},
): PagePatch[] {
  const kept = entities.flatMap((entity) => {
    if (entity.entityType === 'chapter_parallel_document') return copyDocument(db, projectId, entity)
    if (entity.entityType !== 'chapter' || (entity.deleted && !asCopy)) return []
    const chapter = readStoredChapter(db, projectId, entity.entityId)
    if (!chapter) return []
    const title = asCopy ? conflictCopyTitle(chapter.title) : chapter.title
    if (entity.deleted) return copyChapter(db, projectId, chapter.id, title)
    const isSame = chapter.content === asText(payloadRecord(entity)?.content)
    if (getChapterCharacterCount(chapter.content) === 0 || (isSame && !asCopy)) return []
    return [{ entityType: 'chapter_version', entityId: keepChapterVersion(db, projectId, { ...chapter, title }) }]
  })
  if (kept.length === 0) return []
  const updatedAt = nowIso()
  const written = kept.map((record) => ({ op: 'upsert', ...record, updatedAt }) as const)
  const writtenBodies = kept.filter(({ entityType }) => entityType === 'chapter').map(({ entityId }) => entityId)
  return [createPagePatch(db, projectId, written, { writtenBodies })]
}
