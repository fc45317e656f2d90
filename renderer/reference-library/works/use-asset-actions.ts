import type { AssetAction } from '../asset-actions'
import { useDeconstructionActions } from '../deconstruction/actions'
import { useOutlineActions } from '../outline/actions'

/** The one list of these buttons, in their order. Called in the page's setup. */
export function useAssetActions(): readonly AssetAction[] {
  return [...useOutlineActions(), ...useDeconstructionActions()]
}
