import { useAssetEditor } from '@renderer/assets/editor'
import type { AssetKit } from '@renderer/assets/kit'
import { asRecord, isSameValue } from '@shared/values'
import { buildSceneFormPayload, type SceneForm, sceneFormOf } from './scene-form'

export type SceneEditor = ReturnType<typeof useSceneEditor>

const DRAFT_DESCRIPTION = '待补充场景说明'

export const lacksNameOrDescription = ({ name, description }: SceneForm) => !name.trim() || !description.trim()

/** The fields that the author has filled in. */
function typedFields(form: SceneForm) {
  const blank = asRecord(sceneFormOf(undefined))
  const isTyped = (field: string, value: unknown) => !isSameValue(value, blank[field]) && value !== DRAFT_DESCRIPTION
  return Object.fromEntries(Object.entries(form).filter(([field, value]) => isTyped(field, value)))
}

export function useSceneEditor(kit: AssetKit, likelyFamilyId: () => string | undefined) {
  const { store } = kit
  const find = (id: string) => store.sceneLocations.find((scene) => scene.id === id)

  /** The store may answer a scene that exists. The form then takes its texts, or the next save would blank them. */
  function create(form: SceneForm): string {
    const count = store.sceneLocations.length
    const id = store.createSceneLocation(buildSceneFormPayload(form))
    const { visualGenerationRequirement } = form
    const isNew = store.sceneLocations.length > count
    Object.assign(form, sceneFormOf(find(id)), isNew ? { visualGenerationRequirement } : typedFields(form))
    return id
  }

  return useAssetEditor(kit, {
    find,
    formOf: (scene) => sceneFormOf(scene, likelyFamilyId()),
    create,
    update: (id, form) => store.updateSceneLocation(id, buildSceneFormPayload(form, id)),
    problem: (form) => (lacksNameOrDescription(form) ? '请填写场景名称和说明' : undefined),
    completeDraft: (form) => void (form.description = form.description.trim() || DRAFT_DESCRIPTION),
  })
}
