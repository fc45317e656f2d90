import { normalizeManagedCanvasReferenceImages } from '@main/canvas/media-fetch/reference-images'
import { toDataUrl } from '@main/cloud/images/image-data'
import { readCanvasMediaContext } from '../canvas-origin'
import type { GatewayExchange } from '../exchange'
import { withDetails } from '../failure-details'
import { loadCanvasMedium, loadLocalAsset } from '../video/load-reference'

/** The references of an image as data URLs, the one form that the cloud takes. */
export async function loadImageReferences(exchange: GatewayExchange, sources: readonly string[]): Promise<string[]> {
  const { options } = exchange.gateway
  const context = readCanvasMediaContext(exchange)

  /** An address that anybody may read, or the image itself. */
  async function publicForm(source: string, index: number): Promise<string> {
    if (source.startsWith('data:')) return source
    const local = await loadLocalAsset(source, 'image', context, options)
    const address = local ? undefined : await options.resolveExistingReference(source, context.projectId)
    if (address) return address
    const own = local ?? (await loadCanvasMedium(source, 'image', index, context))
    return own ? toDataUrl(own.mimeType, own.bytes.toString('base64')) : source
  }

  const images: string[] = []
  for (const [index, source] of sources.entries()) {
    exchange.hungUp.throwIfAborted()
    try {
      images.push(await publicForm(source, index))
    } catch (error) {
      throw withDetails(error, { referenceIndex: index + 1, referenceKind: 'image' })
    }
  }
  return normalizeManagedCanvasReferenceImages(images, options.managedReferenceDownload)
}
