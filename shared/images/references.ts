import { asText, trimmedList, trimmedText } from '@shared/values'
import type { CloudAssetMediaReference } from './types'

const GRADIENT = /^(?:repeating-)?(?:linear|radial|conic)-gradient\(/i
const CLOUD_MEDIA = /^cloud-asset:\/\/([^/]+)\/([^/]+)$/i
const IMAGE_DATA_URL = /^data:image\/[a-z0-9.+-]+;base64,/i
const PROJECT_FILE = /^assets\/projects\/[^/]+\/./
const UNSAFE_SEGMENT = /(?:^|\/)\.{0,2}(?:\/|$)|[\\\0]/

/** A stored path: trimmed, cut and written with forward slashes. */
export function slashedPath(value: unknown, max?: number): string {
  return trimmedText(value, max).replaceAll('\\', '/')
}

/** A path below the workspace's `assets` folder that cannot lead out of it. */
export function isAssetRelativePath(value: unknown): boolean {
  const path = asText(value)
  return path.startsWith('assets/') && !UNSAFE_SEGMENT.test(path)
}

/** A file in the asset folder of some project. */
export function isManagedImagePath(value: unknown): boolean {
  return isAssetRelativePath(value) && PROJECT_FILE.test(asText(value))
}

export function isImageDataUrl(value: unknown): boolean {
  return IMAGE_DATA_URL.test(asText(value))
}

/** Old workspaces stored a CSS gradient where an entity had no image yet. */
export function isLegacyAssetImagePlaceholder(value: unknown): boolean {
  return GRADIENT.test(trimmedText(value))
}

export function normalizeAssetImageValues(value: unknown, limit = 1000): string[] {
  const images = trimmedList(value).filter((image) => !GRADIENT.test(image))
  return [...new Set(images)].slice(0, limit)
}

/** The form in which image lists are compared and hashed: forward slashes, no blanks or repeats, the given order. */
export function normalizeWorkspaceImagePaths(value: unknown): string[] {
  return [...new Set(trimmedList(value).map((path) => slashedPath(path)))]
}

export function parseCloudAssetMediaReference(value: unknown): CloudAssetMediaReference | null {
  const [, project, media] = CLOUD_MEDIA.exec(trimmedText(value)) ?? []
  if (!project || !media) return null
  try {
    const projectId = decodeURIComponent(project).trim()
    const mediaId = decodeURIComponent(media).trim()
    return projectId && mediaId ? { projectId, mediaId } : null
  } catch {
    return null
  }
}

export function isCloudAssetMediaReference(value: unknown): boolean {
  return parseCloudAssetMediaReference(value) !== null
}

/** Empty when either id is blank. */
export function cloudAssetMediaReference(projectId: string, mediaId: string): string {
  const project = encodeURIComponent(trimmedText(projectId))
  const media = encodeURIComponent(trimmedText(mediaId))
  return project && media ? `cloud-asset://${project}/${media}` : ''
}
