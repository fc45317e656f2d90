// A style reference is two files in a folder of its own: the picture as it came, and its cropped copy.
import { rm } from 'node:fs/promises'
import { bufferFromDataUrl, imageExtensionFromDataUrl } from '@main/asset-files/data-urls'
import type { AssetFiles } from '@main/asset-files/files'
import { DECODING } from '@main/asset-files/image-checks'
import { buildProjectAssetRelativePath, projectAssetFolder } from '@main/asset-files/paths'
import { resolveGeneratedImageValueToDataUrl } from '@main/assets/image-values'
import { asRecord, clamp, errorMessage } from '@shared/values'
import { isPathWithinProjectAssetDirectory } from '@shared/visual-style/references'
import { storedCount } from '@shared/visual-style/stored-values'
import type { VisualStyleReferenceCrop } from '@shared/visual-style/types'

export interface ReferencePlace {
  projectId: string
  referenceId: string
}

const folderOf = ({ projectId, referenceId }: ReferencePlace) => ({
  projectId,
  kind: 'visual-style' as const,
  entityId: referenceId,
})

export function isReferenceFile(path: string, place: ReferencePlace): boolean {
  return isPathWithinProjectAssetDirectory(path, projectAssetFolder(folderOf(place)))
}

/** A missing or zero width or height reaches to the picture's edge. */
function fitCrop(value: unknown, size: { width: number; height: number }): VisualStyleReferenceCrop {
  const crop = asRecord(value)
  const x = Math.min(size.width - 1, storedCount(crop.x))
  const y = Math.min(size.height - 1, storedCount(crop.y))
  const length = (wanted: unknown, room: number) => (wanted ? clamp(storedCount(wanted), 1, room) : room)
  return { x, y, width: length(crop.width, size.width - x), height: length(crop.height, size.height - y) }
}

async function cropPicture(bytes: Buffer, wanted: unknown) {
  const { default: sharp } = await import('sharp')
  try {
    // The page measured the picture as it is shown, which is turned by its orientation tag.
    const picture = sharp(bytes, { ...DECODING, autoOrient: true })
    const sourceSize = (await picture.metadata()).autoOrient
    const crop = fitCrop(wanted, sourceSize)
    const png = await picture
      .extract({ left: crop.x, top: crop.y, width: crop.width, height: crop.height })
      .png()
      .toBuffer()
    return { png, crop, sourceSize }
  } catch (cause) {
    const isTooLarge = errorMessage(cause).includes('pixel limit')
    throw new Error(isTooLarge ? '图片尺寸过大，请缩小到 4000 万像素以内' : '参考图数据无效', { cause })
  }
}

export async function saveReferenceImage(
  assets: AssetFiles,
  place: ReferencePlace,
  image: string,
  wantedCrop: unknown,
) {
  const dataUrl = await resolveGeneratedImageValueToDataUrl(image)
  const bytes = bufferFromDataUrl(dataUrl)
  const { png, crop, sourceSize } = await cropPicture(bytes, wantedCrop)
  const pathOf = (stem: string, ext: string) =>
    buildProjectAssetRelativePath({ ...folderOf(place), fileName: `${stem}-${Date.now()}.${ext}` })
  const sourcePath = await assets.saveBufferToAsset(bytes, pathOf('source', imageExtensionFromDataUrl(dataUrl)))
  const cleanPath = await assets.saveBufferToAsset(png, pathOf('clean', 'png'))
  return { sourcePath, cleanPath, crop, sourceSize }
}

export async function deleteReferenceImages(
  assets: AssetFiles,
  place: ReferencePlace,
  paths: readonly string[],
): Promise<void> {
  if (!paths.every((path) => isReferenceFile(path, place))) throw new Error('只能删除当前项目当前参考图目录中的图片')
  await Promise.allSettled(paths.map(async (path) => rm(assets.assetFilePathFromRelative(path), { force: true })))
}
