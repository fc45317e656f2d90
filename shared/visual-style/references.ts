import { asRecord, choice, isRecord, trimmedText } from '@shared/values'
import { cleanText, storedCount } from './stored-values'
import {
  VISUAL_STYLE_REFERENCE_ROLES,
  type VisualStyleProfile,
  type VisualStyleReference,
  type VisualStyleScope,
} from './types'

export function normalizeReference(value: unknown): VisualStyleReference | null {
  if (!isRecord(value)) return null
  const id = cleanText(value.id)
  const sourcePath = cleanText(value.sourcePath)
  if (!id || !sourcePath) return null
  const crop = asRecord(value.crop)
  return {
    id,
    sourcePath,
    cleanPath: cleanText(value.cleanPath, sourcePath),
    role: choice(value.role, VISUAL_STYLE_REFERENCE_ROLES, 'shared'),
    enabled: value.enabled !== false,
    crop: {
      x: storedCount(crop.x),
      y: storedCount(crop.y),
      width: storedCount(crop.width),
      height: storedCount(crop.height),
    },
  }
}

const withForwardSlashes = (value: unknown) => trimmedText(value).replaceAll('\\', '/')

function isPlainAssetPath(path: string): boolean {
  return (
    path.startsWith('assets/') && path.split('/').every((segment) => segment && segment !== '.' && segment !== '..')
  )
}

/** Guards the files that a page names for reading or deleting. A folder is not inside itself. */
export function isPathWithinProjectAssetDirectory(path: unknown, directory: unknown): boolean {
  const file = withForwardSlashes(path)
  const folder = withForwardSlashes(directory).replace(/(?<!\/)\/+$/, '')
  return isPlainAssetPath(file) && isPlainAssetPath(folder) && file.startsWith(`${folder}/`)
}

export const servesScope = ({ role }: VisualStyleReference, scope: VisualStyleScope) =>
  role === scope || role === 'shared'

export const referenceImagePath = (reference: VisualStyleReference) => reference.cleanPath || reference.sourcePath

/** The pictures that go with the image requests of one kind of asset. */
export function enabledVisualStyleReferencePaths(
  profile: VisualStyleProfile | null | undefined,
  scope: VisualStyleScope,
): string[] {
  const references = profile?.references.filter((reference) => reference.enabled && servesScope(reference, scope))
  return [...new Set(references?.map(referenceImagePath))]
}
