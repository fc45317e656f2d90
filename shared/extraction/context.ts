// What a new run is told of its project, so that it calls known things by their names.
import type { AssetExtractionContext } from '@shared/ai/tasks/extraction'
import type { ProjectRecord } from '@shared/projects/types'
import { comparedSceneState } from '@shared/scenes/base-state'
import { pickFields, uniqueBy } from '@shared/values'
import type { ProjectWorkspace } from '@shared/workspace/types'
import { appearanceLabel, formerPlacesOf, placeOf, sceneAssetLabel } from './keys'
import { knownCardsOf } from './known-cards'
import type { AssetExtractionType } from './types'

export const namesOf = (records: readonly { name: string }[]) => records.map(({ name }) => name)

export const KNOWN_ASSETS: Record<AssetExtractionType, (workspace: ProjectWorkspace) => AssetExtractionContext> = {
  characters: ({ characters, ...workspace }) => ({
    existingCharacterNames: namesOf(characters),
    existingCharacters: knownCardsOf({ characters, ...workspace }, ['characters']).characters,
    existingAppearanceIdentities: characters.flatMap(({ name: characterName, appearanceVariants = [] }) =>
      appearanceVariants.map(({ kind, name }) => appearanceLabel({ characterName, kind, name })),
    ),
  }),

  scenes({ sceneFamilies, sceneLocations }) {
    const families = new Map(sceneFamilies.map((family) => [family.id, family]))
    const scenes = sceneLocations.map((scene) => ({ ...scene, familyName: families.get(scene.familyId)?.name }))
    return {
      sourceSceneKeys: scenes.flatMap((scene) => {
        const place = { ...scene, assetState: comparedSceneState(scene.assetState) }
        const { byName, byFormerName } = formerPlacesOf(place, families.get(scene.familyId))
        return uniqueBy([placeOf(place), ...byName, ...byFormerName], (key) => key)
      }),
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

export function projectContext(
  project: ProjectRecord | null | undefined,
  workspace: ProjectWorkspace,
): AssetExtractionContext {
  return {
    projectTitle: project?.title ?? '',
    projectGenre: project?.genre ?? '',
    projectKind: project?.projectKind ?? 'novel',
    worldviewEntries: pickFields(workspace.worldviewEntries, 'type', 'title', 'content'),
    worldviewTitles: workspace.worldviewEntries.map(({ title }) => title).filter(Boolean),
  }
}
