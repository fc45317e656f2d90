import { asRecord, recordList, scalarText, scalarTextList, type UnknownRecord } from '@shared/values'
import { normalizeSceneArtDirection } from '@shared/visual-style/scene-art-direction'
import type { SceneBlueprintSpace, SceneFamilySpatialBlueprint } from './types'

function normalizeSpace(stored: UnknownRecord): SceneBlueprintSpace {
  return {
    id: scalarText(stored.id),
    name: scalarText(stored.name),
    role: scalarText(stored.role),
    position: scalarText(stored.position),
    connectedTo: scalarTextList(stored.connectedTo),
    entrances: scalarTextList(stored.entrances),
    keyProps: scalarTextList(stored.keyProps),
    materialRules: scalarTextList(stored.materialRules),
  }
}

/** Without a value this is the empty blueprint. */
export function normalizeSceneFamilySpatialBlueprint(value?: unknown): SceneFamilySpatialBlueprint {
  const stored = asRecord(value)
  const artDirection = normalizeSceneArtDirection(stored.artDirection)
  return {
    ...(artDirection ? { artDirection } : {}),
    referenceStyleMode: stored.referenceStyleMode === 'reference-only' ? 'reference-only' : 'standard',
    layoutPrompt: scalarText(stored.layoutPrompt),
    spatialRules: scalarText(stored.spatialRules),
    materialContinuityRules: scalarText(stored.materialContinuityRules),
    blueprintImages: [],
    cleanBlueprintImages: [],
    spaces: recordList(stored.spaces)
      .map(normalizeSpace)
      .filter(({ id, name }) => id || name),
  }
}
