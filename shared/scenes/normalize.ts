/*
 * Turns stored scene and family records of unknown shape into complete ones, with defaults for
 * what is missing. Scenes come first: they are ordered, cleaned and given a family id, derived
 * from their own id if none is stored. Families are then cleaned, stripped of superseded ones and
 * completed from those scenes, so a scene whose family is absent gets one built from it. Both
 * results are numbered by position, and running them through again should change nothing.
 */
import { DEFAULT_SCENE_DESCRIPTION } from '@shared/stand-ins/texts'
import {
  asRecord,
  finiteNumber,
  recordList,
  scalarText,
  scalarTextList,
  storedTimes,
  trimmedText,
  type UnknownRecord,
} from '@shared/values'
import { namedRecordsInOrder, normalizeAssetImportance, readEvidence, readPassages } from './asset-fields'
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

/**
 * Builds a new object on each call, so callers do not share the keyFixtures array.
 */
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

/**
 * Anything but the exact word override means inherit, missing and misspelt values included.
 */
export function normalizeColorPaletteMode(value: unknown): ColorPaletteMode {
  return value === 'override' ? 'override' : 'inherit'
}

export function normalizeSceneSourceRefs(value: unknown): SceneSourceRef[] {
  return readPassages(value, 20, (entry) => ({
    chapterTitle: scalarText(entry.chapterTitle),
    snippet: scalarText(entry.snippet, SNIPPET_LENGTH),
    reason: scalarText(entry.reason) || '正文证据',
  }))
}

/**
 * Only the fields named here survive, unlike in the scene record, which keeps unknown ones. The
 * three element lists come back empty whatever was stored. A state counts as base unless the
 * stored flag is literally false, so a missing flag makes a base state.
 */
export function normalizeSceneAssetState(value: unknown, sceneName: string): SceneAssetState {
  const stored = asRecord(value)
  const state: SceneAssetState = {
    stateLabel: scalarText(stored.stateLabel) || '基础状态',
    isBaseState: stored.isBaseState !== false,
    baseSceneId: scalarText(stored.baseSceneId),
    inheritedFromSceneId: scalarText(stored.inheritedFromSceneId),
    plotPhase: scalarText(stored.plotPhase) || '初始稳定出现',
    timeState: scalarText(stored.timeState) || '未指定',
    spatialArrangement: scalarText(stored.spatialArrangement) || sceneName,
    livingStandard: scalarText(stored.livingStandard) || '未指定',
    productionUse: scalarText(stored.productionUse) || '基础场景图',
    stableElements: [],
    changedElements: [],
    forbiddenFutureElements: [],
  }
  const sourceEntityId = trimmedText(stored.sourceEntityId)
  // The key is left out when there is no id, instead of being stored blank.
  return sourceEntityId ? { sourceEntityId, ...state } : state
}

/**
 * These lists appear only on records that already have them; a record without them does not gain
 * empty ones.
 */
const formerNamesOf = ({ formerNames, formerFamilies }: UnknownRecord) => ({
  ...(formerNames !== undefined && { formerNames: scalarTextList(formerNames) }),
  ...(formerFamilies !== undefined && { formerFamilies: scalarTextList(formerFamilies) }),
})

/**
 * The stored record is spread first so that unknown fields survive while the cleaned ones written
 * after it win. That holds for sortOrder too: the argument replaces the stored number.
 */
