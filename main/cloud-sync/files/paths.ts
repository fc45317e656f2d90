import { realpathSync } from 'node:fs'
import { assetFilePathFromRelative } from '@main/asset-files/paths'
import { referenceNovelPath } from '@main/asset-files/reference-texts'
import { relativeManagedPath } from '@main/support/managed-path'
import { assertAllowedCloudAssetLocalPath, workOfReferenceOriginal } from '@shared/cloud-sync/asset-paths'
import { assetFolderOwner } from '@shared/copies/remap'

/** Where the file of a cloud asset lies. Throws for a path that no asset may have. */
export function dataFilePathFromRelative(dataDirectory: string, path: unknown): string {
  const allowed = assertAllowedCloudAssetLocalPath(path)
  const workId = workOfReferenceOriginal(allowed)
  return workId === undefined
    ? assetFilePathFromRelative(dataDirectory, allowed)
    : referenceNovelPath(dataDirectory, workId)
}

/**
 * The project in whose folder the disk finds an existing file. Many disks take `PROJECTS/Mine` for `projects/mine`, and some
 * ignore a closing dot or know short names.
 */
export function folderOwnerOnDisk(dataDirectory: string, path: string): string | undefined {
  const file = realpathSync.native(dataFilePathFromRelative(dataDirectory, path))
  // What the user keeps on another disk is known by its name only.
  return assetFolderOwner(relativeManagedPath(realpathSync.native(dataDirectory), file) ?? path)
}
