import type { CharacterRecord } from '@shared/characters/types'
import type { PropItemRecord } from '@shared/props/types'
import { automaticSceneFamilyId, isAutomaticSceneFamily } from '@shared/scenes/automatic-family'
import { normalizeSceneFamilies } from '@shared/scenes/normalize'
import type { SceneFamilyRecord, SceneLocationRecord } from '@shared/scenes/types'
import { isOneOf, trimmedText } from '@shared/values'
import { copyAssetAutoReceipt, getScopedAssetAutoReceipt, isAssetId, validAssetAutoReceipt } from './receipts'
import { mergeAssetExtractionRecords } from './state'
import {
  type AssetAutoReceipt,
  type AssetExtractionRecord,
  type AssetExtractionState,
  type AssetExtractionType,
  assetExtractionTypes,
} from './types'

interface AssetLists {
  characters: CharacterRecord[]
  sceneFamilies: SceneFamilyRecord[]
  sceneLocations: SceneLocationRecord[]
  propItems: PropItemRecord[]
}

/** The new assets that one finished job brings for one asset type. */
export interface AssetAutoPlan extends Omit<AssetLists, 'sceneLocations'> {
  receipt: AssetAutoReceipt
  sceneLocations: (Omit<SceneLocationRecord, 'familyId'> & { familyId?: string })[]
}

interface AssetWorkspace extends AssetLists {
  chapters: readonly { id: string }[]
  assetExtractionState?: AssetExtractionState
}

function ensure(condition: boolean, message: string): void {
  if (!condition) throw new Error(message)
}

function idsOf(records: readonly { id: string }[]): Set<string> {
  return new Set(records.map(({ id }) => id))
}

function assetsOfType(lists: AssetLists, assetType: AssetExtractionType): { id: string; name: string }[] {
  if (assetType === 'scenes') return [...lists.sceneFamilies, ...lists.sceneLocations]
  return assetType === 'characters' ? lists.characters : lists.propItems
}

/** Gives the ids of the incoming assets. */
function checkIncoming(incoming: AssetLists, assetType: AssetExtractionType, reserved: ReadonlySet<string>) {
  const ids = new Set<string>()
  for (const type of assetExtractionTypes) {
    const assets = assetsOfType(incoming, type)
    ensure(type === assetType || !assets.length, '自动入库计划包含其他类型的资产')
    for (const { id, name } of assets) {
      const isFree = !reserved.has(id) && !ids.has(id)
      ensure(isAssetId(id) && trimmedText(name) !== '' && isFree, '自动入库资产 ID 冲突或资产无效')
      ids.add(id)
    }
  }
  return ids
}

function checkTargets({ targets }: AssetAutoReceipt, allowedIds: ReadonlySet<string>): void {
  const pairs = new Set(targets.map(({ entityId, assetId }) => JSON.stringify([entityId, assetId])))
  ensure(
    pairs.size === targets.length && targets.every(({ assetId }) => allowedIds.has(assetId)),
    '自动入库目标映射无效',
  )
}

/** The receipt's targets, and the automatic families that come along with targeted scenes. */
function accountedIds({ targets }: AssetAutoReceipt, incoming: AssetLists): Set<string> {
  const ids = new Set(targets.map(({ assetId }) => assetId))
  const families = new Map(incoming.sceneFamilies.map((family) => [family.id, family]))
  for (const scene of incoming.sceneLocations) {
    const family = families.get(scene.familyId)
    if (!family || !ids.has(scene.id) || !isAutomaticSceneFamily(family, scene)) continue
    if ((family.baseSceneId || '') === (scene.assetState.isBaseState ? scene.id : '')) ids.add(family.id)
  }
  return ids
}

