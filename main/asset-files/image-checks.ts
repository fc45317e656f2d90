import { copyFile, stat } from 'node:fs/promises'
import { createGate } from '@shared/async/gate'
import { CHARACTER_IMAGE_ASPECT_RATIO_LABEL } from '@shared/images/sizes'
import type sharp from 'sharp'

const CHARACTER_IMAGE_ASPECT_RATIO = 16 / 9
const RATIO_TOLERANCE = 0.01
export const MAX_IMAGE_BYTES = 50 * 1024 * 1024
export const DECODING = { limitInputPixels: 40_000_000, failOn: 'warning' } as const

/** Before anything is decoded or queued. A data URL counts as the text that it is. */
export function assertNativeImageEncodedInputSize(input: string | Uint8Array): void {
  const size = Buffer.byteLength(input)
  if (!size) throw new Error('图片数据无效，请选择其他图片')
  if (size > MAX_IMAGE_BYTES) throw new Error('图片文件超过 50 MiB，无法安全处理')
}

// A decoded image takes hundreds of megabytes.
const decoder = createGate(1)

/** Writes the PNG form of a generated image. The caller loads the library, which is heavy. */
export function normalizeGeneratedImageFile(
  sourcePath: string,
  targetPath: string,
  { imageLibrary, maxBytes = MAX_IMAGE_BYTES }: { imageLibrary?: typeof sharp; maxBytes?: number },
): Promise<{ mimeType: 'image/png'; byteLength: number }> {
  return decoder.run(async () => {
    if (!imageLibrary) throw new Error('GENERATED_IMAGE_BACKEND_UNAVAILABLE')
    const image = imageLibrary(sourcePath, DECODING)
    const { format, width, height, channels, pages = 1 } = await image.metadata()
    if (!['png', 'jpeg', 'webp', 'gif'].includes(format) || !(width > 0 && height > 0)) {
      throw new Error('GENERATED_IMAGE_FORMAT_INVALID')
    }
    if (pages > 1) throw new Error('GENERATED_IMAGE_ANIMATION_UNSUPPORTED')
    if (format === 'png') {
      await image.raw().toBuffer()
      await copyFile(sourcePath, targetPath)
    } else {
      // A photograph lies as its tag says. Few services that are sent the PNG would turn it.
      const upright = image.autoOrient().keepMetadata().png({ adaptiveFiltering: true })
      await upright.toFile(targetPath)
      // As a PNG it takes many times the room. With so few pixels, none can take more than there is.
      const edge = Math.max(width, height) * Math.sqrt((0.98 * maxBytes) / (width * height * channels))
      if ((await stat(targetPath)).size > maxBytes)
        await upright.resize(Math.floor(edge), Math.floor(edge), { fit: 'inside' }).toFile(targetPath)
    }
    const { size } = await stat(targetPath)
    if (size < 1 || size > maxBytes) throw new Error('GENERATED_IMAGE_TOO_LARGE')
    return { mimeType: 'image/png' as const, byteLength: size }
  })
}

/** For a warning in the log; no image is refused for its ratio. */
export function validateCharacterImageDimensions(image: {
  width?: number
  height?: number
  requestedAspectRatio?: string
}): { valid: true } | { valid: false; reason: string } {
  const { width = 0, height = 0 } = image
  if (width > 0 && Math.abs(width / height - CHARACTER_IMAGE_ASPECT_RATIO) <= RATIO_TOLERANCE) return { valid: true }
  const label = image.requestedAspectRatio?.trim() || CHARACTER_IMAGE_ASPECT_RATIO_LABEL
  return { valid: false, reason: `实际 ${width || '?'}×${height || '?'}，请求比例 ${label}` }
}
