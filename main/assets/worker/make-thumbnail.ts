import { DECODING } from '@main/asset-files/image-checks'

export const ASSET_THUMBNAIL_EDGE = 512
export const WEBP_QUALITY = 82

export interface Thumbnail {
  bytes: Buffer
  width: number
  height: number
}

/** An upright WebP preview of a file or of bytes. A small image is not enlarged. */
export async function makeThumbnail(source: string | Uint8Array): Promise<Thumbnail> {
  const { default: sharp } = await import('sharp')
  const { data, info } = await sharp(source, DECODING)
    .rotate()
    .resize(ASSET_THUMBNAIL_EDGE, ASSET_THUMBNAIL_EDGE, { fit: 'inside', withoutEnlargement: true })
    .webp({ quality: WEBP_QUALITY })
    .toBuffer({ resolveWithObject: true })
  return { bytes: data, width: info.width, height: info.height }
}

export const thumbnailDataUrl = ({ bytes }: Thumbnail) => `data:image/webp;base64,${bytes.toString('base64')}`
