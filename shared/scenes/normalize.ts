import { asRecord, finiteNumber, recordList, trimmedText, type UnknownRecord } from '@shared/values'
import {
  fieldList,
  fieldText,
  namedRecordsInOrder,
  normalizeAssetImportance,
  readEvidence,
  readPassages,
  readTimestamps,
} from './asset-fields'
import { automaticSceneFamilyId, omitSupersededSceneFamilies } from './automatic-family'
import { normalizeSceneFamilySpatialBlueprint } from './blueprint'
import type {
  ColorPaletteMode,
  SceneAssetState,
  SceneFacts,
  SceneFamilyRecord,
  SceneLocationRecord,
  SceneSourceRef,
} from './types'

const SNIPPET_LENGTH = 160

export const normalizeSceneImportance = normalizeAssetImportance

export function createDefaultSceneFacts(): SceneFacts {
  return {
    timeOfDay: '',
    interiorExterior: 'mixed',
    foreground: '',
    midground: '',
    background: '',
    keyFixtures: [],
    lighting: '',
    colorAndMaterial: '',
  }
}

function paletteMode(value: unknown): ColorPaletteMode {
  return value === 'override' ? 'override' : 'inherit'
}

export function normalizeSceneSourceRefs(value: unknown): SceneSourceRef[] {
  return readPassages(value, 20, (entry) => ({
    chapterTitle: fieldText(entry.chapterTitle),
    snippet: fieldText(entry.snippet, SNIPPET_LENGTH),
    reason: fieldText(entry.reason) || '正文证据',
  }))
}

export function normalizeSceneAssetState(value: unknown, sceneName: string): SceneAssetState {
  const stored = asRecord(value)
  const state: SceneAssetState = {
    stateLabel: fieldText(stored.stateLabel) || '基础状态',
    isBaseState: stored.isBaseState !== false,
    baseSceneId: fieldText(stored.baseSceneId),
    inheritedFromSceneId: fieldText(stored.inheritedFromSceneId),
    plotPhase: fieldText(stored.plotPhase) || '初始稳定出现',
    timeState: fieldText(stored.timeState) || '未指定',
    spatialArrangement: fieldText(stored.spatialArrangement) || sceneName,
    livingStandard: fieldText(stored.livingStandard) || '未指定',
    productionUse: fieldText(stored.productionUse) || '基础场景图',
    stableElements: [],
    changedElements: [],
    forbiddenFutureElements: [],
  }
  const sourceEntityId = trimmedText(stored.sourceEntityId)
  return sourceEntityId ? { sourceEntityId, ...state } : state
}

function normalizeSceneLocation(stored: UnknownRecord, sortOrder: number): SceneLocationRecord {
  const id = fieldText(stored.id)
  const name = fieldText(stored.name)
  const assetState = normalizeSceneAssetState(stored.assetState, name)
  if (assetState.isBaseState) assetState.baseSceneId ||= id
  else assetState.inheritedFromSceneId ||= assetState.baseSceneId
  return {
    ...stored,
    id,
    name,
    type: fieldText(stored.type) || '场景',
    description: fieldText(stored.description) || '从正文中提取的场景节点。',
    visualDescription: fieldText(stored.visualDescription),
    sceneImages: fieldList(stored.sceneImages),
    colorPaletteImages: fieldList(stored.colorPaletteImages),
    colorPalettePrompt: fieldText(stored.colorPalettePrompt),
    colorPaletteMode: paletteMode(stored.colorPaletteMode),
    firstSeenTitle: fieldText(stored.firstSeenTitle),
    chapterTitles: fieldList(stored.chapterTitles, 30),
    tags: fieldList(stored.tags, 8),
    familyId: fieldText(stored.familyId) || automaticSceneFamilyId(id),
    familyRole: fieldText(stored.familyRole) || name,
    assetState,
    sourceRefs: normalizeSceneSourceRefs(stored.sourceRefs),
    evidence: readEvidence(stored.evidence, 8, SNIPPET_LENGTH),
    importance: normalizeSceneImportance(stored.importance),
    sortOrder,
    ...readTimestamps(stored),
  }
}

export function normalizeSceneLocations(value: unknown): SceneLocationRecord[] {
  return namedRecordsInOrder(value).map(normalizeSceneLocation)
}

/** `sortOrder` is still the stored one here, and NaN when there is none. */
function readSceneFamily(stored: UnknownRecord): SceneFamilyRecord {
  return {
    ...stored,
    id: fieldText(stored.id),
    name: fieldText(stored.name),
    description: fieldText(stored.description),
    sharedVisualRules: fieldText(stored.sharedVisualRules),
    colorPaletteMode: paletteMode(stored.colorPaletteMode),
    colorPaletteImages: fieldList(stored.colorPaletteImages),
    colorPalettePrompt: fieldText(stored.colorPalettePrompt),
    spatialBlueprint: normalizeSceneFamilySpatialBlueprint(stored.spatialBlueprint),
    baseSceneId: fieldText(stored.baseSceneId),
    sourceRefs: normalizeSceneSourceRefs(stored.sourceRefs),
    sortOrder: finiteNumber(stored.sortOrder) ?? Number.NaN,
    ...readTimestamps(stored),
  }
}

function implicitFamilyOf(scene: SceneLocationRecord, sortOrder: number): SceneFamilyRecord {
  return readSceneFamily({
    id: scene.familyId,
    name: scene.name,
    description: scene.description,
    baseSceneId: scene.assetState.baseSceneId || scene.id,
    sourceRefs: scene.sourceRefs.length
      ? scene.sourceRefs
      : scene.evidence.map((entry) => ({ ...entry, reason: '旧场景证据' })),
    sortOrder,
    createdAt: scene.createdAt,
    updatedAt: scene.updatedAt,
  })
}

/** Takes normalized scenes. Afterwards the `familyId` of each of them names a family. */
export function normalizeSceneFamilies(value: unknown, scenes: readonly SceneLocationRecord[]): SceneFamilyRecord[] {
  // Superseded families are looked for among the cleaned records, or a second pass would find more of them.
  const named = recordList(value)
    .map(readSceneFamily)
    .filter(({ id, name }) => id && name)
  const families = new Map<string, SceneFamilyRecord>()
  for (const family of omitSupersededSceneFamilies(named, scenes)) {
    if (Number.isNaN(family.sortOrder)) family.sortOrder = families.size
    families.set(family.id, family)
  }
  for (const scene of scenes) {
    const family = families.get(scene.familyId)
    if (!family) families.set(scene.familyId, implicitFamilyOf(scene, families.size))
    else if (scene.assetState.isBaseState) family.baseSceneId ||= scene.id
  }
  const ordered = [...families.values()].sort((a, b) => a.sortOrder - b.sortOrder)
  for (const [position, family] of ordered.entries()) family.sortOrder = position
  return ordered
}
