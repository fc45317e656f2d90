import { automaticSceneFamilyId } from '@shared/scenes/automatic-family'
import { buildSceneIdentityKey } from '@shared/scenes/identity'
import {
  createDefaultSceneFacts,
  normalizeColorPaletteMode,
  normalizeSceneAssetState,
  normalizeSceneImportance,
} from '@shared/scenes/normalize'
import type { SceneAssetState, SceneFacts, SceneFamilyRecord, SceneLocationRecord } from '@shared/scenes/types'
import { asText, isRecord, parseJson } from '@shared/values'
import {
  type Codec,
  defineOpenCodec,
  filledList,
  imageList,
  integer,
  list,
  object,
  settled,
  text,
  times,
} from './codec'

const palette = {
  colorPaletteMode: settled(normalizeColorPaletteMode),
  colorPaletteImages: imageList,
  colorPalettePrompt: text,
}

export const sceneFamilyCodec = defineOpenCodec<SceneFamilyRecord>({
  id: text,
  projectId: null,
  name: text,
  description: text,
  sharedVisualRules: text,
  ...palette,
  spatialBlueprint: object,
  baseSceneId: text,
  sourceRefs: list,
  sortOrder: integer,
  ...times,
})

const columns = defineOpenCodec<SceneLocationRecord>({
  id: text,
  projectId: null,
  identityKey: text,
  name: text,
  formerNames: filledList,
  type: text,
  description: text,
  visualDescription: text,
  sceneImages: imageList,
  ...palette,
  firstSeenTitle: text,
  chapterTitles: list,
  tags: list,
  familyId: text,
  familyRole: text,
  sourceRefs: list,
  evidence: list,
  importance: settled(normalizeSceneImportance),
  sortOrder: integer,
  ...times,
  // These four share `asset_state_json`.
  assetState: null,
  assetCode: null,
  generateAssetImage: null,
  sceneFacts: null,
})

interface PackedAssetState extends SceneAssetState {
  __assetCode?: string
  __generateAssetImage?: boolean
  __sceneFacts?: SceneFacts | null
}

function readAssetState(cell: unknown, scene: SceneLocationRecord): PackedAssetState {
  const state = parseJson(cell)
  return isRecord(state)
    ? (state as unknown as PackedAssetState)
    : normalizeSceneAssetState({ baseSceneId: scene.id }, scene.name)
}

export const sceneLocationCodec: Codec<SceneLocationRecord> = {
  toRow: (scene) => ({
    ...columns.toRow(scene),
    asset_state_json: JSON.stringify({
      ...scene.assetState,
      __assetCode: scene.assetCode ?? '',
      __generateAssetImage: scene.generateAssetImage !== false,
      __sceneFacts: scene.sceneFacts ?? null,
    } satisfies PackedAssetState),
  }),
  fromRow(row) {
    const scene = columns.fromRow(row)
    const packed = readAssetState(row.asset_state_json, scene)
    const assetCode = asText(packed.__assetCode)
    const generateAssetImage = packed.__generateAssetImage !== false
    const sceneFacts = packed.__sceneFacts ?? createDefaultSceneFacts()
    // As it will be written again, so that the scene reads the same on every machine.
    const assetState: PackedAssetState = {
      ...packed,
      __assetCode: assetCode,
      __generateAssetImage: generateAssetImage,
      __sceneFacts: sceneFacts,
    }
    return {
      ...scene,
      identityKey: scene.identityKey?.trim(),
      familyId: scene.familyId.trim() ? scene.familyId : automaticSceneFamilyId(scene.id),
      familyRole: scene.familyRole.trim() ? scene.familyRole : scene.name,
      assetState,
      assetCode,
      generateAssetImage,
      sceneFacts,
    }
  },
}

/** The key follows from the name of the scene's family, which is another row. */
export function withIdentityKey(scene: SceneLocationRecord, familyName = scene.name): SceneLocationRecord {
  return {
    ...scene,
    identityKey: buildSceneIdentityKey({ familyName, sceneName: scene.name, assetState: scene.assetState }),
  }
}

export function familyNamesOf(families: readonly SceneFamilyRecord[]): Map<string, string> {
  return new Map(families.map(({ id, name }) => [id, name]))
}
