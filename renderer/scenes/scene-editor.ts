import { useAssetEditor } from '@renderer/assets/editor'
import type { AssetKit } from '@renderer/assets/kit'
import { findSceneInFamily } from '@shared/scenes/editing'
import { buildSceneFormPayload, type SceneForm, sceneFormOf } from './scene-form'

export type SceneEditor = ReturnType<typeof useSceneEditor>

const DRAFT_DESCRIPTION = '待补充场景说明'

export const lacksNameOrDescription = ({ name, description }: SceneForm) => !name.trim() || !description.trim()

export function useSceneEditor(kit: AssetKit, openFamilyId: () => string | undefined) {
  const { store } = kit
  const find = (id: string) => store.sceneLocations.find((scene) => scene.id === id)

  function create(form: SceneForm): string {
    const id = store.createOwnScene(buildSceneFormPayload(form))
    const { visualGenerationRequirement } = form
    Object.assign(form, sceneFormOf(find(id)), { visualGenerationRequirement })
    return id
  }

  function findTwin(form: SceneForm) {
    const twin = form.familyId ? findSceneInFamily(store, buildSceneFormPayload(form)) : undefined
    const family = store.sceneFamilies.find(({ id }) => id === twin?.familyId)
    return twin && { id: twin.id, place: `族组“${family?.name}”` }
  }

  return useAssetEditor(kit, {
    find,
    formOf: (scene) => sceneFormOf(scene, openFamilyId()),
    create,
    findTwin,
    update: (id, form) => store.updateSceneLocation(id, buildSceneFormPayload(form, id)),
    problem: (form) => (lacksNameOrDescription(form) ? '请填写场景名称和说明' : undefined),
    completeDraft: (form) => void (form.description = form.description.trim() || DRAFT_DESCRIPTION),
  })
}
