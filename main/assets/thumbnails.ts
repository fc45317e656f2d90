import { DECODING } from '@main/asset-files/image-checks'
import { createGate } from '@shared/async/gate'

const ASSET_THUMBNAIL_EDGE = 512
const WEBP_QUALITY = 82

// The library works on the threads that also serve file access, so it may not take them all.
const decoders = createGate(2)

/** An upright WebP preview, as a data URL. A small image is not enlarged. */
export async function makeThumbnail(bytes: Uint8Array): Promise<string> {
  const { default: sharp } = await import('sharp')
  const preview = await decoders.run(() =>
    sharp(bytes, DECODING)
      .rotate()
      .resize(ASSET_THUMBNAIL_EDGE, ASSET_THUMBNAIL_EDGE, { fit: 'inside', withoutEnlargement: true })
      .webp({ quality: WEBP_QUALITY })
      .toBuffer(),
  )
  return `data:image/webp;base64,${preview.toString('base64')}`
}
