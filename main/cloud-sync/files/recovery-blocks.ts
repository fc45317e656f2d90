// A file that the cloud has lost is not asked for at every look.
import type { SqliteDatabase } from '@main/support/sqlite'
import { cellText } from '@main/workspace/rows/codec'
import { deleteRow, selectRow, upsertRow } from '@main/workspace/rows/statements'
import { cutText, nowIso } from '@shared/values'

const CLOUD_ASSET_RECOVERY_BACKOFF_MS = 10 * 60_000
const MAX_ERROR_LENGTH = 1000
const BLOCKS = { name: 'cloud_sync_asset_recovery', key: ['local_path'] }

interface LostFile {
  projectId: string
  localPath: string
  /** Empty when no content of the path can be had. */
  assetId: string
}

/** Why the file cannot be had for now; empty when it may be asked for. */
export function readCloudAssetRecoveryBlock(db: SqliteDatabase, localPath: string, assetId = ''): string {
  const row = selectRow(db, BLOCKS, { local_path: localPath })
  if (!row || cellText(row.next_attempt_at) <= nowIso()) return ''
  // The clock has been set back since.
  if (cellText(row.last_attempt_at) > nowIso()) return ''
  if (assetId && row.asset_id && row.asset_id !== assetId) return ''
  return cellText(row.last_error) || '云端资源暂不可恢复，请检查本机原图后重试'
}

export function recordCloudAssetRecoveryFailure(db: SqliteDatabase, file: LostFile, message: string): void {
  const now = Date.now()
  upsertRow(db, BLOCKS, {
    local_path: file.localPath,
    project_id: file.projectId,
    asset_id: file.assetId,
    last_error: cutText(message, MAX_ERROR_LENGTH),
    last_attempt_at: new Date(now).toISOString(),
    next_attempt_at: new Date(now + CLOUD_ASSET_RECOVERY_BACKOFF_MS).toISOString(),
    updated_at: new Date(now).toISOString(),
  })
}

export function clearCloudAssetRecoveryFailure(db: SqliteDatabase, localPath: string): void {
  deleteRow(db, BLOCKS, { local_path: localPath })
}
