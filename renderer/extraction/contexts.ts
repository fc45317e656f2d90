import type { AppStore } from '@renderer/store'
import type { AssetExtractionContext } from '@shared/ai/tasks/extraction'
import { KNOWN_ASSETS, namesOf, projectContext } from '@shared/extraction/context'
import type { AssetExtractionType } from '@shared/extraction/types'

const openWorkspace = (store: AppStore) => store.getProjectWorkspace(store.selectedProjectId)

export function buildExtractionContext(store: AppStore, assetType: AssetExtractionType): AssetExtractionContext {
  return {
    ...projectContext(store.currentProject, openWorkspace(store)),
    ...KNOWN_ASSETS[assetType](openWorkspace(store)),
  }
}

/** Of the project's assets a job gets names only: its configuration travels with every report of its progress. */
export function buildJobContext(store: AppStore, goals: readonly AssetExtractionType[]) {
  const { sourceSceneKeys: _keys, ...sceneNames } = KNOWN_ASSETS.scenes(openWorkspace(store))
  return {
    ...projectContext(store.currentProject, openWorkspace(store)),
    ...(goals.includes('characters') && { existingCharacterNames: namesOf(store.characters) }),
    ...(goals.includes('props') && { knownPropNames: namesOf(store.propItems) }),
    ...(goals.includes('scenes') && {
      ...sceneNames,
      sceneGraphAutoModeEnabled: false,
      sceneGraphAutoMode: false,
      sceneArtDirection: store.visualStyleProfile?.scene.artDirection,
    }),
  }
}
