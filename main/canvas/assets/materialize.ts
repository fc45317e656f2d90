// Puts images of the workspace where the canvas reads them, each content once.
// It has no caller in the studio: it stands ready for programs that build on the host.
import { readFile, stat } from 'node:fs/promises'
import { extname, join, posix } from 'node:path'
import { ASSETS_DIR_NAME } from '@main/asset-files/paths'
import { canvasPath } from '@main/projects/places'
import { writeFileAtomic } from '@main/support/atomic-file'
import { sha256Of } from '@main/support/file-digests'
import { referenceImageMime } from '@main/support/media-types'
import type { WorkspaceStore } from '@main/workspace/store'
import type { CanvasImageReference } from '@shared/canvas/image-reference'
import { vqCanvasImportSegment, windowsReservedPathSegment } from '@shared/canvas/scope-storage'
import { isAssetRelativePath, slashedPath } from '@shared/images/references'
import { dropUndefined } from '@shared/values'
import { managedAssetId } from './managed-index'
import { isSafeReferenceFile } from './safe-file'

const MATERIALIZED_REFERENCE_CACHE_LIMIT = 500
const IMAGE_DATA_URL = /^data:image\/([A-Za-z\d+.-]+);base64,([\s\S]+)$/
/**
 * Catches the digest in the address of an image that was imported before.
 */
const IMPORTS_PATH = /^\/vq-canvas-imports\/[^/]+\/([\da-f]{64})\//i
/**
 * Refuses characters that Windows bars from file names, control characters, a dot or space at the
 * end, and empty segments. The segment .. falls under the rule for the last dot.
 */
