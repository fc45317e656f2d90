import type { AppStore } from '@renderer/store'
import type { AssetExtractionContext } from '@shared/ai/tasks/extraction'
import { KNOWN_ASSETS, projectContext } from '@shared/extraction/context'
import { knownCardsOf } from '@shared/extraction/known-cards'
import type { AssetExtractionType } from '@shared/extraction/types'

const openWorkspace = (store: AppStore) => store.getProjectWorkspace(store.selectedProjectId)

export function buildExtractionContext(store: AppStore, assetType: AssetExtractionType): AssetExtractionContext {
  return {
    ...projectContext(store.currentProject, openWorkspace(store)),
    ...KNOWN_ASSETS[assetType](openWorkspace(store)),
  }
}

/** Only what its requests tell: a job's configuration travels with every report of its progress. */
export function buildJobContext(store: AppStore, goals: readonly AssetExtractionType[]) {
  const { title = '', genre = '', projectKind = 'novel' } = store.currentProject ?? {}
  return {
    ...{ projectTitle: title, projectGenre: genre, projectKind },
    knownCards: knownCardsOf(openWorkspace(store), goals),
    ...(goals.includes('scenes') && {
      sceneGraphAutoModeEnabled: false,
      sceneGraphAutoMode: false,
      sceneArtDirection: store.visualStyleProfile?.scene.artDirection,
    }),
  }
}
