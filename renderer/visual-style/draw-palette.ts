import { platformApi } from '@renderer/platform/api'
import type { GenerateImageRequest } from '@shared/ai/image-generation'
import { HIGH_RES_LANDSCAPE_IMAGE_SIZE } from '@shared/images/sizes'

/** Has a palette plan drawn as a card of swatches. The host keeps it with its owner; this answers its path. */
export async function drawPalette(
  order: GenerateImageRequest & Required<Pick<GenerateImageRequest, 'paletteOf'>>,
  failure: string,
): Promise<string> {
  const format = { size: HIGH_RES_LANDSCAPE_IMAGE_SIZE, quality: 'HIGH', aspectRatio: '16:9', requestKind: 'palette' }
  const drawn = await platformApi.generateImage({ ...format, ...order })
  if (drawn.success && drawn.result.savedPath) return drawn.result.savedPath
  throw new Error((!drawn.success && drawn.error) || failure)
}
