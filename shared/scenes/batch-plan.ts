// Which scenes a batch takes, and which of them must wait for others.
import { groupBy } from '@shared/values'
import { sceneShouldRunAsDerivedState } from './asset-state'
import { isReferenceOnlyStyleMode } from './reference-only'
import type { SceneFamilyRecord, SceneLocationRecord } from './types'

export interface SceneLibrary {
  sceneFamilies: readonly SceneFamilyRecord[]
  sceneLocations: readonly SceneLocationRecord[]
}

interface SceneBatchChoice {
  /** The open family; empty for all scenes. */
  scopeFamilyId: string
  /** "missing" fills in, "families" makes the checked families anew, and any other the whole scope. */
  mode: string
  checkedFamilyIds: readonly string[]
}

export interface SceneBatchFamilyPlan {
  family: SceneFamilyRecord
  /** The family's own base scene, where it is a target, stands first. */
  bases: SceneLocationRecord[]
  /** They begin when all bases of the family have ended. */
  derived: SceneLocationRecord[]
}

export function resolveFamilyBaseScene(family: SceneFamilyRecord, scenes: readonly SceneLocationRecord[]) {
  const bases = scenes.filter((scene) => scene.familyId === family.id && !sceneShouldRunAsDerivedState(scene))
  return bases.find(({ id }) => id === family.baseSceneId) ?? bases[0]
}

/** A text that stands there may be the author's, whatever its form. */
export function sceneLacksVisualDescription(
  { visualDescription }: SceneLocationRecord,
  family: SceneFamilyRecord | undefined,
): boolean {
  return !isReferenceOnlyStyleMode(family) && !visualDescription.trim()
}

function isInScope({ mode, scopeFamilyId, checkedFamilyIds }: SceneBatchChoice, familyId: string): boolean {
  return mode === 'families' ? checkedFamilyIds.includes(familyId) : !scopeFamilyId || familyId === scopeFamilyId
}

export function resolveBatchScopeLabel(families: readonly SceneFamilyRecord[], choice: SceneBatchChoice): string {
  if (choice.mode !== 'families' && !choice.scopeFamilyId) return '全部场景'
  const [first, ...more] = families.filter(({ id }) => isInScope(choice, id))
  if (!first) return '所选场景族组'
  return more.length > 0 ? `选中的 ${more.length + 1} 个场景族组` : `“${first.name}”族组`
}

export function buildSceneBatchFamilyPlans(library: SceneLibrary, choice: SceneBatchChoice): SceneBatchFamilyPlan[] {
  const scope = library.sceneLocations.filter(({ name, familyId }) => name.trim() && isInScope(choice, familyId))
  return [...groupBy(scope, ({ familyId }) => familyId)].flatMap(([familyId, scenes]) => {
    const family = library.sceneFamilies.find(({ id }) => id === familyId)
    const targets = scenes.filter(
      (scene) =>
        choice.mode !== 'missing' || scene.sceneImages.length === 0 || sceneLacksVisualDescription(scene, family),
    )
    if (!family || targets.length === 0) return []
    const first = resolveFamilyBaseScene(family, scenes)
    const derived = isReferenceOnlyStyleMode(family) ? [] : targets.filter(sceneShouldRunAsDerivedState)
    const bases = targets.filter((scene) => !derived.includes(scene))
    return { family, bases: bases.sort((a, b) => Number(b === first) - Number(a === first)), derived }
  })
}
