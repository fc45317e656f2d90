import { isCloudAssetMediaReference, isLegacyAssetImagePlaceholder } from '@shared/images/references'
import { asList, asRecord, trimmedText } from '@shared/values'

const ADDRESS = /^(?:data:image\/|\/api\/|\/m\/|https?:\/\/)./is
const IN_A_FOLDER = /^[^/\\:]+\//
const IMAGE_FILE = /\.(?:avif|bmp|gif|ico|jpe?g|png|svg|tiff?|webp)(?:[?#].*)?$/is
const BASE64 = /^[A-Za-z0-9+/]+={0,2}$/

/** Whether the page can show it, or hand it back to the backend. */
export function isUsableImageRef(value: unknown): value is string {
  const image = trimmedText(value)
  if (ADDRESS.test(image) || isCloudAssetMediaReference(image)) return true
  return IN_A_FOLDER.test(image) && IMAGE_FILE.test(image)
}

function isBase64(text: string): boolean {
  return BASE64.test(text) && (text.includes('=') ? text.length % 4 === 0 : text.length % 4 !== 1)
}

/** The picture of an answer, in whatever form that has it; empty without one. */
export function extractImageUrl(answer: unknown): string {
  const { dataUrl, url, imageBase64, mimeType, previewUrl, images } = asRecord(answer)
  const direct = [dataUrl, url].find(isUsableImageRef)
  if (direct) return direct.trim()
  const bytes = trimmedText(imageBase64)
  if (isBase64(bytes)) return `data:${trimmedText(mimeType) || 'image/png'};base64,${bytes}`
  return trimmedText([previewUrl, ...asList(images)].find(isUsableImageRef))
}

/** The image list of an entity, or nothing when one of its entries cannot be used. */
export function usableImageList(value: unknown): string[] | undefined {
  if (!Array.isArray(value)) return undefined
  const images = value.filter((image) => !isLegacyAssetImagePlaceholder(image))
  return images.every(isUsableImageRef) ? images.map((image) => image.trim()) : undefined
}
