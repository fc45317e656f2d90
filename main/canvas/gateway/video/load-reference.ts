import { readFile, stat } from 'node:fs/promises'
import { join, parse } from 'node:path'
import { downloadManagedCanvasMediaAsBuffer } from '@main/canvas/media-fetch/download'
import type { MediaKind } from '@main/canvas/media-fetch/media-kinds'
import { assetMimeFromExtension, referenceImageMime } from '@main/support/media-types'
import { unlessMissing } from '@main/support/missing'
import { managedAssetIdOf } from '@shared/canvas/asset-reference'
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

type Sources = Pick<
  CanvasGatewayOptions,
  'resolveExistingReference' | 'resolveLocalAssetSource' | 'managedReferenceDownload'
>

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

/** An asset whose file lies on this machine: nobody has to upload it only to read it back. */
export async function loadLocalAsset(
  source: string,
  kind: MediaKind,
  { projectId }: CanvasMediaContext,
  { resolveLocalAssetSource }: Pick<CanvasGatewayOptions, 'resolveLocalAssetSource'>,
  maxBytes = mediaMaxBytes(kind),
): Promise<LoadedMedium | undefined> {
  const assetId = managedAssetIdOf(source)
  // Why it can't be read is told by the way through the cloud.
  const local = assetId && (await resolveLocalAssetSource(assetId, projectId).catch(() => null))
  if (!local) return undefined
  if ('dataUrl' in local) return decodeManagedSeedanceDataUrl(local.dataUrl, kind, maxBytes)
  const file = join(local.rootPath, local.relativePath)
  const size = (await unlessMissing(stat(file)))?.size
  if (!size) return undefined
  if (size > maxBytes) throw new Error('MANAGED_REFERENCE_TOO_LARGE')
  const bytes = await readFile(file)
  const stated = assetMimeFromExtension(parse(file).ext)
  const mimeType = kind === 'image' ? referenceImageMime(bytes, stated) : stated
  return { bytes, mimeType, fileName: `${parse(file).name}.${extensionForMime(kind, mimeType)}` }
}

/** Reads one reference, wherever the canvas has it from. `index` counts the references of its kind from 0. */
export async function loadSeedanceMedia(
  source: string,
  kind: MediaKind,
  index: number,
  context: CanvasMediaContext,
  sources: Sources,
  maxBytes = mediaMaxBytes(kind),
): Promise<LoadedMedium> {
  const { resolveExistingReference, managedReferenceDownload: dependencies } = sources
  const address = source.trim()
  if (!address) throw new Error('SEEDANCE_REFERENCE_SOURCE_REQUIRED')
  if (/^data:/i.test(address)) return decodeManagedSeedanceDataUrl(address, kind, maxBytes)

  async function downloaded(url: string): Promise<LoadedMedium> {
    const medium = await downloadManagedCanvasMediaAsBuffer(url, kind, { maxBytes, dependencies })
    return { ...medium, fileName: `${kind}-${index + 1}.${extensionForMime(kind, medium.mimeType)}` }
  }
  const local = await loadLocalAsset(address, kind, context, sources, maxBytes)
  if (local) return local
  const managed = await resolveExistingReference(address, context.projectId)
  if (managed) return downloaded(managed)
  const own = await loadCanvasMedium(address, kind, index, context, maxBytes)
  if (own) return own
  if (/^https:/i.test(address)) return downloaded(address)
  throw new Error('SEEDANCE_REFERENCE_NOT_CLOUD_BACKED')
}
