import { DELETED_PAYLOAD_HASH, hashPayload } from '@main/support/payload-hash'
import {
  changeTime,
  scrubPayload,
  semanticPayload,
  type WorkspaceCloudEntity,
  type WorkspaceEntityChange,
} from '@shared/cloud-sync/entities'
import { isRecord } from '@shared/values'

interface EntitySeed {
  projectId: string
  entityType: string
  entityId: string
  payload: unknown
  updatedAt?: string
}

/** Tells an edit from a change of volatile fields. It stays on this machine. */
export function semanticHashPayload(value: unknown, entityType?: string): string {
  return hashPayload(semanticPayload(value, entityType))
}

export const semanticHashOf = ({ deleted, payload, entityType }: WorkspaceCloudEntity): string =>
  semanticHashPayload(deleted ? null : payload, entityType)

export function entitiesSemanticallyMatch(
  local: WorkspaceCloudEntity | undefined,
  remote: WorkspaceCloudEntity,
): boolean {
  if (!local || local.deleted !== remote.deleted) return false
  if (local.deleted || local.payloadHash === remote.payloadHash) return true
  const { entityType } = remote
  return semanticHashPayload(local.payload, entityType) === semanticHashPayload(remote.payload, entityType)
}

/** The one way to make a live entity: its payload is scrubbed, then hashed. */
export function toEntity({ projectId, entityType, entityId, ...seed }: EntitySeed): WorkspaceCloudEntity {
  const payload = scrubPayload(seed.payload)
  const updatedAt = changeTime(seed.updatedAt)
  return { projectId, entityType, entityId, payload, payloadHash: hashPayload(payload), deleted: false, updatedAt }
}

export function toDeletedEntity(
  { projectId, entityType, entityId, updatedAt }: Omit<EntitySeed, 'payload'>,
  payloadHash = DELETED_PAYLOAD_HASH,
): WorkspaceCloudEntity {
  const identity = { projectId, entityType, entityId }
  const deletion = { payload: null, payloadHash, deleted: true, deleteIntent: 'explicit-user-action' } as const
  return { ...identity, ...deletion, updatedAt: changeTime(updatedAt) }
}

/** A stale `chapterId` in an association's payload would file it under another chapter. */
function sentPayload({ entityType, entityId, payload, payloadHash }: WorkspaceCloudEntity) {
  if (entityType !== 'chapter_asset_association' || !isRecord(payload)) return { payload, payloadHash }
  const corrected = { ...payload, chapterId: entityId }
  return { payload: corrected, payloadHash: hashPayload(corrected) }
}

export function cloudEntityToPatch(
  entity: WorkspaceCloudEntity,
  op: WorkspaceEntityChange['op'] = entity.deleted ? 'delete' : 'upsert',
): WorkspaceEntityChange {
  const { projectId, entityType, entityId, deleted, deleteIntent, updatedAt, remotePayloadHash, imageOperation } =
    entity
  return {
    op,
    projectId,
    entityType,
    entityId,
    ...(deleted ? { payloadHash: entity.payloadHash } : sentPayload(entity)),
    ...(deleted && deleteIntent && { deleteIntent }),
    updatedAt,
    ...(remotePayloadHash && { remotePayloadHash }),
    ...(imageOperation && { imageOperation }),
  }
}

export function patchToCloudEntity(change: WorkspaceEntityChange): WorkspaceCloudEntity {
  const { op, projectId, entityType, entityId, deleteIntent, remotePayloadHash, imageOperation } = change
  const deleted = op === 'delete'
  const payload = deleted ? null : (change.payload ?? null)
  return {
    projectId,
    entityType,
    entityId,
    payload,
    payloadHash: change.payloadHash || hashPayload(change.payload ?? null),
    deleted,
    ...(deleted && deleteIntent && { deleteIntent }),
    updatedAt: changeTime(change.updatedAt),
    ...(remotePayloadHash && { remotePayloadHash }),
    ...(imageOperation && { imageOperation }),
  }
}
