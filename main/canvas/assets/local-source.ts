/*
 * Turns a stored reference into something to read from: the data URL itself, or a root folder with
 * a slashed path below it, and null if it is neither inline, an asset path nor cloud media.
 */
import type { AssetFiles } from '@main/asset-files/files'
import { relativeManagedPath } from '@main/support/managed-path'
import type { CanvasLocalSource } from '@shared/canvas/asset-reference'
import { isAssetRelativePath, isCloudAssetMediaReference, slashedPath } from '@shared/images/references'

const INLINE_MEDIUM = /^data:(?:image\/(?:png|jpeg|webp|gif)|audio\/(?:mpeg|wav|ogg|mp4|aac));base64,/i

/** Where the bytes of a stored reference lie. A file that only the cloud has is brought here first. */
export async function localSourceForManagedAsset(
  reference: string,
  { dataDirectory, assets }: { dataDirectory: string; assets: Pick<AssetFiles, 'localFile'> },
): Promise<CanvasLocalSource | null> {
  if (INLINE_MEDIUM.test(reference)) return { dataUrl: reference }
  if (!isAssetRelativePath(slashedPath(reference)) && !isCloudAssetMediaReference(reference)) return null
  // This has to be awaited, as the path it gives is made relative; a rejection goes on to the
  // caller.
  const relativePath = relativeManagedPath(dataDirectory, await assets.localFile(reference))
  return relativePath ? { rootPath: dataDirectory, relativePath: slashedPath(relativePath) } : null
}
