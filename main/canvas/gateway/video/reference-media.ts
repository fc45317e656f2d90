import type { MediaKind } from '@main/canvas/media-fetch/media-kinds'
import { readLimitedBody } from '@main/support/download'
import { bareMimeType, referenceImageMime } from '@main/support/media-types'

const MIB = 1024 * 1024

/** Of one reference. */
const MAX_BYTES: Record<MediaKind, number> = { image: 50 * MIB, video: 256 * MIB, audio: 50 * MIB }
export const mediaMaxBytes = (kind: MediaKind): number => MAX_BYTES[kind]

const DEFAULT_MIMES: Record<MediaKind, string> = { image: 'image/png', video: 'video/mp4', audio: 'audio/mpeg' }
const DEFAULT_EXTENSIONS: Record<MediaKind, string> = { image: 'png', video: 'mp4', audio: 'mp3' }
const EXTENSIONS: Record<string, string> = {
  'image/png': 'png',
  'image/jpeg': 'jpg',
  'image/webp': 'webp',
  'image/gif': 'gif',
  'image/bmp': 'bmp',
  'video/mp4': 'mp4',
  'video/webm': 'webm',
  'video/quicktime': 'mov',
  'video/x-matroska': 'mkv',
  'audio/mpeg': 'mp3',
  'audio/mp3': 'mp3',
  'audio/mp4': 'm4a',
  'audio/x-m4a': 'm4a',
  'audio/wav': 'wav',
  'audio/x-wav': 'wav',
  'audio/ogg': 'ogg',
  'audio/flac': 'flac',
}

export function extensionForMime(kind: MediaKind, mimeType: string): string {
  return EXTENSIONS[mimeType.toLowerCase()] ?? DEFAULT_EXTENSIONS[kind]
}

/** A medium on its way to the cloud. */
export interface LoadedMedium {
  bytes: Buffer
  mimeType: string
  fileName: string
}

/** The reference at this index, from zero, as the canvas backend serves it. */
export async function readBoundedMediaResponse(
  response: Response,
  kind: MediaKind,
  index: number,
  maxBytes = mediaMaxBytes(kind),
): Promise<LoadedMedium> {
  try {
    if (!response.ok) throw new Error(`SEEDANCE_REFERENCE_HTTP_${response.status}`)
    const limit = { maxBytes, tooLargeMessage: 'MANAGED_REFERENCE_TOO_LARGE' }
    if (Number(response.headers.get('content-length')) > limit.maxBytes) throw new Error(limit.tooLargeMessage)
    const bytes = await readLimitedBody(response, limit)
    if (!bytes.length) throw new Error('MANAGED_REFERENCE_EMPTY')
    const declared = bareMimeType(response.headers.get('content-type') ?? '') || DEFAULT_MIMES[kind]
    if (!declared.startsWith(`${kind}/`)) throw new Error('MANAGED_REFERENCE_MIME_REJECTED')
    const mimeType = kind === 'image' ? referenceImageMime(bytes, declared) : declared
    return { bytes, mimeType, fileName: `${kind}-${index + 1}.${extensionForMime(kind, mimeType)}` }
  } finally {
    await response.body?.cancel().catch(() => {})
  }
}

const DATA_URL = /^data:([^;,]+);base64,([a-z\d+/]+={0,2})$/i

export function decodeManagedSeedanceDataUrl(
  source: string,
  kind: MediaKind,
  maxBytes = mediaMaxBytes(kind),
): LoadedMedium {
  const [, declared = '', base64 = ''] = DATA_URL.exec(source) ?? []
  if (!base64) throw new Error('SEEDANCE_REFERENCE_DATA_URL_INVALID')
  const stated = declared.trim().toLowerCase()
  if (!stated.startsWith(`${kind}/`)) throw new Error('MANAGED_REFERENCE_MIME_REJECTED')
  const bytes = Buffer.from(base64, 'base64')
  if (!bytes.length) throw new Error('MANAGED_REFERENCE_EMPTY')
  if (bytes.length > maxBytes) throw new Error('MANAGED_REFERENCE_TOO_LARGE')
  const mimeType = kind === 'image' ? referenceImageMime(bytes, stated) : stated
  return { bytes, mimeType, fileName: `${kind}-reference.${extensionForMime(kind, mimeType)}` }
}
