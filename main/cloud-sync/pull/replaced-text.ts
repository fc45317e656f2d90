import type { SqliteDatabase } from '@main/support/sqlite'
import { keepChapterVersion, readStoredChapter } from '@main/workspace/chapters'
import { cellText } from '@main/workspace/rows/codec'
import { insertRow, selectRow, statement, updateRow } from '@main/workspace/rows/statements'
import { TABLES } from '@main/workspace/rows/tables'
import { asHumanized } from '@shared/chapters/normalize'
import { isWritten, textOrPlan } from '@shared/chapters/plan-text'
import { payloadRecord, type WorkspaceCloudEntity } from '@shared/cloud-sync/entities'
import { isStandIn } from '@shared/stand-ins/texts'
import { getChapterCharacterCount } from '@shared/text/plain-text'
import { conflictCopyTitle } from '@shared/text/title-marks'
import { asText, nowIso, uniqueId } from '@shared/values'
import type { PagePatch } from '@shared/workspace/patch'
import { isDrama } from './episode-items'
import { createPagePatch } from './page-patch'

type Replacement = Pick<WorkspaceCloudEntity, 'entityType' | 'entityId' | 'payload' | 'deleted'>

function patchesOf(db: SqliteDatabase, projectId: string, kept: { entityType: string; entityId: string }[]) {
  const written = kept.map((record) => ({ op: 'upsert', ...record, updatedAt: nowIso() }) as const)
  return written.length > 0 ? [createPagePatch(db, projectId, written)] : []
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
 * Where the cloud's text of a chapter is about to replace another one, that becomes a version, as does its de-AI text, and the
 * plot of an episode, without a text that stays. While nobody has written the chapter, its plan is what it says. As a copy the
 * manuscript is kept even when it is the same, under a title that says so.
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
    const named = asCopy ? { ...stored, title: conflictCopyTitle(stored.title) } : stored
    const next = payloadRecord(entity)
    const { humanizedContent } = stored
    const said = textOrPlan(stored)
    const hasPlot = stored.summary === next?.summary || isStandIn(stored.summary) || !isDrama(db, projectId)
    const hasText = isWritten(stored) && !asCopy && said === next?.content
    const stands = isWritten(stored) ? hasText && hasPlot : said === next?.summary
    const chapter = hasText ? { ...stored, content: '' } : named
    const isReplaced = said !== '' && !stands
    const isRewritten =
      getChapterCharacterCount(humanizedContent) > 0 && humanizedContent !== asText(next?.humanizedContent)
    return [...(isReplaced ? [chapter] : []), ...(isRewritten ? [asHumanized(chapter)] : [])].map((text) => ({
      entityType: 'chapter_version',
      entityId: keepChapterVersion(db, projectId, text),
    }))
  })
  return patchesOf(db, projectId, kept)
}

/**
 * Instead of deleting a chapter as the cloud has: it stays under a title that says so. It is the same chapter, since its
 * board on the canvas, its outline and its reviews know it by its id.
 */
export function keepDeletedChapters(db: SqliteDatabase, projectId: string, chapterIds: readonly string[]): PagePatch[] {
  const tellers = statement(db, 'SELECT id FROM chapters WHERE project_id = ? AND outline_item_id = ?')
  const kept = chapterIds.flatMap((entityId) => {
    const row = selectRow(db, TABLES.chapters, { project_id: projectId, id: entityId })
    if (!row) return []
    const [title, itemId] = [conflictCopyTitle(cellText(row.title)), cellText(row.outline_item_id)]
    updateRow(db, TABLES.chapters, { project_id: projectId, id: entityId, title })
    // Every load of a drama gives an episode the title of its item.
    const isItems = isDrama(db, projectId) && tellers.all(projectId, itemId).length === 1
    const isNamed = isItems && updateRow(db, TABLES.outlineItems, { project_id: projectId, id: itemId, title })
    return [{ entityType: 'chapter', entityId }, ...(isNamed ? [{ entityType: 'outline_item', entityId: itemId }] : [])]
  })
  return patchesOf(db, projectId, kept)
}
