import { referenceImageMime } from '@main/support/media-types'
import { trimmedList } from '@shared/values'
import { type DownloadOptions, downloadManagedCanvasMediaAsBuffer } from './download'
import { MANAGED_CANVAS_REFERENCE_MAX_BYTES, MANAGED_CANVAS_REFERENCE_TOTAL_MAX_BYTES } from './limits'
import type { ManagedMediaDependencies } from './types'

const IMAGE_DATA_URL = /^data:(image\/(?:png|jpeg|webp|gif|bmp));base64,([A-Za-z\d+/]+={0,2})$/i

const toDataUrl = (bytes: Buffer, mimeType: string) => `data:${mimeType};base64,${bytes.toString('base64')}`

/** The type is the one that the bytes have, whatever the address says. */
export function decodeManagedCanvasImageDataUrl(dataUrl: string): { mime: string; bytes: Buffer } {
  const [, declaredMime = '', base64 = ''] = IMAGE_DATA_URL.exec(dataUrl) ?? []
  if (!base64) throw new Error('MANAGED_REFERENCE_DATA_URL_INVALID')
  const bytes = Buffer.from(base64, 'base64')
  return { mime: referenceImageMime(bytes, declaredMime), bytes }
}

export async function downloadManagedCanvasReferenceAsDataUrl(
  source: string,
  options?: DownloadOptions,
): Promise<{ dataUrl: string; byteLength: number }> {
  const { bytes, mimeType } = await downloadManagedCanvasMediaAsBuffer(source, 'image', options)
  return { dataUrl: toDataUrl(bytes, mimeType), byteLength: bytes.length }
}

/** Data URLs of all the images, which may lie anywhere on the internet. One that fails, fails them all. */
export async function normalizeManagedCanvasReferenceImages(
  sources: readonly unknown[],
  dependencies?: ManagedMediaDependencies,
): Promise<string[]> {
  const images: string[] = []
  let remaining = MANAGED_CANVAS_REFERENCE_TOTAL_MAX_BYTES
  for (const source of trimmedList(sources)) {
    if (source.startsWith('data:')) {
      const { mime, bytes } = decodeManagedCanvasImageDataUrl(source)
      if (bytes.length > MANAGED_CANVAS_REFERENCE_MAX_BYTES) throw new Error('MANAGED_REFERENCE_TOO_LARGE')
      if (bytes.length > remaining) throw new Error('MANAGED_REFERENCE_TOTAL_TOO_LARGE')
      remaining -= bytes.length
      images.push(toDataUrl(bytes, mime))
    } else {
      if (remaining <= 0) throw new Error('MANAGED_REFERENCE_TOTAL_TOO_LARGE')
      const maxBytes = Math.min(MANAGED_CANVAS_REFERENCE_MAX_BYTES, remaining)
      const { dataUrl, byteLength } = await downloadManagedCanvasReferenceAsDataUrl(source, { maxBytes, dependencies })
      remaining -= byteLength
      images.push(dataUrl)
    }
  }
  return images
}
