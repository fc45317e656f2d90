// What an edit makes of a scene family or a scene location. The stored form is that of the workspace's normalizers.
import { givenFields } from '@shared/assets/given-fields'
import { rememberingRemovals } from '@shared/assets/removed-labels'
import { NEW_SCENE_DESCRIPTION } from '@shared/stand-ins/texts'
import { nowIso, trimmedText, uniqueId } from '@shared/values'
import type { ProjectWorkspace } from '@shared/workspace/types'
import { automaticSceneFamilyId } from './automatic-family'
import { comparedSceneState } from './base-state'
import { NEW_SCENE_NAME, rememberingFamily, rememberingName } from './former-names'
import { buildSceneIdentityKey, isSamePlace, scenePlace } from './identity'
import { createDefaultSceneFacts, normalizeSceneLocation, readSceneFamily } from './normalize'
import { followedTexts } from './state-variant'
import type { SceneFacts, SceneFamilyRecord, SceneLocationRecord } from './types'

export type SceneFamilyFields = Partial<SceneFamilyRecord>
export type SceneLocationFields = Partial<SceneLocationRecord>

const KEPT_IF_BLANK = ['name', 'type', 'description', 'familyId', 'familyRole', 'assetCode'] as const

const sceneCode = (position: number) => `SCENE-${String(position + 1).padStart(2, '0')}`
const copiedFacts = (facts: SceneFacts): SceneFacts => ({ ...facts, keyFixtures: [...facts.keyFixtures] })

export function newSceneFamily(fields: SceneFamilyFields, id: string, sortOrder: number): SceneFamilyRecord {
  return readSceneFamily({ name: `场景族组 ${sortOrder + 1}`, ...givenFields(fields, ['name']), id, sortOrder })
}

export function updatedSceneFamily(family: SceneFamilyRecord, fields: SceneFamilyFields): SceneFamilyRecord {
  const { id, sortOrder, createdAt } = family
  const given = givenFields(fields, ['name'])
  return rememberingName(
    family,
    readSceneFamily({ ...family, updatedAt: nowIso(), ...given, id, sortOrder, createdAt }),
  )
}

/** The family that a new scene gets when it names none, or one that does not exist. */
function familyOfNewScene(scene: SceneLocationRecord, description = '', sortOrder = 0): SceneFamilyRecord {
  const { name, colorPaletteMode, colorPaletteImages, colorPalettePrompt, sourceRefs, createdAt, updatedAt } = scene
  const palette = { colorPaletteMode, colorPaletteImages, colorPalettePrompt }
  const baseSceneId = scene.assetState.isBaseState ? scene.id : ''
  const fields = { name, description, ...palette, baseSceneId, sourceRefs, createdAt, updatedAt }
  return newSceneFamily(fields, scene.familyId, sortOrder)
}

export function sceneIdentityKeyIn(
  families: readonly SceneFamilyRecord[],
  { name, familyId, assetState }: Pick<SceneLocationFields, 'familyId' | 'assetState'> & { name: string },
): string {
  const familyName = families.find(({ id }) => id === familyId)?.name ?? name
  return buildSceneIdentityKey({ sceneName: name, familyName, assetState })
}

const requestedKey = (families: readonly SceneFamilyRecord[], { name, familyId, assetState }: SceneLocationFields) =>
  sceneIdentityKeyIn(families, {
    name: trimmedText(name) || NEW_SCENE_NAME,
    familyId: trimmedText(familyId),
    assetState,
  })

