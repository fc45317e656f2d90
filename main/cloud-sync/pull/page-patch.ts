// What a pull has written, as the pages take it in: the records as they are stored now.
import type { SqliteDatabase } from '@main/support/sqlite'
import { CHAPTER_ASSOCIATIONS, readStoredChapterBody } from '@main/workspace/chapters'
import { selectRow } from '@main/workspace/rows/statements'
import { readListOrder } from '@main/workspace/written-records'
import type { WorkspaceEntityChange } from '@shared/cloud-sync/entities'
import { entityKey } from '@shared/cloud-sync/entity-types'
import { getChapterCharacterCount } from '@shared/text/plain-text'
import { groupBy, parseJson, type UnknownRecord } from '@shared/values'
import { listOfEntityType, type PagePatch, type PatchedRecord } from '@shared/workspace/patch'
import { readStoredRecords } from '../entities/stored-records'
import { isRowEntityType, WORKSPACE_ENTITY_SQLITE_TABLE } from '../entities/tables'

type Written = Pick<WorkspaceEntityChange, 'op' | 'entityType' | 'entityId' | 'updatedAt'>

const withoutText = ({ content: _, ...rest }: UnknownRecord) => rest

/** The text of a chapter can be long, and most pages do not show it. */
function forPages(
  db: SqliteDatabase,
  projectId: string,
  { entityType, entityId }: Written,
  payload: UnknownRecord,
): object {
  if (entityType === 'chapter') return withoutText(payload)
  if (entityType !== 'chapter_asset_association') return payload
  // The cloud's form does not say what of it lies on this machine.
  const row = selectRow(db, CHAPTER_ASSOCIATIONS, { project_id: projectId, chapter_id: entityId })
  return { ...payload, overrides: parseJson(row?.overrides_json) }
}

/** `sortedTypes` are those whose whole list has got another order. */
export function createPagePatch(
  db: SqliteDatabase,
  projectId: string,
  written: readonly Written[],
  { writtenBodies = [], sortedTypes = [] }: { writtenBodies?: readonly string[]; sortedTypes?: readonly string[] } = {},
): PagePatch {
  const upserts = groupBy(
    written.filter(({ op }) => op === 'upsert'),
    ({ entityType }) => entityType,
  )
  const wanted = new Map([...upserts].map(([type, changes]) => [type, changes.map(({ entityId }) => entityId)]))
  const stored = new Map(readStoredRecords(db, projectId, wanted).map((record) => [entityKey(record), record.payload]))
  const changes = written.flatMap((change): PatchedRecord[] => {
    const { op, entityType, entityId, updatedAt } = change
    if (op === 'delete') return [{ op, entityType, entityId, updatedAt }]
    const payload = stored.get(entityKey(change))
    return payload ? [{ op, entityType, entityId, payload: forPages(db, projectId, change, payload), updatedAt }] : []
  })
  const listOrder = new Map<string, string[]>()
  for (const type of new Set([...upserts.keys(), ...sortedTypes])) {
    const list = listOfEntityType(type)
    if (list && isRowEntityType(type))
      listOrder.set(list, readListOrder(db, WORKSPACE_ENTITY_SQLITE_TABLE[type].table, projectId))
  }
  const counts = writtenBodies.map((id) => [
    id,
    getChapterCharacterCount(readStoredChapterBody(db, projectId, id) ?? ''),
  ])
  return { projectId, changes, listOrder: Object.fromEntries(listOrder), writtenBodies: Object.fromEntries(counts) }
}
