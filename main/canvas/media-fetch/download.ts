import { rm } from 'node:fs/promises'
import { pipeline } from 'node:stream/promises'
import { assetMimeFromExtension, referenceImageMime, sniffImageMime, tellingMimeType } from '@main/support/media-types'
import { createNewFile } from '@main/support/new-file'
import { detectAudioExtension } from '@main/voices/audio'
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

/** By the bytes, for what came without a type that says anything. It may be paid for. */
function sniffMime(bytes: Buffer, kind: MediaKind): string {
  try {
    const sniffed = kind === 'audio' ? assetMimeFromExtension(detectAudioExtension(bytes)) : sniffImageMime(bytes)
    if (sniffed?.startsWith(`${kind}/`)) return sniffed
  } catch {
    // No sound either.
  }
  throw new Error('MANAGED_REFERENCE_MIME_REJECTED')
}

/** The type is empty where the answer names none that says anything. */
async function openDownload(url: URL, kind: MediaKind, options: DownloadOptions) {
  const { maxBytes = MANAGED_CANVAS_REFERENCE_MAX_BYTES, dependencies } = options
  const response = await openPublicMedia(url, {}, dependencies)
  let mimeType = ''
  let declaredLength: number | undefined
  checkResponse(response, () => {
    const { status, headers } = response
    if (status < 200 || status > 299) throw new Error(`MANAGED_REFERENCE_HTTP_${status}`)
    mimeType = tellingMimeType(headers.get('content-type')) && allowedMime(headers, kind)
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
  if (!mimeType) return { bytes, mimeType: sniffMime(bytes, kind) }
  return { bytes, mimeType: kind === 'image' ? referenceImageMime(bytes, mimeType) : mimeType }
}

export interface VideoDownloadOptions extends DownloadOptions {
  onProgress?(receivedBytes: number, totalBytes: number | undefined): void
}

/** Writes a video as it arrives; the caller looks whether it is one. Whatever lay at the path goes first, and nothing stays there after a failure. */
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
    await pipeline(counted, await createNewFile(targetPath, { mode: 0o600, flush: true }))
    if (!byteLength) throw new Error('MANAGED_REFERENCE_EMPTY')
    if (declaredLength !== undefined && declaredLength !== byteLength) throw new Error('MANAGED_REFERENCE_INCOMPLETE')
    return { byteLength, mimeType }
  } catch (error) {
    await rm(targetPath, { force: true })
    throw error
  }
}
