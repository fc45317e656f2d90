import type { AssetKit } from '@renderer/assets/kit'
import { normalizeSceneFamilySpatialBlueprint } from '@shared/scenes/blueprint'
import type { SceneFamilyRecord } from '@shared/scenes/types'
import { proxyRefs, ref, watch } from 'vue'

export type FamilyEditor = ReturnType<typeof useFamilyEditor>

/** Palettes are not edited here, so a save leaves them as the store has them. */
function familyFormOf(family?: SceneFamilyRecord) {
  return {
    name: family?.name ?? '',
    description: family?.description ?? '',
    sharedVisualRules: family?.sharedVisualRules ?? '',
    baseSceneId: family?.baseSceneId ?? '',
    spatialBlueprint: normalizeSceneFamilySpatialBlueprint(family?.spatialBlueprint),
  }
}

export function useFamilyEditor({ store, message }: AssetKit, onCreated: (id: string) => void) {
  const visible = ref(false)
  /** Empty for a new family. */
  const id = ref('')
  const form = ref(familyFormOf())
  watch(
    () => store.selectedProjectId,
    () => (visible.value = false),
    { flush: 'sync' },
  )

  function open(family?: SceneFamilyRecord): void {
    id.value = family?.id ?? ''
    form.value = familyFormOf(family)
    visible.value = true
  }

  function submit(): void {
    if (!visible.value) return
    if (!form.value.name.trim()) return void message.warning('请填写场景族组名称')
    const exists = store.sceneFamilies.some((family) => family.id === id.value)
    if (exists) store.updateSceneFamily(id.value, form.value)
    else onCreated(store.createSceneFamily(form.value))
    message.success(exists ? '场景族组已更新' : '已新增场景族组')
    visible.value = false
  }

  return proxyRefs({ visible, id, form, open, submit })
}
