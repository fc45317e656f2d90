import { assetFilePathFromRelative } from '@main/asset-files/paths'
import { referenceNovelPath } from '@main/asset-files/reference-texts'
import { assertAllowedCloudAssetLocalPath, workOfReferenceOriginal } from '@shared/cloud-sync/asset-paths'

/** Where the file of a cloud asset lies. Throws for a path that no asset may have. */
export function dataFilePathFromRelative(dataDirectory: string, path: unknown): string {
  const allowed = assertAllowedCloudAssetLocalPath(path)
  const workId = workOfReferenceOriginal(allowed)
  return workId === undefined
    ? assetFilePathFromRelative(dataDirectory, allowed)
    : referenceNovelPath(dataDirectory, workId)
}
