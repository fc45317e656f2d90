import { existsSync } from 'node:fs'
import { posix } from 'node:path'
import type { AssetFiles } from '@main/asset-files/files'
import { buildProjectAssetRelativePath, type ProjectAssetPlace } from '@main/asset-files/paths'
import { dedupeProjectImagePaths } from '@main/assets/image-sets'
import { sha256Of } from '@main/support/file-digests'
import { isAssetRelativePath } from '@shared/images/references'
import type { Downloads } from './downloads'
import { type FeishuAttachment, sourceIdentityOf } from './rows'

const EXTENSIONS = ['png', 'jpg', 'webp', 'gif']

export interface FileServices {
  assets: AssetFiles
  downloads: Downloads
}

const FILE_PREFIX = 'feishu-'
export const isFeishuImage = (path: string) => posix.basename(path).startsWith(FILE_PREFIX)

export const isOnDisk = (assets: AssetFiles, path: string) =>
  isAssetRelativePath(path) && existsSync(assets.assetFilePathFromRelative(path))

interface FetchedImage {
  path: string
  wasDownloaded: boolean
  /** Listed copies of the attachment whose files are gone. They leave the list now that it is there again. */
  replaced: string[]
}

/** Asks the cloud only for what no earlier import has left on disk. */
export async function fetchFeishuImage(
  { assets, downloads }: FileServices,
  attachment: FeishuAttachment,
  place: ProjectAssetPlace,
  listed: readonly string[],
): Promise<FetchedImage> {
  const stem = `${FILE_PREFIX}${sha256Of(sourceIdentityOf(attachment))}.`
  const pathOf = (extension: string) => buildProjectAssetRelativePath({ ...place, fileName: stem + extension })
  const listedCopies = listed.filter((image) => posix.basename(image).startsWith(stem))
  // Elsewhere it may have been imported before.
  await Promise.allSettled(listedCopies.map(assets.localFile))
  let path = [...listedCopies, ...EXTENSIONS.map(pathOf)].find((candidate) => isOnDisk(assets, candidate))
  const wasDownloaded = !path
  if (!path) {
    const { bytes, extension } = await downloads.image(attachment)
    path = await assets.saveBufferToAsset(bytes, pathOf(extension))
  }
  return { path, wasDownloaded, replaced: listedCopies.filter((image) => !isOnDisk(assets, image)) }
}

/** The listed picture with the same bytes: what was published comes back under another name. */
export async function findListedTwin(assets: AssetFiles, listed: readonly string[], path: string) {
  if (listed.includes(path)) return path
  for (const image of listed) if ((await dedupeProjectImagePaths(assets, [image], [path])).length === 1) return image
  return undefined
}
