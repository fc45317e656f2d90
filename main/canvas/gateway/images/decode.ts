import { downloadManagedCanvasMediaAsBuffer } from '@main/canvas/media-fetch/download'
import type { ManagedMediaDependencies } from '@main/canvas/media-fetch/types'
import { bareMimeType } from '@main/support/media-types'
import { asText, trimmedList, trimmedText, type UnknownRecord } from '@shared/values'
import { MANAGED_IMAGE_OUTPUT_MAX_BYTES } from './limits'
import type { DecodedImage, ManagedImageExtension } from './types'

const DATA_URL_HEAD = /^data:(image\/[a-z\d.+-]+);base64$/i
const BASE64 = /^[A-Za-z\d+/]+={0,2}$/

const EXTENSIONS: Partial<Record<string, ManagedImageExtension>> = {
  'image/png': 'png',
  'image/jpeg': 'jpg',
  'image/jpg': 'jpg',
  'image/webp': 'webp',
  'image/gif': 'gif',
}

export const managedImageExtension = (mimeType: string) => EXTENSIONS[bareMimeType(mimeType)]

function requireExtension(mimeType: string): ManagedImageExtension {
  const extension = managedImageExtension(mimeType)
  if (!extension) throw new Error('CANVAS_MANAGED_IMAGE_MIME_UNSUPPORTED')
  return extension
}

function decodeBase64(base64: string, mimeType: string): DecodedImage {
  if (!BASE64.test(base64)) throw new Error('CANVAS_MANAGED_IMAGE_BASE64_INVALID')
  const extension = requireExtension(mimeType)
  const bytes = Buffer.from(base64, 'base64')
  if (!bytes.length) throw new Error('CANVAS_MANAGED_IMAGE_EMPTY')
  if (bytes.length > MANAGED_IMAGE_OUTPUT_MAX_BYTES) throw new Error('CANVAS_MANAGED_IMAGE_TOO_LARGE')
  return { bytes, mimeType, extension }
}

/** The one image of a cloud's answer, in whichever form it came; nothing when the answer has none. */
export async function decodeManagedImageOutputPayload(
  payload: UnknownRecord,
  dependencies?: ManagedMediaDependencies,
): Promise<DecodedImage | undefined> {
  const base64 = trimmedText(payload.imageBase64)
  if (base64) return decodeBase64(base64, bareMimeType(asText(payload.mimeType)) || 'image/png')

  const [address = ''] = trimmedList([payload.imageUrl, payload.url])
  if (address.startsWith('data:')) {
    const [head = '', content = ''] = address.split(',', 2)
    const [, mimeType] = DATA_URL_HEAD.exec(head) ?? []
    if (!mimeType) throw new Error('CANVAS_MANAGED_IMAGE_DATA_URL_INVALID')
    return decodeBase64(content.trim(), mimeType.toLowerCase())
  }
  if (!/^https:\/\//i.test(address)) return undefined
  const maxBytes = MANAGED_IMAGE_OUTPUT_MAX_BYTES
  const image = await downloadManagedCanvasMediaAsBuffer(address, 'image', { maxBytes, dependencies })
  return { ...image, extension: requireExtension(image.mimeType) }
}
