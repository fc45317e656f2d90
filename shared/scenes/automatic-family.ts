import { isRecord } from '@shared/values'
import { normalizeSceneFamilySpatialBlueprint } from './blueprint'
import type { SceneFamilyRecord } from './types'

/** Families are also tested as they were stored or planned, before any normalizer saw them. */
type FamilyLike = { [Field in keyof SceneFamilyRecord]?: unknown }

interface SceneLike {
  id: string
  name: string
  description?: string
  sourceRefs?: unknown
  familyId?: string
}

const BLUEPRINT_DEFAULTS = new Map<string, string | undefined>([
  ['artDirection', undefined],
  ...Object.entries(normalizeSceneFamilySpatialBlueprint()).map(
    ([key, value]) => [key, JSON.stringify(value)] as const,
  ),
])

/** The id of the family that a scene gets when it has none of its own. */
export function automaticSceneFamilyId(sceneId: string): string {
  return `family-${sceneId}`
}

function isDefaultBlueprint(blueprint: unknown): boolean {
  if (!blueprint) return true
  return (
    isRecord(blueprint) &&
    Object.entries(blueprint).every(
      ([key, value]) => BLUEPRINT_DEFAULTS.has(key) && BLUEPRINT_DEFAULTS.get(key) === JSON.stringify(value),
    )
  )
}

/** Without rules, palettes and a blueprint. */
function isUnshaped(family: FamilyLike): boolean {
  const images = family.colorPaletteImages
  return (
    !family.sharedVisualRules &&
    !family.colorPalettePrompt &&
    (!family.colorPaletteMode || family.colorPaletteMode === 'inherit') &&
    (images === undefined || (Array.isArray(images) && images.length === 0)) &&
    isDefaultBlueprint(family.spatialBlueprint)
  )
}

/** True when the family is the scene's automatic one and nobody has put anything into it. */
export function isAutomaticSceneFamily(family: FamilyLike, scene: SceneLike): boolean {
  return (
    family.id === automaticSceneFamilyId(scene.id) &&
    family.name === scene.name &&
    family.description === scene.description &&
    (!family.baseSceneId || family.baseSceneId === scene.id) &&
    JSON.stringify(family.sourceRefs ?? []) === JSON.stringify(scene.sourceRefs ?? []) &&
    isUnshaped(family)
  )
}

/** Drops the untouched automatic families that were left behind when their scenes moved elsewhere. */
export function omitSupersededSceneFamilies<Family extends FamilyLike>(
  families: readonly Family[],
  scenes: readonly SceneLike[],
): Family[] {
  const usedIds = new Set<unknown>(scenes.map(({ familyId }) => familyId))
  if (families.every(({ id }) => usedIds.has(id))) return [...families]
  const owners = new Map<unknown, SceneLike>(scenes.map((scene) => [automaticSceneFamilyId(scene.id), scene]))
  return families.filter((family) => {
    const owner = owners.get(family.id)
    return !owner || usedIds.has(family.id) || !isAutomaticSceneFamily(family, owner)
  })
}

/** Its base still names the scene that is gone, while a family that the author has just made waits for its first one. */
function isLeftBehind(family: SceneFamilyRecord): boolean {
  const { id, description, baseSceneId, sourceRefs, createdAt, updatedAt } = family
  const isMadeForIt = id === automaticSceneFamilyId(baseSceneId) || sourceRefs.length > 0
  const hasOwnDescription = description && !(isMadeForIt && updatedAt === createdAt)
  return !!baseSceneId && !hasOwnDescription && isUnshaped(family)
}

/** Without those that have lost all their scenes and hold nothing but a name. They stay in the library. */
export function shownSceneFamilies(
  families: readonly SceneFamilyRecord[],
  scenes: readonly Pick<SceneLike, 'familyId'>[],
): SceneFamilyRecord[] {
  const usedIds = new Set(scenes.map(({ familyId }) => familyId))
  return families.filter((family) => usedIds.has(family.id) || !isLeftBehind(family))
}
