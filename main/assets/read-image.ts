import { readFile } from 'node:fs/promises'
import { imageDataUrlOf } from '@main/asset-files/data-urls'
import type { AssetFiles } from '@main/asset-files/files'
import type { AnswerOf } from '@shared/channels'
import { isCloudAssetMediaReference } from '@shared/images/references'
import type { AssetImageVariant } from '@shared/images/types'
import { errorCode } from '@shared/values'
import { LOCAL_IMAGE_MISSING, UNBOUND_CLOUD_ASSET } from './image-values'
import { makeThumbnail } from './thumbnails'

type ReadAnswer = AnswerOf<'readAssetImage'>

const failure = (code: string, error: string): ReadAnswer => ({ success: false, errorCode: code, error })

export async function readAssetImage(
  assets: Pick<AssetFiles, 'assetFilePathFromRelative'>,
  path: string,
  variant: AssetImageVariant,
): Promise<ReadAnswer> {
  if (isCloudAssetMediaReference(path)) return failure('cloud-asset-unavailable', UNBOUND_CLOUD_ASSET)
  const bytes = await readFile(assets.assetFilePathFromRelative(path)).catch((error) => {
    if (errorCode(error) !== 'ENOENT') throw error
  })
  if (!bytes) return failure('asset-local-missing', LOCAL_IMAGE_MISSING)

  // What the library cannot decode, the window often still can: it gets the whole image then.
  const thumbnail = variant === 'thumbnail' ? await makeThumbnail(bytes).catch(() => undefined) : undefined
  const dataUrl = thumbnail ?? imageDataUrlOf(bytes)
  return dataUrl ? { success: true, dataUrl } : failure('image-decode-failed', '图片数据格式无效')
}