function checkReferences(incoming: AssetLists, all: AssetLists): void {
  const familyIds = idsOf(all.sceneFamilies)
  const characterIds = idsOf(all.characters)
  const familyOfScene = new Map(all.sceneLocations.map(({ id, familyId }) => [id, familyId]))
  const isEmptyOrInFamily = (sceneId: string, familyId: string) => !sceneId || familyOfScene.get(sceneId) === familyId

  for (const { familyId, assetState } of incoming.sceneLocations) {
    const relatives = [assetState.baseSceneId, assetState.inheritedFromSceneId]
    ensure(familyIds.has(familyId) && relatives.every((id) => isEmptyOrInFamily(id, familyId)), '自动入库场景引用无效')
  }
  for (const family of incoming.sceneFamilies) {
    ensure(isEmptyOrInFamily(family.baseSceneId, family.id), '自动入库场景族引用无效')
  }
  for (const prop of incoming.propItems) {
    const hasScene = !prop.sceneLocationId || familyOfScene.has(prop.sceneLocationId)
    const hasCharacters = [prop.characterId, ...prop.characterIds].every((id) => !id || characterIds.has(id))
    ensure(hasScene && hasCharacters, '自动入库道具引用无效')
  }
}

function recordImport(
  workspace: AssetWorkspace,
  assetType: AssetExtractionType,
  scope: string,
  receipt: AssetAutoReceipt,
  processedChapters: readonly AssetExtractionRecord[],
): AssetExtractionState {
  // While candidates wait for review the type is not finished, so no chapter counts as read.
  const records = receipt.pendingPaths.length ? [] : processedChapters.map((record) => ({ ...record }))
  const chapterIds = idsOf(workspace.chapters)
  ensure(
    records.every(({ chapterId, textHash }) => chapterIds.has(chapterId) && trimmedText(textHash)),
    '自动入库章节记录无效',
  )
  const state = mergeAssetExtractionRecords(workspace.assetExtractionState, assetType, records)
  const receipts = { ...state.autoReceipts?.[scope], [assetType]: copyAssetAutoReceipt(receipt) }
  return { ...state, autoReceipts: { ...state.autoReceipts, [scope]: receipts } }
}

/**
 * Appends the plan's assets; existing ones are never changed. Gives the workspace itself when this job result was
 * imported before, and throws without any effect when the plan does not fit.
 */
export function applyAssetAutoPlanToWorkspace<Workspace extends AssetWorkspace>(
  workspace: Workspace,
  assetType: AssetExtractionType,
  scope: string,
  plan: AssetAutoPlan,
  processedChapters: readonly AssetExtractionRecord[],
  reservedIds: ReadonlySet<string>,
): Workspace {
  const { receipt } = plan
  ensure(isOneOf(assetType, assetExtractionTypes) && validAssetAutoReceipt(receipt), '自动入库回执无效')
  const previous = getScopedAssetAutoReceipt(workspace.assetExtractionState, assetType, scope)
  if (previous?.jobId === receipt.jobId && previous.resultId === receipt.resultId) return workspace

  const sceneLocations = plan.sceneLocations.map((scene) => ({
    ...scene,
    familyId: scene.familyId || automaticSceneFamilyId(scene.id),
  }))
  const scenesWithoutFamily = sceneLocations.filter((_, index) => !plan.sceneLocations[index]?.familyId)
  const incoming: AssetLists = { ...plan, sceneLocations }

  const incomingIds = checkIncoming(incoming, assetType, reservedIds)
  checkTargets(receipt, new Set([...idsOf(assetsOfType(workspace, assetType)), ...incomingIds]))
  const accounted = accountedIds(receipt, incoming)
  ensure(
    [...incomingIds].every((id) => accounted.has(id)),
    '自动入库资产缺少目标映射',
  )
  const implicitFamilies = normalizeSceneFamilies([], scenesWithoutFamily)
  ensure(!implicitFamilies.some(({ id }) => reservedIds.has(id) || incomingIds.has(id)), '自动入库场景族 ID 冲突')

  const all: AssetLists = {
    characters: [...workspace.characters, ...plan.characters],
    sceneFamilies: [...workspace.sceneFamilies, ...plan.sceneFamilies, ...implicitFamilies],
    sceneLocations: [...workspace.sceneLocations, ...sceneLocations],
    propItems: [...workspace.propItems, ...plan.propItems],
  }
  checkReferences(incoming, all)
  const assetExtractionState = recordImport(workspace, assetType, scope, receipt, processedChapters)
  return { ...workspace, ...all, assetExtractionState }
}
