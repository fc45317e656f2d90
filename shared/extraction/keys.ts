// How candidates are told to be the same.
import { normalizePropName } from '@shared/props/labels'
import { buildSceneIdentityKey } from '@shared/scenes/identity'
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

function baseSceneKey(scene: NamedScene): string {
  const sourceEntityId = scene.assetState?.sourceEntityId
  return sceneKey({ ...scene, assetState: sourceEntityId ? { sourceEntityId, isBaseState: true } : undefined })
}

export function matchesSceneRoster(candidate: NamedScene, entry: NamedScene): boolean {
  if (sceneKey(candidate) === sceneKey(entry)) return true
  if ([candidate, entry].some(({ assetState }) => assetState?.isBaseState === false)) return false
  const key = baseSceneKey(candidate)
  return key !== '' && key === baseSceneKey(entry)
}

/** How a prompt names a scene in one state. */
export function sceneAssetLabel(scene: NamedScene): string {
  return [familyNameOf(scene), scene.name, scene.assetState?.stateLabel || '基础状态'].join(' / ')
}

export function appearanceLabel({ characterName, kind, name }: Record<'characterName' | 'kind' | 'name', string>) {
  return [characterName, kind, name].join(' / ')
}
