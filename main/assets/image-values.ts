// An image value is a data URL, a managed path, a team cloud reference or a web address. Here each becomes a data URL.

import { CLOUD_FILE_UNAVAILABLE } from '@main/asset-files/cloud-files'
import type { AssetFiles } from '@main/asset-files/files'
import { IMAGE_DOWNLOAD_TIMEOUT_MS, isHttpUrl, toDataUrl } from '@main/cloud/images/image-data'
import { contentTypeOf, download } from '@main/support/download'
import { sniffGeneratedImageMime } from '@main/support/media-types'
import { isAssetRelativePath, isCloudAssetMediaReference, isImageDataUrl } from '@shared/images/references'
import { errorCode, errorMessage } from '@shared/values'

export const LOCAL_IMAGE_MISSING = '本地图片文件不存在'

const MAX_REMOTE_BYTES = 50 * 1024 * 1024
const REMOTE_SIZE_REFUSED = '生成图片远程内容超过 50 MB 限制'

async function downloadImage(url: string): Promise<string> {
  const { bytes } = await download(url, {
    timeoutMs: IMAGE_DOWNLOAD_TIMEOUT_MS,
    timeoutMessage: '图片已经生成，但下载超时，没有存到本机',
    maxBytes: MAX_REMOTE_BYTES,
    tooLargeMessage: REMOTE_SIZE_REFUSED,
    check(response) {
      const { ok, status, statusText } = response
      if (!ok) {
        throw new Error(
          `生成图片返回了远程链接，但桌面端下载失败：HTTP ${status} ${statusText}（${new URL(url).host}）`,
        )
      }
      const type = contentTypeOf(response)
      if (type && !type.startsWith('image/')) throw new Error(`生成图片返回了远程链接，但下载结果不是图片：${type}`)
    },
  })
  if (bytes.length === 0) throw new Error(REMOTE_SIZE_REFUSED)
  const mime = sniffGeneratedImageMime(bytes)
  if (!mime) throw new Error('生成图片远程内容不是可解码图片')
  return toDataUrl(mime, bytes.toString('base64'))
}

/** For what a generator answered or a page wants stored. */
export async function resolveGeneratedImageValueToDataUrl(value: string): Promise<string> {
  const image = value.trim()
  if (isImageDataUrl(image)) return image
  if (isHttpUrl(image)) return downloadImage(image)
  throw new Error('生成图片没有返回可保存的图片数据')
}

/** For what the workspace holds. */
export async function resolveWorkspaceImageValueToDataUrl(
  assets: Pick<AssetFiles, 'readAssetAsDataUrl'>,
  value: string,
): Promise<string> {
  const image = value.trim()
  if (isImageDataUrl(image)) return image
  if (isCloudAssetMediaReference(image)) return assets.readAssetAsDataUrl(image)
  if (isHttpUrl(image) && !/\s/.test(image)) return downloadImage(image)
  if (!isAssetRelativePath(image)) throw new Error('图片数据格式无效')
  return assets.readAssetAsDataUrl(image).catch((error) => {
    if (errorCode(error) === CLOUD_FILE_UNAVAILABLE) {
      throw new Error(`云端图片下载失败，本机也没有缓存：${errorMessage(error)}`)
    }
    const cause = errorCode(error) === 'ENOENT' ? LOCAL_IMAGE_MISSING : errorMessage(error, LOCAL_IMAGE_MISSING)
    throw new Error(`图片尚未同步到团队云，且本机没有原始文件：${cause}`)
  })
}
