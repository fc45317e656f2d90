import type { AssetKit } from '@renderer/assets/kit'
import { shownSceneFamilies } from '@shared/scenes/automatic-family'
import { computed, proxyRefs, ref } from 'vue'
import { sceneFamiliesForDisplay } from './listing'

export type SceneFamilies = ReturnType<typeof useSceneFamilies>

/** The families of the open project, and the one whose atlas is open. */
export function useSceneFamilies({ store }: AssetKit) {
  const openId = ref('')
  const all = computed(() => sceneFamiliesForDisplay(store.sceneFamilies, store.sceneLocations))
  const byId = computed(() => new Map(all.value.map((entry) => [entry.id, entry])))
  const entries = computed(() =>
    shownSceneFamilies(store.sceneFamilies, store.sceneLocations).flatMap(({ id }) => byId.value.get(id) ?? []),
  )
  const opened = computed(() => byId.value.get(openId.value))

  function setReferenceOnly(isOn: boolean): void {
    const family = opened.value?.family
    if (!family) return
    const referenceStyleMode = isOn ? 'reference-only' : 'standard'
    store.updateSceneFamily(family.id, { spatialBlueprint: { ...family.spatialBlueprint, referenceStyleMode } })
  }

  return proxyRefs({
    entries,
    opened,
    /** Without an id: back to all families. */
    open: (id = '') => void (openId.value = id),
    nameOf: (id: string) => byId.value.get(id)?.family.name,
    setReferenceOnly,
  })
}
