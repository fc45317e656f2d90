import type { SqliteDatabase } from '@main/support/sqlite'
import { keepChapterVersion, readStoredChapter } from '@main/workspace/chapters'
import { insertRow, selectRow } from '@main/workspace/rows/statements'
import { TABLES } from '@main/workspace/rows/tables'
import { payloadRecord, type WorkspaceCloudEntity } from '@shared/cloud-sync/entities'
import { getChapterCharacterCount } from '@shared/text/plain-text'
import { asText, nowIso, uniqueId } from '@shared/values'
import type { PagePatch } from '@shared/workspace/patch'
import { createPagePatch } from './page-patch'

/** A deleted chapter takes its versions with it, so a copy of its text has to be a chapter itself. */
function copyChapter(db: SqliteDatabase, projectId: string, chapterId: string, title: string): string {
  const id = uniqueId('chapter')
  insertRow(db, TABLES.chapters, {
    ...selectRow(db, TABLES.chapters, { project_id: projectId, id: chapterId }),
    id,
    title,
  })
  return id
}

/**
 * Where the cloud's text of a chapter is about to replace another one, that becomes a version. As a copy it is kept even
 * when it is the same, under a title that says so.
 */
export function keepReplacedTexts(
  db: SqliteDatabase,
  projectId: string,
  entities: readonly Pick<WorkspaceCloudEntity, 'entityType' | 'entityId' | 'payload' | 'deleted'>[],
  { asCopy = false } = {},
): PagePatch[] {
  const copies = entities.flatMap((entity) => {
    if (entity.entityType !== 'chapter' || (entity.deleted && !asCopy)) return []
    const chapter = readStoredChapter(db, projectId, entity.entityId)
    const isSame = chapter?.content === asText(payloadRecord(entity)?.content)
    if (!chapter || getChapterCharacterCount(chapter.content) === 0 || (isSame && !asCopy)) return []
    const title = asCopy ? `${chapter.title}（冲突副本）` : chapter.title
    const [entityType, entityId] = entity.deleted
      ? (['chapter', copyChapter(db, projectId, chapter.id, title)] as const)
      : (['chapter_version', keepChapterVersion(db, projectId, { ...chapter, title })] as const)
    return [{ op: 'upsert', entityType, entityId, updatedAt: nowIso() } as const]
  })
  const writtenBodies = copies.filter(({ entityType }) => entityType === 'chapter').map(({ entityId }) => entityId)
  return copies.length > 0 ? [createPagePatch(db, projectId, copies, { writtenBodies })] : []
}
