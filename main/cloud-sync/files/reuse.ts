import { asRecord, errorCode, errorMessage, finiteNumber } from '@shared/values'
import type { WorkspaceCloudAssetRecord } from './records'

/** The cloud's own ids; the others are those that a machine works out for itself. */
export const isScopedCloudAssetId = (assetId: string): boolean => !!assetId && !/^asset-[0-9a-f]{40}$/.test(assetId)

/** Of a voice, every member uploads a copy of their own. */
export const workspaceCloudAssetKindIsContentAddressed = (kind: string): boolean => kind !== 'character-audio'

/** Whether the cloud's record of a path can stand for the content that the path has now. */
export function canReuseWorkspaceCloudAssetForUser(
  record: WorkspaceCloudAssetRecord | undefined,
  sha256: string,
  userId: string,
): boolean {
  if (!record || !userId || record.sha256 !== sha256 || !isScopedCloudAssetId(record.assetId)) return false
  return workspaceCloudAssetKindIsContentAddressed(record.kind) || record.uploadedByUserId === userId
}

/** The cloud answers that it has no such file. Anything else may pass. */
export function isCloudWorkspaceAssetNotFoundError(error: unknown): boolean {
  if (finiteNumber(asRecord(error).status) !== 404) return false
  return (
    errorCode(error).trim().toUpperCase() === 'NOT_FOUND' ||
    errorMessage(error).toLowerCase().includes('asset not found')
  )
}
