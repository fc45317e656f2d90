import type { SqliteDatabase } from '@main/support/sqlite'
import type { WorkspaceAssetCandidate } from '@shared/cloud-sync/wire'
import type { CloudSyncContext } from '../context'
import { listWorkspaceAssetCandidates } from '../files/candidates'
import { isCompleteCloudAssetRecord, readCloudAssetRecord } from '../files/records'
import type { AssetUploads, UploadOptions } from '../files/upload'
import { readDirtySyncRows } from '../state/dirty'

/**
 * The files that a run brings to the cloud: those of the records to send, which may be new under an old name, and every
 * other that has not got there, as after an import that was cut short.
 */
function listFilesToUpload(db: SqliteDatabase, projectId: string): WorkspaceAssetCandidate[] {
  const changed = new Set(readDirtySyncRows(db, projectId).map(({ entityId }) => entityId))
  return listWorkspaceAssetCandidates(db, projectId).filter(
    ({ entityId, localPath }) =>
      changed.has(entityId) || !isCompleteCloudAssetRecord(readCloudAssetRecord(db, projectId, localPath)),
  )
}

/** Fails when a file failed, after all were tried. */
export function createProjectUpload({ client, workspace }: CloudSyncContext, uploads: AssetUploads) {
  return async (projectId: string, options?: UploadOptions): Promise<void> => {
    const files = listFilesToUpload(await workspace.ensureWorkspaceDb(), projectId)
    if (files.length === 0) return
    await client.assertCloudWorkspaceSyncContractCompatible()
    await uploads.uploadWorkspaceCloudAssetCandidates(files, options)
  }
}
