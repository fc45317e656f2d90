import { sniffImageMime } from '@main/support/media-types'
import { MAX_SCRIPT_SPLIT_ASSET_IMAGES } from '@shared/storyboard/split-context'
import { isOneOf } from '@shared/values'

const EXTENSIONS = { 'image/png': 'png', 'image/jpeg': 'jpg', 'image/webp': 'webp' } as const

type ManagedCodexImageMime = keyof typeof EXTENSIONS

export interface ManagedCodexImage {
  bytes: Uint8Array
  mimeType: ManagedCodexImageMime
}

const MB = 1024 * 1024
export const MAX_CODEX_IMAGE_BYTES = 30 * MB
/** All of a run. */
export const MAX_CODEX_IMAGES_BYTES = 100 * MB

export const codexImageExtension = ({ mimeType }: ManagedCodexImage) => EXTENSIONS[mimeType]

/** What the first bytes show; nothing for a type that the agent does not take. */
export function sniffManagedCodexImageMime(bytes: Uint8Array): ManagedCodexImageMime | undefined {
  const mime = sniffImageMime(bytes)
  return isOneOf(mime, ['image/png', 'image/jpeg', 'image/webp']) ? mime : undefined
}

export function validateManagedCodexImages(images: readonly ManagedCodexImage[]): void {
  if (images.length > MAX_SCRIPT_SPLIT_ASSET_IMAGES) throw new Error('MANAGED_CODEX_TOO_MANY_IMAGES')
  let total = 0
  for (const { bytes, mimeType } of images) {
    total += bytes.length
    if (bytes.length === 0) throw new Error('MANAGED_CODEX_IMAGE_EMPTY')
    if (bytes.length > MAX_CODEX_IMAGE_BYTES) throw new Error('MANAGED_CODEX_IMAGE_TOO_LARGE')
    if (total > MAX_CODEX_IMAGES_BYTES) throw new Error('MANAGED_CODEX_IMAGES_TOO_LARGE')
    if (sniffManagedCodexImageMime(bytes) !== mimeType) throw new Error('MANAGED_CODEX_IMAGE_SIGNATURE_INVALID')
  }
}
