// What a new run is told of the open project, so that it calls known things by their names.
import type { AppStore } from '@renderer/store'
import type { AssetExtractionContext } from '@shared/ai/tasks/extraction'
import { appearanceLabel, sceneAssetLabel, sceneKey } from '@shared/extraction/keys'
import type { AssetExtractionType } from '@shared/extraction/types'
import { pickFields } from '@shared/values'
import type { ProjectWorkspace } from '@shared/workspace/types'

const namesOf = (records: readonly { name: string }[]) => records.map(({ name }) => name)

const KNOWN_ASSETS: Record<AssetExtractionType, (workspace: ProjectWorkspace) => AssetExtractionContext> = {
  characters: ({ characters }) => ({
    existingCharacterNames: namesOf(characters),
    existingAppearanceIdentities: characters.flatMap(({ name: characterName, appearanceVariants = [] }) =>
      appearanceVariants.map(({ kind, name }) => appearanceLabel({ characterName, kind, name })),
    ),
  }),

  scenes({ sceneFamilies, sceneLocations }) {
    const familyNames = new Map(sceneFamilies.map(({ id, name }) => [id, name]))
    const scenes = sceneLocations.map((scene) => ({ ...scene, familyName: familyNames.get(scene.familyId) }))
    return {
      sourceSceneKeys: scenes.map(sceneKey),
      knownSceneNames: namesOf(scenes),
      knownSceneFamilyNames: namesOf(sceneFamilies),
      knownSceneAssets: scenes.map(sceneAssetLabel),
    }
  },

  props: ({ propItems }) => ({
    knownPropNames: namesOf(propItems),
    knownPropCatalog: propItems.map((prop) => {
      const { id, name, aliases, type, description, importance, currentState, chapterTitles, evidence, appearances } =
        prop
      const facts = { name, aliases, type, description, importance, currentState, chapterTitles, evidence, appearances }
      return { id: `existing:${id}`, existingPropId: id, ...facts }
    }),
  }),
}

function projectContext(store: AppStore): AssetExtractionContext {
  const project = store.currentProject
  const workspace = store.getProjectWorkspace(store.selectedProjectId)
  return {
    projectTitle: project?.title ?? '',
    projectGenre: project?.genre ?? '',
    projectKind: project?.projectKind ?? 'novel',
    worldviewEntries: pickFields(workspace.worldviewEntries, 'type', 'title', 'content'),
    worldviewTitles: workspace.worldviewEntries.map(({ title }) => title).filter(Boolean),
  }
}

export function buildExtractionContext(store: AppStore, assetType: AssetExtractionType): AssetExtractionContext {
  return { ...projectContext(store), ...KNOWN_ASSETS[assetType](store.getProjectWorkspace(store.selectedProjectId)) }
}

/** Of the project's assets a job gets names only: its configuration travels with every report of its progress. */
export function buildJobContext(store: AppStore, goals: readonly AssetExtractionType[]) {
  const { sourceSceneKeys: _keys, ...sceneNames } = KNOWN_ASSETS.scenes(
    store.getProjectWorkspace(store.selectedProjectId),
  )
  return {
    ...projectContext(store),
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
