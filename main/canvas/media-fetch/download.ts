import { createWriteStream } from 'node:fs'
import { rm } from 'node:fs/promises'
import { pipeline } from 'node:stream/promises'
import { referenceImageMime } from '@main/support/media-types'
import { MANAGED_CANVAS_REFERENCE_MAX_BYTES } from './limits'
import type { MediaKind } from './media-kinds'
import {
  allowedMime,
  assertSafeReferenceUrl,
  cappedBody,
  checkResponse,
  openPublicMedia,
  parseContentLength,
} from './open'
import type { ManagedMediaDependencies } from './types'

export interface DownloadOptions {
  maxBytes?: number
  dependencies?: ManagedMediaDependencies
}

async function openDownload(url: URL, kind: MediaKind, options: DownloadOptions) {
  const { maxBytes = MANAGED_CANVAS_REFERENCE_MAX_BYTES, dependencies } = options
  const response = await openPublicMedia(url, {}, dependencies)
  let mimeType = ''
  let declaredLength: number | undefined
  checkResponse(response, () => {
    const { status, headers } = response
    if (status < 200 || status > 299) throw new Error(`MANAGED_REFERENCE_HTTP_${status}`)
    mimeType = allowedMime(headers, kind)
    declaredLength = parseContentLength(headers)
    if (declaredLength === 0 || (declaredLength ?? 0) > maxBytes) throw new Error('MANAGED_REFERENCE_TOO_LARGE')
  })
  return { mimeType, declaredLength, body: cappedBody(response, maxBytes) }
}

export async function downloadManagedCanvasMediaAsBuffer(
  source: string,
  kind: MediaKind,
  options: DownloadOptions = {},
): Promise<{ bytes: Buffer; mimeType: string }> {
  const { mimeType, body } = await openDownload(assertSafeReferenceUrl(source.trim()), kind, options)
  const chunks: Uint8Array[] = []
  for await (const chunk of body) chunks.push(chunk)
  const bytes = Buffer.concat(chunks)
  if (!bytes.length) throw new Error('MANAGED_REFERENCE_EMPTY')
  return { bytes, mimeType: kind === 'image' ? referenceImageMime(bytes, mimeType) : mimeType }
}

export interface VideoDownloadOptions extends DownloadOptions {
  onProgress?(receivedBytes: number, totalBytes: number | undefined): void
}

/** Writes a video as it arrives. Whatever lay at the path goes first, and nothing stays there after a failure. */
export async function downloadManagedCanvasMediaToFile(
  source: string,
  targetPath: string,
  options: VideoDownloadOptions = {},
): Promise<{ byteLength: number; mimeType: string }> {
  const url = assertSafeReferenceUrl(source.trim())
  await rm(targetPath, { force: true })
  try {
    const { mimeType, declaredLength, body } = await openDownload(url, 'video', options)
    let byteLength = 0
    options.onProgress?.(0, declaredLength)
    async function* counted() {
      for await (const chunk of body) {
        byteLength += chunk.length
        options.onProgress?.(byteLength, declaredLength)
        yield chunk
      }
    }
    await pipeline(counted, createWriteStream(targetPath, { flags: 'wx', mode: 0o600, flush: true }))
    if (!byteLength) throw new Error('MANAGED_REFERENCE_EMPTY')
    if (declaredLength !== undefined && declaredLength !== byteLength) throw new Error('MANAGED_REFERENCE_INCOMPLETE')
    return { byteLength, mimeType }
  } catch (error) {
    await rm(targetPath, { force: true })
    throw error
  }
}
