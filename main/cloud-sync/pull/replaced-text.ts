import type { SqliteDatabase } from '@main/support/sqlite'
import { keepChapterVersion, readStoredChapter } from '@main/workspace/chapters'
import { payloadRecord, type WorkspaceCloudEntity } from '@shared/cloud-sync/entities'
import { getChapterCharacterCount } from '@shared/text/plain-text'
import { asText, nowIso } from '@shared/values'
import type { PagePatch } from '@shared/workspace/patch'
import { createPagePatch } from './page-patch'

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
  const versions = entities.flatMap((entity) => {
    if (entity.entityType !== 'chapter' || entity.deleted) return []
    const chapter = readStoredChapter(db, projectId, entity.entityId)
    const isSame = chapter?.content === asText(payloadRecord(entity)?.content)
    if (!chapter || getChapterCharacterCount(chapter.content) === 0 || (isSame && !asCopy)) return []
    const title = asCopy ? `${chapter.title}（冲突副本）` : chapter.title
    const entityId = keepChapterVersion(db, projectId, { ...chapter, title })
    return [{ op: 'upsert', entityType: 'chapter_version', entityId, updatedAt: nowIso() } as const]
  })
  return versions.length > 0 ? [createPagePatch(db, projectId, versions)] : []
}
