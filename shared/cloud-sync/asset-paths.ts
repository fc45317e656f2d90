// Which files travel. Paths come from the cloud as well, and whatever could lead elsewhere is refused.
import { isAssetRelativePath, slashedPath } from '@shared/images/references'

const WORKSPACE_ASSET_KINDS = [
  'cover',
  'cover-history',
  'character-avatar',
  'character-image',
  'character-audio',
  'scene-image',
  'prop-image',
  'visual-style-image',
  'reference-original',
] as const
export type WorkspaceAssetCandidateKind = (typeof WORKSPACE_ASSET_KINDS)[number]

const REFERENCE_ORIGINAL = /^reference-novels\/([\w.:-]+)\.txt$/

export const referenceOriginalPath = (workId: string) => `reference-novels/${workId}.txt`

/** The work whose raw text lies at the path. */
export const workOfReferenceOriginal = (path: string): string | undefined => REFERENCE_ORIGINAL.exec(path)?.[1]

/** Without a kind, both the assets of projects and the texts of reference works pass. */
export function isAllowedCloudAssetLocalPath(path: unknown, kind?: string): boolean {
  const normalized = slashedPath(path)
  const isOriginal = workOfReferenceOriginal(normalized) !== undefined
  if (kind) return kind === 'reference-original' ? isOriginal : isAssetRelativePath(normalized)
  return isOriginal || isAssetRelativePath(normalized)
}

/** Answers the stored form of the path. */
export function assertAllowedCloudAssetLocalPath(path: unknown, kind?: string): string {
  if (!isAllowedCloudAssetLocalPath(path, kind)) throw new Error('云端资源路径无效')
  return slashedPath(path)
}
