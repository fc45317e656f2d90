// The families of a scene review: those that were found, and one for every further place that a scene names.

import { isLastingSceneState } from '@shared/scenes/base-state'
import { normalizeSceneFamilySpatialBlueprint } from '@shared/scenes/blueprint'
import { normalizeSceneAssetFacts } from '@shared/scenes/fact-text'
import { normalizeSceneName, uniqueStrings } from '@shared/scenes/lists'
import type {
  SceneBlueprintSpace,
  SceneFamilyRecord,
  SceneFamilySpatialBlueprint,
  SceneLocationRecord,
} from '@shared/scenes/types'
import { cachedFor, groupBy, uniqueBy } from '@shared/values'
import type { ExtractedSceneFamily } from '../candidates'
import { entityKey, isChosen, type LongTextIdentity, type ReviewRow } from './rows'
import { NEW_SCENE_TARGET, normalizeSourceRefs, type SceneExtractionCandidate } from './scene-candidates'

type FoundFamily = ExtractedSceneFamily & LongTextIdentity

export interface SceneFamilyExtractionCandidate extends FoundFamily, ReviewRow {
  spatialBlueprint: SceneFamilySpatialBlueprint
  /** The family that it is merged into; empty for a new one. */
  familyId: string
  initialFamilyId: string
}

export function mergeExtractedTextIntoExisting(held: string, found: string): string {
  return held.includes(found.trim()) ? held : [held, found.trim()].filter(Boolean).join('\n')
}

function normalizeExtractedSpatialBlueprint(found?: FoundFamily['spatialBlueprint']): SceneFamilySpatialBlueprint {
  const blueprint = normalizeSceneFamilySpatialBlueprint(found)
  const spaces = blueprint.spaces.map((space) => ({
    ...space,
    id: space.id || space.name,
    materialRules: space.materialRules.map(normalizeSceneAssetFacts).filter(Boolean),
  }))
  return { ...blueprint, spaces }
}

function mergeSpaces(held: SceneBlueprintSpace, found: SceneBlueprintSpace): SceneBlueprintSpace {
  return {
    id: held.id,
    name: held.name || found.name,
    role: held.role || found.role,
    position: held.position || found.position,
    connectedTo: uniqueStrings([...held.connectedTo, ...found.connectedTo], 20),
    entrances: uniqueStrings([...held.entrances, ...found.entrances], 20),
    keyProps: uniqueStrings([...held.keyProps, ...found.keyProps], 30),
    materialRules: uniqueStrings([...held.materialRules, ...found.materialRules], 30),
  }
}

export function mergeSceneFamilySpatialBlueprint(
  current: SceneFamilySpatialBlueprint,
  incoming: FoundFamily['spatialBlueprint'],
): SceneFamilySpatialBlueprint {
  const found = normalizeExtractedSpatialBlueprint(incoming)
  const spaces = new Map<string, SceneBlueprintSpace>()
  for (const space of [...current.spaces, ...found.spaces]) {
    const key = normalizeSceneName(space.id || space.name)
    const held = spaces.get(key)
    spaces.set(key, held ? mergeSpaces(held, space) : space)
  }
  return {
    ...current,
    layoutPrompt: mergeExtractedTextIntoExisting(current.layoutPrompt, found.layoutPrompt),
    spatialRules: mergeExtractedTextIntoExisting(current.spatialRules, found.spatialRules),
    materialContinuityRules: mergeExtractedTextIntoExisting(
      current.materialContinuityRules,
      found.materialContinuityRules,
    ),
    spaces: [...spaces.values()],
  }
}

/** Each candidate of a long novel is compared with thousands of families. */
const normalizedNameOf = cachedFor(({ name }: SceneFamilyRecord) => normalizeSceneName(name))

export function resolveExistingFamilyId(name: string, families: readonly SceneFamilyRecord[]): string {
  const key = normalizeSceneName(name)
  return families.find((family) => normalizedNameOf(family) === key)?.id ?? ''
}

/** Where no family bears the name, the one that did so before it was renamed. */
function resolveRenamedFamilyId(name: string, families: readonly SceneFamilyRecord[]): string {
  const key = normalizeSceneName(name)
  const bore = ({ formerNames = [] }: SceneFamilyRecord) =>
    formerNames.some((former) => normalizeSceneName(former) === key)
  return resolveExistingFamilyId(name, families) || (families.find(bore)?.id ?? '')
}

function withFinding(held: SceneFamilyExtractionCandidate, found: FoundFamily): SceneFamilyExtractionCandidate {
  return {
    ...held,
    description: mergeExtractedTextIntoExisting(held.description, found.description),
    sharedVisualRules: mergeExtractedTextIntoExisting(held.sharedVisualRules, found.sharedVisualRules),
    spatialBlueprint: mergeSceneFamilySpatialBlueprint(held.spatialBlueprint, found.spatialBlueprint),
    sourceRefs: normalizeSourceRefs([...held.sourceRefs, ...found.sourceRefs], 12),
  }
}

