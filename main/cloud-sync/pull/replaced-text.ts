import type { SqliteDatabase } from '@main/support/sqlite'
import { keepChapterVersion, readStoredChapter } from '@main/workspace/chapters'
import { cellText } from '@main/workspace/rows/codec'
import { insertRow, selectRow, statement, updateRow } from '@main/workspace/rows/statements'
import { TABLES } from '@main/workspace/rows/tables'
import { asHumanized } from '@shared/chapters/normalize'
import { isWritten, textOrPlan } from '@shared/chapters/plan-text'
import { payloadRecord, type WorkspaceCloudEntity } from '@shared/cloud-sync/entities'
import { getChapterCharacterCount } from '@shared/text/plain-text'
import { conflictCopyTitle } from '@shared/text/title-marks'
import { asText, nowIso, uniqueId } from '@shared/values'
import type { PagePatch } from '@shared/workspace/patch'
import { forgetPublication } from '../state/binding'
import { isDrama } from './episode-items'
import { createPagePatch } from './page-patch'

type Replacement = Pick<WorkspaceCloudEntity, 'entityType' | 'entityId' | 'payload' | 'deleted'>

/** Documents have no versions: what was written here lives on beside the cloud's. */
function copyDocument(db: SqliteDatabase, projectId: string, entity: Replacement) {
  const row = selectRow(db, TABLES.chapterParallelDocuments, { project_id: projectId, id: entity.entityId })
  if (!row?.content || row.content === asText(payloadRecord(entity)?.content)) return []
  const id = uniqueId('parallel')
  insertRow(db, TABLES.chapterParallelDocuments, { ...row, id, title: conflictCopyTitle(cellText(row.title)) })
  return [{ entityType: 'chapter_parallel_document', entityId: id }]
}

/**
 * Where the cloud's text of a chapter is about to replace another one, that becomes a version, as does its de-AI text. While
 * nobody has written the chapter, its plan is what it says. As a copy the manuscript is kept even when it is the same, under
 * a title that says so.
 */
export function keepReplacedTexts(
  db: SqliteDatabase,
  projectId: string,
  entities: readonly Replacement[],
  { asCopy = false } = {},
): PagePatch[] {
  const kept = entities.flatMap((entity) => {
    if (entity.entityType === 'chapter_parallel_document') return copyDocument(db, projectId, entity)
    if (entity.entityType !== 'chapter' || entity.deleted) return []
    const stored = readStoredChapter(db, projectId, entity.entityId)
    if (!stored) return []
    const chapter = asCopy ? { ...stored, title: conflictCopyTitle(stored.title) } : stored
    const next = payloadRecord(entity)
    const { humanizedContent } = stored
    const said = textOrPlan(stored)
    const stands = isWritten(stored) ? !asCopy && said === asText(next?.content) : said === asText(next?.summary)
    const isReplaced = said !== '' && !stands
    const isRewritten =
      getChapterCharacterCount(humanizedContent) > 0 && humanizedContent !== asText(next?.humanizedContent)
    return [...(isReplaced ? [chapter] : []), ...(isRewritten ? [asHumanized(chapter)] : [])].map((text) => ({
      entityType: 'chapter_version',
      entityId: keepChapterVersion(db, projectId, text),
    }))
  })
  if (kept.length === 0) return []
  const updatedAt = nowIso()
  const written = kept.map((record) => ({ op: 'upsert', ...record, updatedAt }) as const)
  return [createPagePatch(db, projectId, written)]
}

/**
 * Instead of deleting a chapter as the cloud has: it stays under a title that says so. It is the same chapter, since its
 * board on the canvas, its outline and its reviews know it by its id.
 */
export function keepDeletedChapters(db: SqliteDatabase, projectId: string, chapterIds: readonly string[]): PagePatch[] {
  const chapters = chapterIds
    .map((id) => selectRow(db, TABLES.chapters, { project_id: projectId, id }))
    .filter((row) => row !== undefined)
  if (chapters.length === 0) return []
  const updatedAt = nowIso()
  const isOfDrama = isDrama(db, projectId)
  const countEpisodes = statement(
    db,
    'SELECT count(*) AS count FROM chapters WHERE project_id = ? AND outline_item_id = ?',
  )
  const written = chapters.flatMap(({ id, title, outline_item_id: item }) => {
    const records = [{ table: TABLES.chapters, entityType: 'chapter', id }]
    // Every load of a drama gives an episode the title of its item.
    if (isOfDrama && countEpisodes.get(projectId, item)?.count === 1)
      records.push({ table: TABLES.outlineItems, entityType: 'outline_item', id: item })
    const copy = { project_id: projectId, title: conflictCopyTitle(cellText(title)) }
    return records
      .filter((record) => updateRow(db, record.table, { ...copy, id: record.id }))
      .map(
        (record) =>
          ({ op: 'upsert', entityType: record.entityType, entityId: cellText(record.id), updatedAt }) as const,
      )
  })
  forgetPublication(db, projectId, chapterIds)
  return [createPagePatch(db, projectId, written)]
}
