import { downloadManagedCanvasMediaAsBuffer } from '@main/canvas/media-fetch/download'
import { decodeManagedCanvasImageDataUrl } from '@main/canvas/media-fetch/reference-images'
import {
  MAX_CODEX_IMAGE_BYTES,
  MAX_CODEX_IMAGES_BYTES,
  type ManagedCodexImage,
  sniffManagedCodexImageMime,
} from '@main/coding-agent/images'
import { readLimitedBody } from '@main/support/download'
import { referenceImageMime } from '@main/support/media-types'
import type { CanvasMediaContext } from '../canvas-origin'
import type { CanvasGatewayOptions } from '../options'
import { canvasAddressOf } from '../video/load-reference'

type Sources = Pick<CanvasGatewayOptions, 'resolveExistingReference' | 'managedReferenceDownload'>

const TOO_LARGE = 'MANAGED_CODEX_IMAGE_TOO_LARGE'

function toManagedCodexImage(bytes: Uint8Array, declaredMime: string): ManagedCodexImage {
  // Tells apart what is no image from an image of another type.
  referenceImageMime(bytes, declaredMime)
  const mimeType = sniffManagedCodexImageMime(bytes)
  if (!mimeType) throw new Error('MANAGED_CODEX_IMAGE_MIME_REJECTED')
  if (bytes.length > MAX_CODEX_IMAGE_BYTES) throw new Error(TOO_LARGE)
  return { bytes, mimeType }
}

async function readCanvasImage(response: Response): Promise<ManagedCodexImage> {
  const { ok, status, headers, body } = response
  try {
    if (!ok) throw new Error(`MANAGED_CODEX_LOCAL_IMAGE_HTTP_${status}`)
    if (Number(headers.get('content-length')) > MAX_CODEX_IMAGE_BYTES) throw new Error(TOO_LARGE)
    const bytes = await readLimitedBody(response, { maxBytes: MAX_CODEX_IMAGE_BYTES, tooLargeMessage: TOO_LARGE })
    if (!bytes.length) throw new Error('MANAGED_CODEX_IMAGE_EMPTY')
    return toManagedCodexImage(bytes, headers.get('content-type') ?? '')
  } finally {
    await body?.cancel().catch(() => {})
  }
}

/** The images in the order of their sources, which are data URLs, assets of the project, or media of the canvas. */
export async function loadManagedCodexImages(
  sources: readonly string[],
  { projectId, origin, sourceToken }: CanvasMediaContext,
  { resolveExistingReference, managedReferenceDownload: dependencies }: Sources,
): Promise<ManagedCodexImage[]> {
  async function load(source: string): Promise<ManagedCodexImage> {
    if (source.startsWith('data:')) {
      const { bytes, mime } = decodeManagedCanvasImageDataUrl(source)
      return toManagedCodexImage(bytes, mime)
    }
    const asset = await resolveExistingReference(source, projectId)
    if (asset) {
      const options = { maxBytes: MAX_CODEX_IMAGE_BYTES, dependencies }
      const { bytes, mimeType } = await downloadManagedCanvasMediaAsBuffer(asset, 'image', options)
      return toManagedCodexImage(bytes, mimeType)
    }
    const address = canvasAddressOf(source, origin)
    if (!address) throw new Error('MANAGED_CODEX_IMAGE_NOT_MANAGED')
    if (!sourceToken) throw new Error('MANAGED_CODEX_LOCAL_SOURCE_TOKEN_REQUIRED')
    return readCanvasImage(await fetch(address, { headers: { 'X-VQ-Canvas-Token': sourceToken }, redirect: 'error' }))
  }

  const images: ManagedCodexImage[] = []
  let total = 0
  for (const source of sources) {
    const image = await load(source)
    total += image.bytes.length
    if (total > MAX_CODEX_IMAGES_BYTES) throw new Error('MANAGED_CODEX_IMAGES_TOO_LARGE')
    images.push(image)
  }
  return images
}
