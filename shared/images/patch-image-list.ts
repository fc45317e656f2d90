import { asList } from '@shared/values'
import { isCloudAssetMediaReference, normalizeWorkspaceImagePaths, slashedPath } from './references'

/** The image references of several lists from outside, each once. Only files below `assets/` are accepted. */
export function mergePatchImageList(...lists: unknown[]): string[] {
  const accepted = new Set<string>()
  const rejected: string[] = []
  for (const entry of lists.flatMap(asList)) {
    const path = slashedPath(entry)
    if (path.startsWith('assets/') && !path.includes('..') && !path.includes('\0')) accepted.add(path)
    else if (path) rejected.push(path.slice(0, 256))
  }
  if (rejected.length > 0) {
    console.warn('[workspace-image-authority] rejected non-persisted graph image references', {
      count: rejected.length,
      samples: rejected.slice(0, 3),
    })
  }
  return [...accepted]
}

/** Managed paths and cloud references, in the given order. */
export function storedImageReferences(images: unknown): string[] {
  const given = normalizeWorkspaceImagePaths(images)
  const files = new Set(mergePatchImageList(given.filter((image) => !isCloudAssetMediaReference(image))))
  return given.filter((image) => files.has(image) || isCloudAssetMediaReference(image))
}
