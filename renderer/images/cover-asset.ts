import { platformApi } from '@renderer/platform/api'
import type { SaveAssetImageRequest } from '@shared/channels/assets'

/** Stores a cover among the managed files and answers its path. */
export async function saveCoverAsset(request: SaveAssetImageRequest): Promise<string> {
  const answer = await platformApi.saveAssetImage(request)
  if (answer.success && answer.relativePath) return answer.relativePath
  throw new Error((!answer.success && answer.error) || '封面保存到资料库失败')
}
