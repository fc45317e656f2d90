import { downloadManagedCanvasMediaAsBuffer } from '@main/canvas/media-fetch/download'
import type { MediaKind } from '@main/canvas/media-fetch/media-kinds'
import { isAllowedCanvasLocalMediaPath } from '@shared/canvas/local-media'
import type { CanvasMediaContext } from '../canvas-origin'
import type { CanvasGatewayOptions } from '../options'
import {
  decodeManagedSeedanceDataUrl,
  extensionForMime,
  type LoadedMedium,
  mediaMaxBytes,
  readBoundedMediaResponse,
} from './reference-media'

type Sources = Pick<CanvasGatewayOptions, 'resolveExistingReference' | 'managedReferenceDownload'>

/** The address under which the running canvas serves the source; nothing when it lies elsewhere. */
export function canvasAddressOf(source: string, origin: string): URL | undefined {
  if (!origin || !URL.canParse(source, origin)) return undefined
  const url = new URL(source, origin)
  return url.origin === origin && isAllowedCanvasLocalMediaPath(url.pathname) ? url : undefined
}

/** Reads what the running canvas itself serves; answers nothing for a source that lies elsewhere. */
export async function loadCanvasMedium(
  source: string,
  kind: MediaKind,
  index: number,
  { origin, sourceToken }: CanvasMediaContext,
  maxBytes?: number,
): Promise<LoadedMedium | undefined> {
  const address = canvasAddressOf(source, origin)
  if (!address) return undefined
  if (!sourceToken) throw new Error('SEEDANCE_LOCAL_SOURCE_TOKEN_REQUIRED')
  const headers = { 'X-VQ-Canvas-Token': sourceToken }
  return readBoundedMediaResponse(await fetch(address, { headers, redirect: 'error' }), kind, index, maxBytes)
}

/** Reads one reference, wherever the canvas has it from. `index` counts the references of its kind from 0. */
export async function loadSeedanceMedia(
  source: string,
  kind: MediaKind,
  index: number,
  context: CanvasMediaContext,
  { resolveExistingReference, managedReferenceDownload: dependencies }: Sources,
  maxBytes = mediaMaxBytes(kind),
): Promise<LoadedMedium> {
  const address = source.trim()
  if (!address) throw new Error('SEEDANCE_REFERENCE_SOURCE_REQUIRED')
  if (/^data:/i.test(address)) return decodeManagedSeedanceDataUrl(address, kind, maxBytes)

  async function downloaded(url: string): Promise<LoadedMedium> {
    const medium = await downloadManagedCanvasMediaAsBuffer(url, kind, { maxBytes, dependencies })
    return { ...medium, fileName: `${kind}-${index + 1}.${extensionForMime(kind, medium.mimeType)}` }
  }
  const managed = await resolveExistingReference(address, context.projectId)
  if (managed) return downloaded(managed)
  const own = await loadCanvasMedium(address, kind, index, context, maxBytes)
  if (own) return own
  if (/^https:/i.test(address)) return downloaded(address)
  throw new Error('SEEDANCE_REFERENCE_NOT_CLOUD_BACKED')
}
