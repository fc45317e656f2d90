import type { CoReadingAsset, CoReadingCandidate } from '@shared/co-reading/types'

/** Which ticked candidates go onto cards that exist. One choice that cannot be followed withholds them all. */
export function resolveReviewReuse(
  candidates: readonly CoReadingCandidate[],
  selected: readonly string[],
  choices: Readonly<Record<string, string>>,
  assets: readonly CoReadingAsset[],
): { invalidIds: Set<string>; reuse?: Record<string, string> } {
  const ticked = new Set(selected)
  const invalidIds = new Set<string>()
  const reuse: Record<string, string> = {}
  for (const { id, kind } of candidates) {
    const choice = ticked.has(id) && choices[id]
    if (!choice) continue
    if (assets.some((asset) => asset.id === choice && asset.kind === kind)) reuse[id] = choice
    else invalidIds.add(id)
  }
  return invalidIds.size ? { invalidIds } : { invalidIds, reuse }
}