/** The scene that is the same place in the same state as a new one, unless several may be it. */
function findSamePlace(
  { sceneFamilies, sceneLocations }: Pick<ProjectWorkspace, 'sceneFamilies' | 'sceneLocations'>,
  fields: SceneLocationFields,
): SceneLocationRecord | undefined {
  const families = new Map(sceneFamilies.map((family) => [family.id, family.name]))
  const soughtKey = requestedKey(sceneFamilies, { ...fields, assetState: comparedSceneState(fields.assetState) })
  const sought = scenePlace(soughtKey, families.get(trimmedText(fields.familyId)))
  const placed = sceneLocations.map((scene) => {
    const familyName = families.get(scene.familyId)
    const isAutomatic = scene.familyId === automaticSceneFamilyId(scene.id) && familyName === scene.name
    const assetState = comparedSceneState(scene.assetState)
    const storedKey = assetState === scene.assetState && scene.identityKey
    const key = storedKey || sceneIdentityKeyIn(sceneFamilies, { ...scene, assetState })
    return { scene, place: scenePlace(key, isAutomatic ? '' : familyName) }
  })
  const same = placed.filter(({ place }) => isSamePlace(place, sought))
  const exact = same.filter(({ place }) => place === sought)
  const [found, rival] = exact.length ? exact : same
  return rival ? undefined : found?.scene
}

/** The scene that the chosen family already has for this place in this state. */
export function findSceneInFamily(
  { sceneFamilies, sceneLocations }: Pick<ProjectWorkspace, 'sceneFamilies' | 'sceneLocations'>,
  scene: Pick<SceneLocationFields, 'familyId' | 'assetState'> & { name: string },
): SceneLocationRecord | undefined {
  // Which entity a job took it for says nothing to the author.
  const placeOf = ({ name, familyId, assetState }: typeof scene) =>
    scenePlace(
      sceneIdentityKeyIn(sceneFamilies, {
        name,
        familyId,
        assetState: comparedSceneState(assetState && { ...assetState, sourceEntityId: undefined }),
      }),
    )
  const sought = placeOf(scene)
  return sceneLocations.find((held) => held.familyId === scene.familyId && placeOf(held) === sought)
}

export function newSceneLocation(fields: SceneLocationFields, id: string, sortOrder: number): SceneLocationRecord {
  const defaults = {
    name: NEW_SCENE_NAME,
    assetCode: sceneCode(sortOrder),
    generateAssetImage: true,
    description: NEW_SCENE_DESCRIPTION,
  }
  const sceneFacts = copiedFacts(fields.sceneFacts ?? createDefaultSceneFacts())
  return normalizeSceneLocation({ ...defaults, ...givenFields(fields, KEPT_IF_BLANK), sceneFacts, id }, sortOrder)
}

function updatedSceneLocation(
  scene: SceneLocationRecord,
  fields: SceneLocationFields,
  position: number,
  families: readonly SceneFamilyRecord[],
): SceneLocationRecord {
  const { id, sortOrder, createdAt } = scene
  const held = { ...scene, assetCode: scene.assetCode || sceneCode(position), updatedAt: nowIso() }
  const next = normalizeSceneLocation(
    { generateAssetImage: true, ...held, ...givenFields(fields, KEPT_IF_BLANK), id, createdAt },
    sortOrder,
  )
  const { assetState } = next
  const familyOf = ({ familyId }: SceneLocationRecord) => families.find((family) => family.id === familyId)
  // What the author has made himself stands in no text.
  const isMoved = next.familyId !== scene.familyId && scene.evidence.length > 0
  const placed = isMoved ? rememberingFamily(next, familyOf(scene)?.name ?? scene.name, familyOf(next)) : next
  // Until its author says more, a place's name stands for where it is in its family and how it is laid out.
  const renamed = (held: string, given: string) => (held === scene.name && given === scene.name ? next.name : given)
  return {
    ...rememberingName(scene, rememberingRemovals(scene, placed)),
    familyRole: renamed(scene.familyRole, next.familyRole),
    assetState: {
      ...assetState,
      spatialArrangement: renamed(scene.assetState.spatialArrangement, assetState.spatialArrangement),
    },
    ...(fields.sceneFacts && { sceneFacts: copiedFacts(fields.sceneFacts) }),
    identityKey: sceneIdentityKeyIn(families, next),
  }
}

