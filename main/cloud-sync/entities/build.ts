// The records of a project in the form that the cloud knows. They are read from the database: write what pages have
// published first. Each record costs the hash of its text, so ask for no more than is needed.
import type { SqliteDatabase } from '@main/support/sqlite'
import { payloadRecord, type WorkspaceCloudEntity } from '@shared/cloud-sync/entities'
import type { EntityTarget } from '@shared/cloud-sync/entity-types'
import { isIncompleteScriptSplitDocument } from '@shared/storyboard/unfinished'
import { asText, groupBy } from '@shared/values'
import { listWorkspaceAssetCandidates } from '../files/candidates'
import { assetEntityPayload, readCloudAssetRecord } from '../files/records'
import { toEntity } from './model'
import { readStoredRecords } from './stored-records'

/** All records, those of some types, or single ones. */
type WantedEntities = { types: readonly string[] } | { records: readonly EntityTarget[] }

type Wanted = ReadonlyMap<string, readonly string[] | undefined> | undefined

const isWanted = (wanted: Wanted, { entityType, entityId }: EntityTarget) =>
  !wanted || (wanted.has(entityType) && (wanted.get(entityType)?.includes(entityId) ?? true))

function wantedByType(wanted: WantedEntities | undefined): Wanted {
  if (!wanted) return undefined
  if ('types' in wanted) return new Map(wanted.types.map((type) => [type, undefined]))
  const groups = groupBy(wanted.records, ({ entityType }) => entityType)
  return new Map([...groups].map(([type, records]) => [type, [...new Set(records.map(({ entityId }) => entityId))]]))
}

/** The files that the cloud has: one record for each path, whoever lists it. */
function buildUploadedFiles(db: SqliteDatabase, projectId: string, wanted: Wanted): WorkspaceCloudEntity[] {
  const paths = new Set(listWorkspaceAssetCandidates(db, projectId).map(({ localPath }) => localPath))
  return [...paths].flatMap((localPath) => {
    const record = readCloudAssetRecord(db, projectId, localPath)
    if (!record?.assetId || !record.sha256) return []
    const entity = { entityType: 'asset', entityId: record.id, updatedAt: record.updatedAt }
    return isWanted(wanted, entity) ? [toEntity({ projectId, ...entity, payload: assetEntityPayload(record) })] : []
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
  return [...records, ...buildUploadedFiles(db, projectId, byType)]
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
