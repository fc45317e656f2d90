import { platformApi } from '@renderer/platform/api'
import type { GenerateImageRequest } from '@shared/ai/image-generation'
import { HIGH_RES_LANDSCAPE_IMAGE_SIZE } from '@shared/images/sizes'

/** Has a palette plan drawn as a card of swatches, and answers its data URL. */
export async function drawPalettePicture(order: GenerateImageRequest, failure: string): Promise<string> {
  const format = { size: HIGH_RES_LANDSCAPE_IMAGE_SIZE, quality: 'HIGH', aspectRatio: '16:9', requestKind: 'palette' }
  const drawn = await platformApi.generateImage({ ...format, ...order })
  if (drawn.success && drawn.result.dataUrl) return drawn.result.dataUrl
  throw new Error((!drawn.success && drawn.error) || failure)
}
