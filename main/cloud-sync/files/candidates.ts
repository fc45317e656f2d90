// The files of a project that travel, and how far they have come.
import { existsSync } from 'node:fs'
import { posix } from 'node:path'
import { sha256Of } from '@main/support/file-digests'
import type { SqliteDatabase } from '@main/support/sqlite'
import { statement } from '@main/workspace/rows/statements'
import { referenceOriginalPath } from '@shared/cloud-sync/asset-paths'
import type { WorkspaceEntityChange } from '@shared/cloud-sync/entities'
import { entityKey } from '@shared/cloud-sync/entity-types'
import type { WorkspaceCloudAssetIntegrityIssue } from '@shared/cloud-sync/outcomes'
import type { WorkspaceAssetCandidate } from '@shared/cloud-sync/wire'
import { FILE_FIELDS, filesNamedBy } from '@shared/images/file-fields'
import { slashedPath } from '@shared/images/references'
import type { ImageEntityType } from '@shared/images/types'
import { asList, asText, type UnknownRecord, uniqueBy } from '@shared/values'
import { readStoredRecords, type StoredRecord } from '../entities/stored-records'
import { holdsTeamText } from '../state/binding'
import { dataFilePathFromRelative } from './paths'
import { isCompleteCloudAssetRecord, readCloudAssetRecord } from './records'

export interface ImageEntityRef {
  entityType: ImageEntityType
  entityId: string
}

/** The same four values give the same id on every machine. */
export function cloudAssetIdFor({ projectId, kind, localPath, entityId }: Omit<WorkspaceAssetCandidate, 'id'>): string {
  const digest = sha256Of([projectId, kind, localPath, entityId].join('\0'))
  return `asset-${digest.slice(0, 40)}`
}

interface ListedAsset extends WorkspaceAssetCandidate {
  /** The type of the record that must wait for the file. Without its pictures or voices it says too little. */
  awaitedBy: string
}

/** The texts of the chosen reference works. */
const originalsOf = ({ selectedReferenceWorkIds }: UnknownRecord) =>
  asList(selectedReferenceWorkIds).map((workId) => ({
    kind: 'reference-original' as const,
    localPath: referenceOriginalPath(asText(workId)),
    entityId: asText(workId),
    awaitedBy: 'reference_work',
  }))

function picturesOf({ entityType, entityId, payload }: StoredRecord) {
  return filesNamedBy(entityType, payload).flatMap(({ path, field: { kind, owner }, entry }) => {
    const localPath = slashedPath(path)
    // A cover may be a gradient, and an image a data URL.
    if (!kind || !localPath.startsWith('assets/')) return []
    const isAwaited = kind !== 'visual-style-image' || localPath.includes('/episodes/')
    const ownerId = owner === 'entry' ? asText(entry.id) : (owner ?? entityId)
    return { kind, localPath, entityId: ownerId, awaitedBy: isAwaited ? entityType : '' }
  })
}

function assetsOf(projectId: string, record: StoredRecord): ListedAsset[] {
  const originals = record.entityType === 'project' ? originalsOf(record.payload) : []
  return [...picturesOf(record), ...originals].map(({ awaitedBy, ...asset }) => {
    const file = { projectId, ...asset }
    return { id: cloudAssetIdFor(file), ...file, awaitedBy }
  })
}

/** Whether it lists a file that lies outside the folder of all assets. */
export const leavesAssets = (record: StoredRecord): boolean =>
  assetsOf('', record).some(
    ({ kind, localPath }) => kind !== 'reference-original' && !posix.normalize(localPath).startsWith('assets/'),
  )

/**
 * A team gets the texts of the reference works that came with the project. One that is chosen later may be a book that its
 * author shows to nobody.
 */
function createKeptTextCheck(db: SqliteDatabase, projectId: string) {
  const isTeams = holdsTeamText(db, projectId)
  const known = statement(
    db,
    `SELECT 1 FROM cloud_sync_entities WHERE project_id = ? AND entity_type = 'reference_work' AND entity_id = ?
      AND last_remote_hash <> ''`,
  )
  return ({ kind, entityId }: ListedAsset) =>
    isTeams && kind === 'reference-original' && !known.get(projectId, entityId)
}