export function mergeExtractedFamilies(
  found: readonly FoundFamily[],
  scenes: readonly SceneExtractionCandidate[],
  families: readonly SceneFamilyRecord[],
): SceneFamilyExtractionCandidate[] {
  const candidates = new Map<string, SceneFamilyExtractionCandidate>()
  const identified = [
    ...found.map(({ longTextIdentityId, name }) => ({ key: entityKey(longTextIdentityId), name })),
    ...scenes.map((scene) => ({ key: entityKey(scene.longTextFamilyIdentityId), name: scene.familyName })),
  ]
  const bearers = groupBy(
    uniqueBy(identified, ({ key }) => key).filter(({ key }) => key),
    ({ name }) => normalizeSceneName(name),
  )

  function add(key: string, family: FoundFamily, members: readonly SceneExtractionCandidate[]): void {
    // Two that a job has told apart can't both be the one family of their name.
    const isOneOfSeveral = (bearers.get(normalizeSceneName(family.name))?.length ?? 0) > 1
    const familyId = isOneOfSeveral ? '' : resolveRenamedFamilyId(family.name, families)
    candidates.set(key, {
      ...family,
      key,
      name: family.name.trim(),
      foundName: family.name.trim(),
      description: family.description.trim(),
      sharedVisualRules: family.sharedVisualRules.trim(),
      spatialBlueprint: normalizeExtractedSpatialBlueprint(family.spatialBlueprint),
      sourceRefs: normalizeSourceRefs(family.sourceRefs),
      familyId,
      initialFamilyId: familyId,
      // What the author has deleted comes back with its group neither.
      selected: members.some(isChosen) || (familyId !== '' && !members.some(({ wasDeleted }) => wasDeleted)),
      selectedEdited: false,
    })
  }

  for (const family of found.filter(({ name }) => name.trim())) {
    const key = entityKey(family.longTextIdentityId) || normalizeSceneName(family.name)
    const held = candidates.get(key)
    if (held) {
      candidates.set(key, withFinding(held, family))
      continue
    }
    const members = scenes.filter(({ familyKey }) => familyKey === key)
    const base = members.find(({ assetState }) => !isLastingSceneState(assetState))
    const baseSceneName = base?.name ?? family.baseSceneName.trim()
    add(key, { ...family, baseSceneName }, members)
  }

  for (const scene of scenes) {
    if (candidates.has(scene.familyKey)) continue
    const family = {
      ...(scene.longTextFamilyIdentityId && { longTextIdentityId: scene.longTextFamilyIdentityId }),
      name: scene.familyName,
      description: scene.description,
      sharedVisualRules: '',
      spatialBlueprint: normalizeExtractedSpatialBlueprint(),
      baseSceneName: scene.name,
      sourceRefs: scene.sourceRefs.length ? scene.sourceRefs : normalizeSourceRefs(scene.evidence),
    }
    add(scene.familyKey, family, [scene])
  }

  const { compare } = new Intl.Collator('zh-Hans-CN')
  return [...candidates.values()].sort((a, b) => compare(a.name, b.name))
}

const membersByFamily = cachedFor((candidates: readonly SceneExtractionCandidate[]) =>
  groupBy(candidates, ({ familyKey }) => familyKey),
)

/** The one family that all scenes belong to into which the family's candidates are merged; else empty. */
export function inferMergedSceneFamilyId(
  familyKey: string,
  candidates: readonly SceneExtractionCandidate[],
  scenes: readonly SceneLocationRecord[],
): string {
  const members = membersByFamily(candidates).get(familyKey)?.filter(isChosen) ?? []
  const targets = members.map(({ mergeTargetId }) => mergeTargetId).filter((id) => id !== NEW_SCENE_TARGET)
  if (!targets.length) return ''
  const [familyId = '', rival] = new Set(scenes.filter(({ id }) => targets.includes(id)).map((scene) => scene.familyId))
  return rival ? '' : familyId
}

/** A new name says anew which family is meant. */
export function renamedFamilyCandidate(name: string, families: readonly SceneFamilyRecord[]) {
  return { name, familyId: resolveExistingFamilyId(name, families) }
}

/** The key under which a scene belongs to the family of this name, be that a candidate or not. */
export function familyKeyOfName(name: string, families: readonly SceneFamilyExtractionCandidate[]): string {
  const key = normalizeSceneName(name)
  return families.find((family) => normalizeSceneName(family.name) === key)?.key ?? `named:${key}`
}
