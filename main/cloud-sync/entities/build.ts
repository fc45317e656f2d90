// The records of a project in the form that the cloud knows. They are read from the database: write what pages have
// published first. Each record costs the hash of its text, so ask for no more than is needed.
import type { SqliteDatabase } from '@main/support/sqlite'
import { cellText, type Row } from '@main/workspace/rows/codec'
import { statement } from '@main/workspace/rows/statements'
import { payloadRecord, type WorkspaceCloudEntity } from '@shared/cloud-sync/entities'
import { entityKey } from '@shared/cloud-sync/entity-types'
import type { WorkspaceAssetCandidate } from '@shared/cloud-sync/wire'
import { isIncompleteScriptSplitDocument } from '@shared/storyboard/unfinished'
import { asText, groupBy, isOneOf, uniqueBy } from '@shared/values'
import {
  type ImageEntityRef,
  listWorkspaceAssetCandidates,
  listWorkspaceImageAssetCandidatesForEntity,
  workspaceImageAssetKinds,
} from '../files/candidates'
import { assetEntityPayload, readCloudAssetRecord } from '../files/records'
import { toDeletedEntity, toEntity } from './model'
import { readStoredRecords } from './stored-records'

export interface EntityRef {
  entityType: string
  entityId: string
}

/** All records, those of some types, or single ones. */
export type WantedEntities = { types: readonly string[] } | { records: readonly EntityRef[] }

type Wanted = ReadonlyMap<string, readonly string[] | undefined> | undefined

const isWanted = (wanted: Wanted, { entityType, entityId }: EntityRef) =>
  !wanted || (wanted.has(entityType) && (wanted.get(entityType)?.includes(entityId) ?? true))

function wantedByType(wanted: WantedEntities | undefined): Wanted {
  if (!wanted) return undefined
  if ('types' in wanted) return new Map(wanted.types.map((type) => [type, undefined]))
  const groups = groupBy(wanted.records, ({ entityType }) => entityType)
  return new Map([...groups].map(([type, records]) => [type, [...new Set(records.map(({ entityId }) => entityId))]]))
}

/** The `asset` entities of the files that the cloud has: one for each path, whoever lists it. */
function assetEntitiesOf(
  db: SqliteDatabase,
  projectId: string,
  candidates: readonly WorkspaceAssetCandidate[],
): WorkspaceCloudEntity[] {
  return uniqueBy(candidates, ({ localPath }) => localPath).flatMap(({ localPath }) => {
    const record = readCloudAssetRecord(db, projectId, localPath)
    if (!record?.assetId || !record.sha256) return []
    const { id: entityId, updatedAt } = record
    return [toEntity({ projectId, entityType: 'asset', entityId, payload: assetEntityPayload(record), updatedAt })]
  })
}

/** Every type, the story state and the files that have been uploaded included. */
export function buildWorkspaceCloudEntities(
  db: SqliteDatabase,
  projectId: string,
  wanted?: WantedEntities,
): WorkspaceCloudEntity[] {
  const byType = wantedByType(wanted)
  const records = readStoredRecords(db, projectId, byType).map((record) => toEntity({ projectId, ...record }))
  if (byType && !byType.has('asset')) return records
  const assets = assetEntitiesOf(db, projectId, listWorkspaceAssetCandidates(db, projectId))
  return [...records, ...assets.filter((asset) => isWanted(byType, asset))]
}

/** A deletion that waits to be sent, from its row of the sync state. */
function tombstoneOf(projectId: string, row: Row): WorkspaceCloudEntity {
  const [entityType, entityId] = [cellText(row.entity_type), cellText(row.entity_id)]
  const hash = row.deleted ? cellText(row.payload_hash) : ''
  const tombstone = toDeletedEntity(
    { projectId, entityType, entityId, updatedAt: cellText(row.updated_at) },
    hash || undefined,
  )
  const isExplicit = !row.deleted || row.deletion_intent === 'explicit-user-action'
  return isExplicit ? tombstone : { ...tombstone, deleteIntent: undefined }
}

/** A split that is still being written stays here. */
export function filterPublishableWorkspaceEntities(entities: readonly WorkspaceCloudEntity[]): WorkspaceCloudEntity[] {
  return entities.filter(
    (entity) =>
      entity.deleted ||
      entity.entityType !== 'chapter_parallel_document' ||
      !isIncompleteScriptSplitDocument(asText(payloadRecord(entity)?.content)),
  )
}

/** With the deletions that wait to be sent at the end. */
export function buildWorkspaceCloudEntitiesForPush(
  db: SqliteDatabase,
  projectId: string,
  wanted?: WantedEntities,
): WorkspaceCloudEntity[] {
  const byType = wantedByType(wanted)
  const entities = buildWorkspaceCloudEntities(db, projectId, wanted)
  const built = new Set(entities.map(entityKey))
  // A document that was emptied is no record any more, although its row stays.
  const deletions = statement(
    db,
    `SELECT * FROM cloud_sync_entities WHERE project_id = ? AND dirty = 1
      AND (deleted = 1 OR (entity_type = 'workflow_document' AND last_remote_hash <> ''))`,
  )
    .all(projectId)
    .map((row) => tombstoneOf(projectId, row))
    .filter((tombstone) => isWanted(byType, tombstone) && !built.has(entityKey(tombstone)))
  return [...filterPublishableWorkspaceEntities(entities), ...deletions]
}

/** What the publication of one record's pictures needs: the record, its uploaded files and those deleted since. */
export function buildWorkspaceCloudImageEntitiesForEntity(
  db: SqliteDatabase,
  projectId: string,
  entity: ImageEntityRef,
): WorkspaceCloudEntity[] {
  const record = buildWorkspaceCloudEntities(db, projectId, { records: [entity] })
  const assets = assetEntitiesOf(db, projectId, listWorkspaceImageAssetCandidatesForEntity(db, projectId, entity))
  const active = new Set(assets.map(({ entityId }) => entityId))
  const kinds = workspaceImageAssetKinds(entity.entityType)
  const deletions = statement(
    db,
    `SELECT entity.*, asset.kind FROM cloud_sync_entities AS entity JOIN cloud_sync_assets AS asset
      ON asset.project_id = entity.project_id AND asset.asset_entity_id = entity.entity_id
      WHERE entity.project_id = ? AND entity_type = 'asset' AND dirty = 1 AND deleted = 1 AND asset.entity_id = ?`,
  )
    .all(projectId, entity.entityId)
    .filter((row) => isOneOf(row.kind, kinds) && !active.has(cellText(row.entity_id)))
  return [...record, ...assets, ...deletions.map((row) => tombstoneOf(projectId, row))]
}