function listAssets(db: SqliteDatabase, projectId: string, entity?: ImageEntityRef): ListedAsset[] {
  const wanted = entity
    ? new Map([[entity.entityType as string, [entity.entityId]]])
    : new Map(Object.keys(FILE_FIELDS).map((type) => [type, undefined]))
  const listed = readStoredRecords(db, projectId, wanted).flatMap((record) => assetsOf(projectId, record))
  if (entity) return uniqueBy(listed, ({ id }) => id).filter(({ kind }) => kind !== 'character-audio')
  const staysHere = createKeptTextCheck(db, projectId)
  return uniqueBy(listed, ({ id }) => id).filter((asset) => !staysHere(asset))
}

const withoutWaiting = ({ awaitedBy, ...candidate }: ListedAsset): WorkspaceAssetCandidate => candidate

/** One path can stand there more than once: as an avatar and as a picture, or in two scenes. */
export const listWorkspaceAssetCandidates = (db: SqliteDatabase, projectId: string): WorkspaceAssetCandidate[] =>
  listAssets(db, projectId).map(withoutWaiting)

/** Without the voices of a character. */
export const listWorkspaceImageAssetCandidatesForEntity = (
  db: SqliteDatabase,
  projectId: string,
  entity: ImageEntityRef,
): WorkspaceAssetCandidate[] => listAssets(db, projectId, entity).map(withoutWaiting)

/** For `localFileExists`. */
export const dataFileExists = (dataDirectory: string) => (localPath: string) => {
  try {
    return existsSync(dataFilePathFromRelative(dataDirectory, localPath))
  } catch {
    return false
  }
}

/** Many works of the library have no text of their own. Nothing must wait for it, and nobody could supply it. */
export const isOptionalFile = (kind: string): boolean => kind === 'reference-original'

export function collectWorkspaceCloudAssetIntegrityIssues(
  db: SqliteDatabase,
  projectId: string,
  options: { localFileExists: (localPath: string) => boolean; entity?: ImageEntityRef },
): WorkspaceCloudAssetIntegrityIssue[] {
  return listAssets(db, projectId, options.entity).flatMap(({ kind, localPath, entityId, awaitedBy }) => {
    const record = readCloudAssetRecord(db, projectId, localPath)
    if (isCompleteCloudAssetRecord(record)) return []
    const localFileExists = options.localFileExists(localPath)
    const reason = !localFileExists ? 'source-missing' : record ? 'cloud-record-invalid' : 'cloud-record-missing'
    const entityType = !localFileExists && isOptionalFile(kind) ? '' : awaitedBy
    return [{ projectId, entityType, entityId, kind, localPath, reason, localFileExists }]
  })
}

/** Holds back the records whose files the cloud does not have. Deletions and the files themselves always go. */
export function filterAutomaticWorkspacePatchesByAssetIntegrity(
  changes: readonly WorkspaceEntityChange[],
  issues: readonly WorkspaceCloudAssetIntegrityIssue[],
): WorkspaceEntityChange[] {
  const blocked = new Set(issues.filter(({ entityType, entityId }) => entityType && entityId).map(entityKey))
  return changes.filter(
    (change) => change.op === 'delete' || change.entityType === 'asset' || !blocked.has(entityKey(change)),
  )
}

export function formatWorkspaceCloudAssetIntegrityError(issues: readonly WorkspaceCloudAssetIntegrityIssue[]): string {
  const missing = issues.filter(({ reason }) => reason === 'source-missing').length
  const recoverable = issues.length - missing
  const counts = [
    missing && `${missing} 个原始文件不在本机且没有完整云资产`,
    recoverable && `${recoverable} 个素材需要用户从仍保存原文件的设备重新上传`,
  ]
  const detail = counts.filter(Boolean).join('，') || `${issues.length} 个`
  const sample = issues.slice(0, 3).map(({ localPath }) => posix.basename(localPath) || localPath)
  const names = sample.length > 0 ? `：${sample.join('、')}` : ''
  return `团队素材尚未完整进入 COS（${detail}）${names}。相关素材引用已停止发布，其他资料可继续同步。`
}