export function normalizeSceneLocation(stored: UnknownRecord, sortOrder: number): SceneLocationRecord {
  const id = scalarText(stored.id)
  const name = scalarText(stored.name)
  const assetState = normalizeSceneAssetState(stored.assetState, name)
  // A base state without a base points at itself. A derived state with a base but no direct parent
  // takes the base as parent: baseSceneId s0 gives inheritedFromSceneId s0. With neither stored,
  // both stay blank.
  if (assetState.isBaseState) assetState.baseSceneId ||= id
  else assetState.inheritedFromSceneId ||= assetState.baseSceneId
  return {
    ...stored,
    id,
    name,
    ...formerNamesOf(stored),
    type: scalarText(stored.type) || '场景',
    description: scalarText(stored.description) || DEFAULT_SCENE_DESCRIPTION,
    visualDescription: scalarText(stored.visualDescription),
    sceneImages: scalarTextList(stored.sceneImages),
    colorPaletteImages: scalarTextList(stored.colorPaletteImages),
    colorPalettePrompt: scalarText(stored.colorPalettePrompt),
    colorPaletteMode: normalizeColorPaletteMode(stored.colorPaletteMode),
    firstSeenTitle: scalarText(stored.firstSeenTitle),
    chapterTitles: scalarTextList(stored.chapterTitles),
    tags: scalarTextList(stored.tags, 8),
    familyId: scalarText(stored.familyId) || automaticSceneFamilyId(id),
    familyRole: scalarText(stored.familyRole) || name,
    assetState,
    sourceRefs: normalizeSceneSourceRefs(stored.sourceRefs),
    evidence: readEvidence(stored.evidence, 8, SNIPPET_LENGTH),
    importance: normalizeSceneImportance(stored.importance),
    sortOrder,
    ...storedTimes(stored),
  }
}

export function normalizeSceneLocations(value: unknown): SceneLocationRecord[] {
  // The map index becomes the sortOrder, so the records must already be in their final order here.
  return namedRecordsInOrder(value).map(normalizeSceneLocation)
}

/** `sortOrder` is still the stored one here, and NaN when there is none. */
export function readSceneFamily(stored: UnknownRecord): SceneFamilyRecord {
  return {
    ...stored,
    id: scalarText(stored.id),
    name: scalarText(stored.name),
    ...formerNamesOf(stored),
    description: scalarText(stored.description),
    sharedVisualRules: scalarText(stored.sharedVisualRules),
    colorPaletteMode: normalizeColorPaletteMode(stored.colorPaletteMode),
    colorPaletteImages: scalarTextList(stored.colorPaletteImages),
    colorPalettePrompt: scalarText(stored.colorPalettePrompt),
    spatialBlueprint: normalizeSceneFamilySpatialBlueprint(stored.spatialBlueprint),
    baseSceneId: scalarText(stored.baseSceneId),
    sourceRefs: normalizeSceneSourceRefs(stored.sourceRefs),
    sortOrder: finiteNumber(stored.sortOrder) ?? Number.NaN,
    ...storedTimes(stored),
  }
}

/**
 * Goes through readSceneFamily so that a built family has the same shape and defaults as a stored
 * one. Evidence stands in for source references only when the scene has none of those.
 */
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
  // Of two families with the same id the later record wins, but it keeps the earlier one's place
  // in the map.
  const families = new Map<string, SceneFamilyRecord>()
  for (const family of omitSupersededSceneFamilies(named, scenes)) {
    // Without a stored order a family counts as the number of families placed before it, so it has
    // to be set before the family is added.
    if (Number.isNaN(family.sortOrder)) family.sortOrder = families.size
    families.set(family.id, family)
  }
  // Scene order matters: the first base scene fills a blank baseSceneId and later ones leave it
  // alone. A family built here already has a base, either the one its scene names or the scene
  // itself.
  for (const scene of scenes) {
    const family = families.get(scene.familyId)
    if (!family) families.set(scene.familyId, implicitFamilyOf(scene, families.size))
    else if (scene.assetState.isBaseState) family.baseSceneId ||= scene.id
  }
  // The sort is stable, so equal orders keep the map's order. Renumbering from 0 then removes ties
  // and gaps, and the next pass finds the same order.
  const ordered = [...families.values()].sort((a, b) => a.sortOrder - b.sortOrder)
  for (const [position, family] of ordered.entries()) family.sortOrder = position
  return ordered
}
