/*
 * Puts the buttons of a reference asset in order: outline actions, then deconstruction actions,
 * then the adaptation action defined here.
 */
import { Clapperboard } from '@lucide/vue'
import { useAppStore } from '@renderer/store'
import { isAdaptable } from '../adaptation-runs'
import type { AssetAction } from '../asset-actions'
import { useDeconstructionActions } from '../deconstruction/actions'
import { useOutlineActions } from '../outline/actions'

/** The one list of these buttons, in their order. Called in the page's setup. */
export function useAssetActions(): readonly AssetAction[] {
  const store = useAppStore()
  const adaptation: AssetAction = {
    label: '改编拆书',
    icon: Clapperboard,
    isShown: isAdaptable,
    // The run only hands the id to the store and awaits nothing, so there is no busy time to show.
    isBusy: () => false,
    run: ({ id }) => store.openAdaptationDeconstruction(id, { mode: 'latest' }),
  }
  return [...useOutlineActions(), ...useDeconstructionActions(), adaptation]
}
