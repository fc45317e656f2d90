// A scene is a base state, or a state that derives from another scene: the same place at night, or after a fire.
import { normalizeSceneAssetState } from './normalize'
import type { ExtractedSceneAssetState, SceneAssetState } from './types'

const DEPENDENCIES = ['baseSceneId', 'inheritedFromSceneId', 'baseSceneName', 'inheritedFromSceneName'] as const

/** A stored scene, a form or an extraction candidate, which knows its base only by name. */
interface Stateful {
  assetState?: Partial<ExtractedSceneAssetState>
}

export function defaultAssetState(sceneId = '', sceneName = ''): SceneAssetState {
  return normalizeSceneAssetState({ baseSceneId: sceneId }, sceneName)
}

/** A state that is marked as derived but names no base counts as a base. */
export function sceneShouldRunAsDerivedState({ assetState }: Stateful): boolean {
  return assetState?.isBaseState === false && DEPENDENCIES.some((field) => assetState[field]?.trim())
}

export function resolveExplicitSceneBaseId({ assetState: state }: Stateful): string {
  return (state?.isBaseState === false && (state.baseSceneId || state.inheritedFromSceneId)) || ''
}

export function normalizeAssetStateDependency<State extends SceneAssetState>(assetState: State): State {
  return { ...assetState, isBaseState: !sceneShouldRunAsDerivedState({ assetState }) }
}

/** A prompt never names a base for a base state. */
export function normalizeSceneAssetStateForPrompt<State extends SceneAssetState>(assetState: State): State {
  const state = normalizeAssetStateDependency(assetState)
  const named = state.isBaseState ? DEPENDENCIES.filter((field) => field in state) : []
  return { ...state, ...Object.fromEntries(named.map((field) => [field, ''])) }
}

/** A base state is its own base. */
export function normalizeSceneAssetStateForSave(assetState: SceneAssetState, sceneId = ''): SceneAssetState {
  const state = normalizeSceneAssetStateForPrompt(assetState)
  return state.isBaseState ? { ...state, baseSceneId: sceneId } : state
}
