import { imageExtensionFromDataUrl } from '@main/asset-files/data-urls'
import type { AssetFiles } from '@main/asset-files/files'
import { buildProjectAssetRelativePath, type ProjectAssetPlace } from '@main/asset-files/paths'
import { resolveGeneratedImageValueToDataUrl } from './image-values'

/** Takes a data URL or a web address. The name's extension gives way to that of the bytes. Answers the path. */
export async function saveImageFile(
  assets: AssetFiles,
  value: string,
  place: ProjectAssetPlace & { fileName: string },
): Promise<string> {
  const dataUrl = await resolveGeneratedImageValueToDataUrl(value)
  const ext = imageExtensionFromDataUrl(dataUrl)
  const fileName = place.fileName.replace(/\.[^.]+$/, `.${ext}`)
  return assets.saveDataUrlToAsset(dataUrl, buildProjectAssetRelativePath({ ...place, fileName, ext }))
}