const UNSAFE_SEGMENT = /[<>:"|?*\p{Cc}]|[. ]$|^$/u

const IMAGE_TYPES: Partial<Record<string, string>> = {
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.webp': 'image/webp',
  '.gif': 'image/gif',
  '.bmp': 'image/bmp',
  '.svg': 'image/svg+xml',
  '.avif': 'image/avif',
}

/** Where the image lies in the team's library. */
interface CloudLibraryItem {
  cloudProjectId: string
  cloudNodeId: string
  cloudMediaId: string
  sha256: string
  revision: number
}

export interface MaterializeOptions {
  workspace: Pick<WorkspaceStore, 'assets' | 'dataDirectory'>
  /**
   * Replaces the status that would be set otherwise. A call with a status or with cloud ids
   * bypasses the cache.
   */
  status?: string
  cloud?: CloudLibraryItem
}

interface Materialized {
  /**
   * Path of the copy on disk, checked again before a cached reference is returned.
   */
  target: string
  reference: CanvasImageReference
  /** Of the workspace's file, which can be replaced under its name. */
  version: string
}

interface FoundImage {
  /**
   * Absent as long as nothing was read, which is how a missing image is told from a found one.
   */
  bytes?: Buffer
  label: string
  extension: string
}

/**
 * Shared by all projects for as long as the process runs, so the keys hold project and data
 * directory. A Map keeps the order of insertion, which puts the oldest entry first.
 */
const materialized = new Map<string, Materialized>()

/**
 * Deleting first moves a known key to the end. With 501 entries the first one goes and 500 are
 * left. A hit does not move an entry, so age counts from the last storing, not the last use.
 */
function rememberMaterializedReference(key: string, entry: Materialized): void {
  materialized.delete(key)
  materialized.set(key, entry)
  const [oldest] = materialized.keys()
  if (materialized.size > MATERIALIZED_REFERENCE_CACHE_LIMIT && oldest !== undefined) materialized.delete(oldest)
}

/**
 * Shows that a file was replaced without reading it. It rejects if the file is missing, so the
 * file has to be checked before.
 */
async function versionOf(file: string): Promise<string> {
  const { size, mtimeMs } = await stat(file)
  return `${size} ${mtimeMs}`
}

/**
 * An input that does not match gives no subtype and so undefined. JPEG in any case becomes .jpg,
 * and the label is then image.jpg.
 */
function readInlineImage(input: string): FoundImage | undefined {
  const [, subtype, base64 = ''] = IMAGE_DATA_URL.exec(input) ?? []
  if (!subtype) return undefined
  const extension = `.${subtype.toLowerCase().replace(/^jpeg$/, 'jpg')}`
  return { bytes: Buffer.from(base64, 'base64'), label: `image${extension}`, extension }
}

/** An image that cannot be put there is described all the same. */
function describeMissingImage(
  projectId: string,
  input: string,
  { label, extension }: FoundImage,
  { cloud, status }: MaterializeOptions,
): CanvasImageReference {
  const known = { source: input, sourcePath: input }
  // With cloud ids a web address counts as active, although nothing was fetched.
  if (cloud && /^https?:\/\//i.test(input)) {
    return {
      ...known,
      ...cloud,
      label: cloud.cloudMediaId || label,
      assetId: `cloud-media:${cloud.cloudMediaId}`,
      sourceKind: 'cloud-library',
      status: status ?? 'active',
    }
  }
  const imported = IMPORTS_PATH.exec(input)?.[1]?.toLowerCase()
  // Fields without a value are dropped, such as the type of an unknown extension. The cloud ids
  // come after sha256, so their digest wins over the one from the path.
  return dropUndefined({
    ...known,
    label,
    assetId: imported ? `sha256:${imported}` : managedAssetId(projectId, 'image', input),
    sha256: imported,
    cacheKey: imported && input,
    mime: IMAGE_TYPES[extension],
    sourceKind: cloud ? 'cloud-library' : 'local-graph',
    ...cloud,
    status: status ?? 'unresolved',
  })
}

async function storeImage(
  projectId: string,
  input: string,
  { bytes, label, extension }: FoundImage & { bytes: Buffer },
  { workspace, cloud, status }: MaterializeOptions,
): Promise<Omit<Materialized, 'version'>> {
  // Bytes whose signature does not fit throw here, before anything is written.
  const mime = referenceImageMime(bytes, IMAGE_TYPES[extension] ?? 'image/png')
  const digest = sha256Of(bytes)
  const name = vqCanvasImportSegment(label.replace(/\.[^.]*$/, ''), 'image')
  // The extension follows the bytes: bell.png with JPEG content is stored as bell.jpg, while its
  // label stays bell.png.
  const fileName = `${name}.${mime === 'image/jpeg' ? 'jpg' : mime.slice('image/'.length)}`
  // The digest is a folder of its own, so equal bytes under an equal name share one file within a
  // project, and changed bytes never overwrite an older copy.
  const segments = [vqCanvasImportSegment(projectId, 'project'), digest, fileName]

  const imports = canvasPath(workspace.dataDirectory, 'imports')
  const target = join(imports, ...segments)
  // Whoever else writes it now writes the same bytes.
  if (!(await isSafeReferenceFile(imports, target))) await writeFileAtomic(target, bytes)

  // Encoded piece by piece, so that the slashes between the segments remain.
  const source = `/vq-canvas-imports/${segments.map(encodeURIComponent).join('/')}`
  // The cloud's digest is taken out, or the spread below would put it in place of the digest of
  // the stored bytes.
  const { sha256: _, ...cloudIds } = cloud ?? {}
  const reference: CanvasImageReference = {
    source,
    cacheKey: source,
    label,
    assetId: `sha256:${digest}`,
    sha256: digest,
    sizeBytes: bytes.length,
    mime,
    sourcePath: input,
    ...cloudIds,
    sourceKind: cloud ? 'cloud-library' : 'local-graph',
    status: status ?? 'active',
  }
  return { target, reference }
}

/** Nothing for an empty input, and for a path that no file of the workspace can have. */
export async function materializeVqCanvasImageReference(
  projectId: string,
  stored: string,
  options: MaterializeOptions,
): Promise<CanvasImageReference | undefined> {
  const input = stored.trim()
  if (!input) return undefined
  const { workspace, status, cloud } = options
  const { dataDirectory, assets } = workspace
  const path = slashedPath(input)
  const label = posix.basename(path) || 'image'
  const unread: FoundImage = { label, extension: extname(label).toLowerCase() }
  // Whatever does not lie in the assets folder is never looked up on disk: a data URL brings its
  // own bytes, and the rest is only described.
  if (!path.startsWith(`${ASSETS_DIR_NAME}/`)) {
    const found = readInlineImage(input) ?? unread
    // Also taken for base64 that decodes to no bytes at all.
    if (!found.bytes?.length) return describeMissingImage(projectId, input, found, options)
    return (await storeImage(projectId, input, { ...found, bytes: found.bytes }, options)).reference
  }

  const segments = path.split('/')
  // Tested before the path is joined or given to localFile, so that no segment leads out of the
  // folder.
  const isUnsafe = segments.some((segment) => UNSAFE_SEGMENT.test(segment) || windowsReservedPathSegment(segment))
  if (isUnsafe || !isAssetRelativePath(path)) return undefined
  // What the cloud cannot deliver now is missing here.
  await assets.localFile(path).catch(() => undefined)
  const file = join(dataDirectory, ...segments)
  if (!(await isSafeReferenceFile(join(dataDirectory, ASSETS_DIR_NAME), file))) {
    return describeMissingImage(projectId, input, unread, options)
  }
  // Status and cloud ids shape the reference but are not in the key, so such results are not
  // cached.
  const key = status === undefined && !cloud ? JSON.stringify([projectId, dataDirectory, input]) : undefined
  // Taken before the bytes are read. If the file is replaced in between, the entry has the older
  // version, and the next call stores the image anew.
  const version = await versionOf(file)
  const known = key === undefined ? undefined : materialized.get(key)
  const imports = canvasPath(dataDirectory, 'imports')
  // A hit needs both an unchanged source and a copy that is still there. Callers get the same
  // object each time and must not change it.
  if (known?.version === version && (await isSafeReferenceFile(imports, known.target))) return known.reference

  const bytes = await readFile(file)
  if (!bytes.length) return describeMissingImage(projectId, input, unread, options)
  const entry = await storeImage(projectId, input, { ...unread, bytes }, options)
  // Remembered only after storing succeeded, so a failed write is tried again on the next call.
  if (key !== undefined) rememberMaterializedReference(key, { ...entry, version })
  return entry.reference
}
