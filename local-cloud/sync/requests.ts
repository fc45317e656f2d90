// What machines send, read as unknown.
import { leavesAssets } from '@main/cloud-sync/files/candidates'
import { hashPayload } from '@main/support/payload-hash'
import { nameOfRecord } from '@shared/changes/record-texts'
import { isTooDeep } from '@shared/cloud-sync/depth'
import { changeTime, type WorkspaceCloudEntity } from '@shared/cloud-sync/entities'
import { WORKSPACE_CLOUD_SYNC_ENTITY_TYPES } from '@shared/cloud-sync/entity-types'
import type { CloudListOrder, SignUploadRequest } from '@shared/cloud-sync/wire'
import { asRecord, asText, finiteNumber, isOneOf, recordList, trimmedList, trimmedText } from '@shared/values'
import { Refusal } from '../http'

const SHA256 = /^[0-9a-f]{64}$/
/** Every machine of a team is told which records have changed, and a longer message would cut it off from the work. */
const MAX_ID_LENGTH = 1000

/** The records of an import or the changes of a patch. Their hashes are kept as they were sent. */
export function readRecords(sent: unknown, projectId: string): WorkspaceCloudEntity[] {
  return recordList(sent).map((record) => {
    const entityType = asText(record.entityType)
    const entityId = trimmedText(record.entityId)
    if (!isOneOf(entityType, WORKSPACE_CLOUD_SYNC_ENTITY_TYPES) || !entityId) {
      throw new Refusal(422, `无法保存这种记录：${entityType || '未知类型'}`, { code: 'INVALID_PARAMS' })
    }
    if (entityId.length > MAX_ID_LENGTH) throw new Refusal(422, '记录的标识过长', { code: 'INVALID_PARAMS' })
    const deleted = record.deleted === true || record.op === 'delete'
    const payload = deleted ? null : (record.payload ?? null)
    const updatedAt = changeTime(record.updatedAt)
    // Every machine of the team would have to deal with it. Members that nobody knows here are none of the cloud's business.
    if (isTooDeep(payload) || leavesAssets({ entityType, entityId, payload: asRecord(payload), updatedAt })) {
      const name = nameOfRecord(payload) || entityId
      throw new Refusal(422, `“${name}”的内容有误，无法保存`, { code: 'INVALID_PARAMS' })
    }
    return {
      projectId,
      entityType,
      entityId,
      payload,
      payloadHash: asText(record.payloadHash) || hashPayload(payload),
      deleted,
      ...(deleted && { deleteIntent: 'explicit-user-action' }),
      updatedAt,
    }
  })
}

export function readListOrder(sent: unknown): CloudListOrder {
  return Object.fromEntries(Object.entries(asRecord(sent)).map(([list, ids]) => [list, trimmedList(ids)]))
}

/** The positions in the query. An absent revision is 0, and of two positions the earlier one misses nothing. */
export function readPosition(query: URLSearchParams): number {
  const revision = finiteNumber(query.get('sinceRevision')) ?? 0
  return Math.min(revision, finiteNumber(query.get('cursor')?.split('@')[0]) ?? revision)
}

/** The keys of the records that alone are wanted. */
export function readTargets(query: URLSearchParams): ReadonlySet<string> | undefined {
  const named = query.get('entities')
  return named ? new Set(named.split(',')) : undefined
}

export function readAsset(sent: Record<string, unknown>): SignUploadRequest {
  const asset = {
    id: trimmedText(sent.id),
    projectId: trimmedText(sent.projectId),
    kind: trimmedText(sent.kind),
    localPath: trimmedText(sent.localPath),
    entityId: trimmedText(sent.entityId),
    sha256: asText(sent.sha256).toLowerCase(),
    size: finiteNumber(sent.size) ?? -1,
    mime: trimmedText(sent.mime) || 'application/octet-stream',
  }
  const isComplete = asset.id && asset.projectId && asset.kind && asset.localPath && SHA256.test(asset.sha256)
  if (!isComplete || asset.size < 0) throw new Refusal(400, '资源信息不完整', { code: 'INVALID_PARAMS' })
  return asset
}
