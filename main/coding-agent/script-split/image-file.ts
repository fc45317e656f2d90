import { lstat, readFile, realpath } from 'node:fs/promises'
import { bufferFromDataUrl } from '@main/asset-files/data-urls'
import type { AssetFiles } from '@main/asset-files/files'
import { ASSETS_DIR_NAME, sanitizeSegment } from '@main/asset-files/paths'
import { relativeManagedPath } from '@main/support/managed-path'
import { isImageDataUrl, isManagedImagePath, slashedPath } from '@shared/images/references'
import { MAX_CODEX_IMAGE_BYTES, type ManagedCodexImage, sniffManagedCodexImageMime } from '../images'

const MAX_DATA_URL_LENGTH = Math.ceil(MAX_CODEX_IMAGE_BYTES * 1.5)

const tooLarge = (label: string) => new Error(`所选本集资产封面超过 30 MB：${label}`)

interface ImageFolders {
  dataDirectory: string
  /** Answers where a managed image lies on this machine. */
  assets: Pick<AssetFiles, 'localFile'>
}

export function assertProjectAssetPath(projectId: string, source: string, label: string): void {
  const path = slashedPath(source)
  const folder = `${ASSETS_DIR_NAME}/projects/${sanitizeSegment(projectId, 'project')}/`
  if (!isManagedImagePath(path) || !path.startsWith(folder)) {
    throw new Error(`所选本集资产封面不是当前项目的受管图片：${label}`)
  }
}

export function toManagedImage(bytes: Uint8Array, label: string): ManagedCodexImage {
  if (bytes.length === 0) throw new Error(`所选本集资产封面为空：${label}`)
  if (bytes.length > MAX_CODEX_IMAGE_BYTES) throw tooLarge(label)
  const mimeType = sniffManagedCodexImageMime(bytes)
  if (!mimeType) throw new Error(`所选本集资产封面格式不受支持：${label}；只接受 PNG、JPEG 或 WebP`)
  return { bytes, mimeType }
}

/** Reads one image of the project. A missing file fails with its ENOENT. */
export async function loadAuthoritativeAssetImage(
  { dataDirectory, assets }: ImageFolders,
  projectId: string,
  source: string,
  label: string,
): Promise<ManagedCodexImage> {
  if (isImageDataUrl(source)) {
    if (source.length > MAX_DATA_URL_LENGTH) throw tooLarge(label)
    return toManagedImage(bufferFromDataUrl(source), label)
  }
  assertProjectAssetPath(projectId, source, label)
  const file = await assets.localFile(slashedPath(source))
  const status = await lstat(file)
  if (!status.isFile()) throw new Error(`所选本集资产封面不是普通文件：${label}`)
  if (status.size > MAX_CODEX_IMAGE_BYTES) throw tooLarge(label)
  // A linked folder on the way could lead out of the data.
  const [realFolder, realFile] = await Promise.all([realpath(dataDirectory), realpath(file)])
  if (!relativeManagedPath(realFolder, realFile)) throw new Error(`所选本集资产封面路径越界：${label}`)
  return toManagedImage(await readFile(realFile), label)
}
