import { asRecord, recordList, type UnknownRecord } from '@shared/values'
import { normalizeSceneArtDirection } from '@shared/visual-style/scene-art-direction'
import { fieldList, fieldText } from './asset-fields'
import type { SceneBlueprintSpace, SceneFamilySpatialBlueprint } from './types'

function normalizeSpace(stored: UnknownRecord): SceneBlueprintSpace {
  return {
    id: fieldText(stored.id),
    name: fieldText(stored.name),
    role: fieldText(stored.role),
    position: fieldText(stored.position),
    connectedTo: fieldList(stored.connectedTo),
    entrances: fieldList(stored.entrances),
    keyProps: fieldList(stored.keyProps),
    materialRules: fieldList(stored.materialRules),
  }
}

/** Without a value this is the empty blueprint. */
export function normalizeSceneFamilySpatialBlueprint(value?: unknown): SceneFamilySpatialBlueprint {
  const stored = asRecord(value)
  const artDirection = normalizeSceneArtDirection(stored.artDirection)
  return {
    ...(artDirection ? { artDirection } : {}),
    referenceStyleMode: stored.referenceStyleMode === 'reference-only' ? 'reference-only' : 'standard',
    layoutPrompt: fieldText(stored.layoutPrompt),
    spatialRules: fieldText(stored.spatialRules),
    materialContinuityRules: fieldText(stored.materialContinuityRules),
    blueprintImages: [],
    cleanBlueprintImages: [],
    spaces: recordList(stored.spaces)
      .map(normalizeSpace)
      .filter(({ id, name }) => id || name),
  }
}
