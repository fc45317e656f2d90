import type { EvidenceSnippet } from '@shared/scenes/types'
import { normalizeAssetCandidateName as canonical } from './candidate-name'

interface FoundAsset {
  id: string
  name: string
  evidence: readonly EvidenceSnippet[]
}

/**
 * The name by which the text goes on calling an asset that the author renames; '' when no quote has it. Without it the
 * next extraction would find somebody new. A name that another asset bears would lead astray.
 */
export function nameLeftInText(
  { id, name, evidence }: FoundAsset,
  newName: string,
  assets: readonly { id: string; name: string }[],
): string {
  const former = canonical(name)
  const isLeft =
    former.length > 1 &&
    canonical(newName) !== former &&
    newName.trim() !== '' &&
    evidence.some(({ snippet }) => canonical(snippet).includes(former)) &&
    !assets.some((other) => other.id !== id && canonical(other.name) === former)
  return isLeft ? name.trim() : ''
}
