// How candidates are told to be the same.

import type { Renamable } from '@shared/characters/former-names'
import { normalizePropName } from '@shared/props/labels'
import { buildSceneIdentityKey, isSamePlace, placeInTexts, scenePlace } from '@shared/scenes/identity'
import type { SceneAssetState } from '@shared/scenes/types'
import { lastOfEach } from '@shared/values'

export interface NamedScene {
  name: string
  familyName?: string
  assetState?: Partial<SceneAssetState>
}

/** Quotation marks, book-title marks, blanks and letter case never make two names differ. */
export const nameKey = normalizePropName

export const characterKey = ({ name }: { name: string }) => nameKey(name)

export const uniqueNames = (names: readonly string[]) => lastOfEach(names, nameKey)

export const familyNameOf = (scene: NamedScene) => scene.familyName || scene.name

export function sceneKey(scene: NamedScene): string {
  return buildSceneIdentityKey({ familyName: familyNameOf(scene), sceneName: scene.name, assetState: scene.assetState })
}

/** The models name a place without a family after itself. */
export function placeOf(scene: NamedScene): string {
  const familyName = familyNameOf(scene)
  return placeInTexts(scenePlace(sceneKey(scene), nameKey(familyName) === nameKey(scene.name) ? '' : familyName))
}

/**
 * Where the text may still look for a scene: by its present name, once its family was renamed, and by its earlier ones. A
 * scene that has given its family the name goes by each of its own alone.
 */
export function formerPlacesOf(
  { formerNames = [], formerFamilies = [], ...scene }: NamedScene & Renamable & { formerFamilies?: readonly string[] },
  family?: Renamable,
) {
  const familyNames = [family?.name, ...(family?.formerNames ?? []), ...formerFamilies]
  const familyKeys = familyNames.map(nameKey)
  const isNamesake = [scene.name, ...formerNames].some((name) => familyKeys.includes(nameKey(name)))
  const placesOf = (name: string) =>
    [...familyNames, ...(isNamesake ? [name] : [])].map((familyName) => placeOf({ ...scene, name, familyName }))
  return { byName: placesOf(scene.name).slice(1), byFormerName: formerNames.flatMap(placesOf) }
}

function basePlaceOf(scene: NamedScene): string {
  const sourceEntityId = scene.assetState?.sourceEntityId
  return placeOf({ ...scene, assetState: sourceEntityId ? { sourceEntityId, isBaseState: true } : undefined })
}

export function matchesSceneRoster(candidate: NamedScene, entry: NamedScene): boolean {
  if (isSamePlace(placeOf(candidate), placeOf(entry))) return true
  if ([candidate, entry].some(({ assetState }) => assetState?.isBaseState === false)) return false
  return isSamePlace(basePlaceOf(candidate), basePlaceOf(entry))
}

/** How a prompt names a scene in one state. */
export function sceneAssetLabel(scene: NamedScene): string {
  return [familyNameOf(scene), scene.name, scene.assetState?.stateLabel || '基础状态'].join(' / ')
}

export function appearanceLabel({ characterName, kind, name }: Record<'characterName' | 'kind' | 'name', string>) {
  return [characterName, kind, name].join(' / ')
}
