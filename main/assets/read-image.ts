import { readFile } from 'node:fs/promises'
import { CLOUD_FILE_UNAVAILABLE } from '@main/asset-files/cloud-files'
import { imageDataUrlOf } from '@main/asset-files/data-urls'
import type { AssetFiles } from '@main/asset-files/files'
import { unlessMissing } from '@main/support/missing'
import type { AnswerOf } from '@shared/channels'
import { isCloudAssetMediaReference } from '@shared/images/references'
import type { AssetImageVariant } from '@shared/images/types'
import { errorCode, errorMessage } from '@shared/values'
import { LOCAL_IMAGE_MISSING } from './image-values'
import type { ImageWorker } from './worker/client'

type ReadAnswer = AnswerOf<'readAssetImage'>

const failure = (code: string, error: string): ReadAnswer => ({ success: false, errorCode: code, error })

export async function readAssetImage(
  { assets, worker }: { assets: Pick<AssetFiles, 'localFile'>; worker: Pick<ImageWorker, 'thumbnail'> },
  path: string,
  variant: AssetImageVariant,
): Promise<ReadAnswer> {
  let filePath: string
  try {
    filePath = await assets.localFile(path)
  } catch (error) {
    const isOfCloud = isCloudAssetMediaReference(path) || errorCode(error) === CLOUD_FILE_UNAVAILABLE
    if (!isOfCloud) throw error
    return failure('cloud-asset-unavailable', errorMessage(error))
  }
  if (variant === 'thumbnail') {
    try {
      return { success: true, dataUrl: (await worker.thumbnail({ filePath })).dataUrl }
    } catch (error) {
      // What the library cannot decode, the window often still can: it gets the whole image then.
      if (errorCode(error).startsWith('asset-')) return failure(errorCode(error), errorMessage(error))
    }
  }
  const bytes = await unlessMissing(readFile(filePath))
  if (!bytes) return failure('asset-local-missing', LOCAL_IMAGE_MISSING)
  const dataUrl = imageDataUrlOf(bytes)
  return dataUrl ? { success: true, dataUrl } : failure('image-decode-failed', '图片数据格式无效')
}
