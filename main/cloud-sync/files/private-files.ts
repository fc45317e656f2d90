import { readFileSync } from 'node:fs'
import { sha256Of } from '@main/support/file-digests'
import type { SqliteDatabase } from '@main/support/sqlite'
import { isAllowedCloudAssetLocalPath } from '@shared/cloud-sync/asset-paths'
import { payloadRecord, type WorkspaceCloudEntity } from '@shared/cloud-sync/entities'
import { assetFolderOwner } from '@shared/copies/remap'
import { slashedPath } from '@shared/images/references'
import { asText } from '@shared/values'
import { listWorkspaceAssetCandidates } from './candidates'
import { dataFilePathFromRelative, folderOwnerOnDisk } from './paths'
import { readCloudAssetRecord } from './records'

/** Longer ones are cut when they are stored. */
const LONGEST_PATH = 1000

export type IsPrivateFile = (path: string) => boolean

/**
 * Tells the files of this machine that a project of the cloud has no business with: a raw text of the library, or a picture
 * of another project. Whoever names one would be sent it, or replace it. A project may share a file with others once it
 * lists it here, or when the cloud has the very same file.
 */
export function createPrivateFileCheck(
  db: SqliteDatabase,
  dataDirectory: string,
  ids: { localProjectId: string; remoteProjectId: string },
  entities: readonly WorkspaceCloudEntity[],
): IsPrivateFile {
  const { localProjectId, remoteProjectId } = ids
  // What lies in its folder there moves into the one here.
  const movedFrom = remoteProjectId === localProjectId ? undefined : remoteProjectId
  const known = new Map<string, boolean>()
  let listed: Set<string> | undefined

  function contentInCloud(path: string): string {
    const files = entities.filter(({ entityType, deleted }) => entityType === 'asset' && !deleted)
    const file = files.map(payloadRecord).find((payload) => slashedPath(payload?.localPath) === path)
    return asText(file?.sha256).toLowerCase()
  }

  function isPrivate(path: string): boolean {
    let bytes: Buffer
    try {
      if (folderOwnerOnDisk(dataDirectory, path) === localProjectId) return false
      bytes = readFileSync(dataFilePathFromRelative(dataDirectory, path))
    } catch {
      return false
    }
    listed ??= new Set(listWorkspaceAssetCandidates(db, localProjectId).map(({ localPath }) => localPath))
    if (listed.has(path) || readCloudAssetRecord(db, localProjectId, path)) return false
    return sha256Of(bytes) !== contentInCloud(path)
  }

  return (value) => {
    const path = slashedPath(value, LONGEST_PATH)
    if (!isAllowedCloudAssetLocalPath(path) || (movedFrom && assetFolderOwner(path) === movedFrom)) return false
    const answer = known.get(path) ?? isPrivate(path)
    known.set(path, answer)
    return answer
  }
}
