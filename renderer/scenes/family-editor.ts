import type { AssetKit } from '@renderer/assets/kit'
import { useRecordEditor } from '@renderer/workbench/cards/use-record-editor'
import { normalizeSceneFamilySpatialBlueprint } from '@shared/scenes/blueprint'
import type { SceneFamilyRecord } from '@shared/scenes/types'
import { proxyRefs, ref } from 'vue'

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

export function useFamilyEditor({ store }: AssetKit, onCreated: (id: string) => void) {
  const form = ref(familyFormOf())
  const { show, editedId, open, submit } = useRecordEditor(form, {
    formOf: familyFormOf,
    records: () => store.sceneFamilies,
    refusal: ({ name }) => !name.trim() && '请填写场景族组名称',
    create: (family) => onCreated(store.createSceneFamily(family)),
    update: store.updateSceneFamily,
    created: '已新增场景族组',
    updated: '场景族组已更新',
  })
  return proxyRefs({ visible: show, id: editedId, form, open, submit })
}
