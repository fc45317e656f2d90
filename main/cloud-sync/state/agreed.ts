// What the cloud and this machine last had in common. Against it a merge tells who has changed which field.
import { DELETED_PAYLOAD_HASH, hashPayload } from '@main/support/payload-hash'
import type { SqliteDatabase } from '@main/support/sqlite'
import { cellText } from '@main/workspace/rows/codec'
import { deleteRow, selectRow, statement, upsertRow } from '@main/workspace/rows/statements'
import type { WorkspaceCloudEntity } from '@shared/cloud-sync/entities'
import { isTeamExplicitFormalTextEntityType } from '@shared/cloud-sync/entity-types'
import { asRecord, isRecord, parseJson, type UnknownRecord } from '@shared/values'
import { buildWorkspaceCloudEntities } from '../entities/build'
import { holdsTeamText } from './binding'

const AGREED = { name: 'cloud_sync_agreed', key: ['project_id', 'entity_type', 'entity_id'] }
/** A longer text is kept as its hash: a merge only has to recognise it. */
const LONGEST_TEXT = 2000

type EntityId = Pick<WorkspaceCloudEntity, 'projectId' | 'entityType' | 'entityId'>

/** In the tables that say something of a record. */
export const rowKeyOf = ({ projectId, entityType, entityId }: EntityId) => ({
  project_id: projectId,
  entity_type: entityType,
  entity_id: entityId,
})

const mapFields = (payload: UnknownRecord, map: (value: unknown, field: string) => unknown) =>
  Object.fromEntries(Object.entries(payload).map(([field, value]) => [field, map(value, field)]))

const shortened = (value: unknown) =>
  typeof value === 'string' && value.length > LONGEST_TEXT ? { textHash: hashPayload(value) } : value

/**
 * Of a team's text only these are asked for again: what comes of a chapter is merged, the project's tells what was set, and
 * a volume's who has named it.
 */
const NOTED_TEAM_TEXTS: readonly string[] = ['chapter', 'project', 'outline_volume']

/** Notes what the cloud is known to hold now. A file is one thing. */
export function noteAgreedPayloads(
  db: SqliteDatabase,
  projectId: string,
  entities: readonly WorkspaceCloudEntity[],
): void {
  const isTeam = holdsTeamText(db, projectId)
  for (const { entityType, entityId, deleted, payload } of entities) {
    const isLeft = isTeam && !NOTED_TEAM_TEXTS.includes(entityType) && isTeamExplicitFormalTextEntityType(entityType)
    if (entityType === 'asset' || isLeft) continue
    const key = rowKeyOf({ projectId, entityType, entityId })
    if (deleted || !isRecord(payload)) deleteRow(db, AGREED, key)
    else upsertRow(db, AGREED, { ...key, payload_json: JSON.stringify(mapFields(payload, shortened)) })
  }
}

/** Of a team they may have been edited without a mark, and so do not show whether they are in step with the cloud. */
const UNMARKED_IN_TEAMS = ['outline_volume', 'visual_style_profile']

/** For a project that was synchronized before these notes were kept: its records that are in step with the cloud. */
export function noteAgreedOfOlderProject(db: SqliteDatabase, projectId: string): void {
  if (statement(db, 'SELECT 1 FROM cloud_sync_agreed WHERE project_id = ? LIMIT 1').get(projectId)) return
  const sql = `SELECT entity_type, entity_id FROM cloud_sync_entities
    WHERE project_id = ? AND dirty = 0 AND deleted = 0 AND last_remote_hash <> '' AND entity_type <> 'asset'`
  const rows = statement(db, sql).all(projectId)
  const isTeam = holdsTeamText(db, projectId)
  const records = rows
    .map((row) => ({ entityType: cellText(row.entity_type), entityId: cellText(row.entity_id) }))
    .filter(({ entityType }) => !isTeam || !UNMARKED_IN_TEAMS.includes(entityType))
  if (records.length > 0) noteAgreedPayloads(db, projectId, buildWorkspaceCloudEntities(db, projectId, { records }))
}

/** What the cloud's chapters are called. Of those that it has deleted, a draft here still knows what was agreed on. */
export function readTitlesOfTeam(db: SqliteDatabase, projectId: string) {
  const sql = `SELECT entity_id AS id, json_extract(payload_json, '$.title') AS title FROM cloud_sync_agreed
    JOIN cloud_sync_entities USING (project_id, entity_type, entity_id)
    WHERE project_id = ? AND entity_type = 'chapter' AND last_remote_hash <> ?`
  const rows = statement(db, sql).all(projectId, DELETED_PAYLOAD_HASH)
  return rows.map(({ id, title }) => ({ id: cellText(id), title: cellText(title) }))
}

/** Nothing when it is not known. A long text that none of `sides` still has reads as ''. */
export function readAgreedPayload(
  db: SqliteDatabase,
  entity: EntityId,
  sides: readonly unknown[],
): UnknownRecord | undefined {
  const agreed = parseJson(selectRow(db, AGREED, rowKeyOf(entity))?.payload_json)
  if (!isRecord(agreed)) return undefined
  return mapFields(agreed, (value, field) => {
    const { textHash } = asRecord(value)
    if (!textHash) return value
    return sides.map((side) => asRecord(side)[field]).find((text) => hashPayload(text ?? '') === textHash) ?? ''
  })
}