/** The list in which a scene has other fields. States that were derived from it go along with it. */
export function withUpdatedScene(
  scenes: readonly SceneLocationRecord[],
  id: string,
  fields: SceneLocationFields,
  families: readonly SceneFamilyRecord[],
): SceneLocationRecord[] {
  const position = scenes.findIndex((scene) => scene.id === id)
  const held = scenes[position]
  if (!held) return [...scenes]
  const next = updatedSceneLocation(held, fields, position, families)
  return scenes.reduce(
    (list, state) => {
      const texts = followedTexts(state, held, next, scenes)
      return Object.keys(texts).length > 0 ? withUpdatedScene(list, state.id, texts, families) : list
    },
    scenes.with(position, next),
  )
}

/**
 * The families once a scene has these fields. One that holds this place alone says the same of it as before; a name such as
 * 客栈大堂 only tells which part of the 客栈 it is.
 */
export function familiesFollowing(
  { sceneFamilies, sceneLocations }: Pick<ProjectWorkspace, 'sceneFamilies' | 'sceneLocations'>,
  id: string,
  { familyId, ...fields }: SceneLocationFields,
): SceneFamilyRecord[] {
  const held = sceneLocations.find((scene) => scene.id === id)
  const isOfItAlone = sceneLocations.every(
    (scene) => scene.familyId !== held?.familyId || scene.id === id || scene.assetState.baseSceneId === id,
  )
  if (!held || !isOfItAlone || (familyId ?? held.familyId) !== held.familyId) return sceneFamilies
  const [name, description] = [trimmedText(fields.name), trimmedText(fields.description)]
  return sceneFamilies.map((family) => {
    if (family.id !== held.familyId) return family
    const isRenamed = family.name === held.name && name && !name.includes(held.name)
    const isRewritten = family.description === held.description && description && description !== held.description
    if (!isRenamed && !isRewritten) return family
    return updatedSceneFamily(family, { ...(isRenamed && { name }), ...(isRewritten && { description }) })
  })
}

function familiesWith(
  scene: SceneLocationRecord,
  { sceneFamilies: families, sceneLocations: scenes }: Pick<ProjectWorkspace, 'sceneFamilies' | 'sceneLocations'>,
  description?: string,
): SceneFamilyRecord[] {
  const family = families.find(({ id }) => id === scene.familyId)
  if (!family) return [...families, familyOfNewScene(scene, description, families.length)]
  const hasBase = scenes.some(({ id }) => id === family.baseSceneId)
  if (hasBase || !scene.assetState.isBaseState) return families
  const led = { ...family, baseSceneId: scene.id, updatedAt: scene.updatedAt }
  return families.map((each) => (each === family ? led : each))
}

/** A new scene with the lists that hold it, whatever else bears its name. */
export function withOwnScene(
  held: Pick<ProjectWorkspace, 'sceneFamilies' | 'sceneLocations'>,
  fields: SceneLocationFields,
  id = uniqueId('scene'),
): { scene: SceneLocationRecord; lists: typeof held } {
  const { sceneFamilies, sceneLocations } = held
  const identityKey = requestedKey(sceneFamilies, fields)
  const scene = { ...newSceneLocation(fields, id, sceneLocations.length), identityKey }
  const families = familiesWith(scene, held, fields.description)
  return { scene, lists: { sceneFamilies: families, sceneLocations: [...sceneLocations, scene] } }
}

/** For what was found in a text: the scene that is the same place in the same state, or has the given id, else a new one. */
export function withNewScene(
  held: Pick<ProjectWorkspace, 'sceneFamilies' | 'sceneLocations'>,
  fields: SceneLocationFields,
): { scene: SceneLocationRecord; lists?: typeof held } {
  const id = trimmedText(fields.id) || undefined
  const existing = findSamePlace(held, fields) ?? held.sceneLocations.find((scene) => scene.id === id)
  return existing ? { scene: existing } : withOwnScene(held, fields, id)
}
