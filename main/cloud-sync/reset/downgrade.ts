// A reset takes the cloud's word for everything. Before it does, the cloud must hold every character, scene and prop that
// is here, with every picture, or confirmed work would be lost.
import type { WorkspaceCloudEntity } from '@shared/cloud-sync/entities'
import { entityKey } from '@shared/cloud-sync/entity-types'
import { workspaceEntityImagePaths } from '@shared/images/payload-images'
import { normalizeWorkspaceImagePaths } from '@shared/images/references'
import { IMAGE_ENTITY_TYPES } from '@shared/images/types'
import { asList, asRecord, isOneOf, isRecord } from '@shared/values'
import { entitiesSemanticallyMatch } from '../entities/model'

const isGuardedType = (type: string): boolean => isOneOf(type, IMAGE_ENTITY_TYPES)

/**
 * The names are the keys of the inventory, and the labels appear in the refusal in this order. A
 * kind added here must also be counted in graphSnapshotInventory, because its return type is
 * derived from this list.
 */
const COUNTS = [
  ['characters', '人物'],
  ['sceneFamilies', '场景组'],
  ['scenes', '场景'],
  ['props', '道具'],
  ['imageReferences', '图片引用'],
  ['appearanceVariants', '人物外观组'],
] as const

export type GraphSnapshotInventory = Record<(typeof COUNTS)[number][0], number>

/**
 * Missing and mismatched entities are listed by entity key, and images as entity key and path. A
 * variant appears as entity id and variant key, followed by the path if only an image of it is
 * lacking.
 */
export interface GraphSnapshotDowngradeInspection {
  local: GraphSnapshotInventory
  remote: GraphSnapshotInventory
  missingEntityKeys: string[]
  mismatchedEntityKeys: string[]
  missingImageReferences: string[]
  missingAppearanceVariantKeys: string[]
}

/**
 * Deleted entities and types without pictures are left out here, so callers may pass an unfiltered
 * list.
 */
export function graphSnapshotInventory(entities: readonly WorkspaceCloudEntity[]): GraphSnapshotInventory {
  const live = entities.filter(({ deleted, entityType }) => !deleted && isGuardedType(entityType))
  const ofType = (type: string) => live.filter(({ entityType }) => entityType === type)
  const sum = (list: WorkspaceCloudEntity[], count: (entity: WorkspaceCloudEntity) => number) =>
    list.reduce((total, entity) => total + count(entity), 0)
  return {
    characters: ofType('character').length,
    sceneFamilies: ofType('scene_family').length,
    scenes: ofType('scene_location').length,
    props: ofType('prop_item').length,
    imageReferences: sum(live, ({ entityType, payload }) => workspaceEntityImagePaths(entityType, payload).length),
    appearanceVariants: sum(ofType('character'), ({ payload }) => asList(asRecord(payload).appearanceVariants).length),
  }
}

/** By the variant's id, else its name, else its place. */
export function appearanceVariantMap(payload: unknown): Map<string, Set<string>> {
  const variants = new Map<string, Set<string>>()
  for (const [position, variant] of asList(asRecord(payload).appearanceVariants).entries()) {
    if (!isRecord(variant)) continue
    // A variant without id and name at index 2 gets the key '2'. The index counts entries that are
    // no records as well, and of two variants with the same key the later one stays.
    const key = String(variant.id ?? variant.name ?? position).trim()
    if (key) variants.set(key, new Set(normalizeWorkspaceImagePaths(variant.images)))
  }
  return variants
}

function missingVariants(local: WorkspaceCloudEntity, remote: WorkspaceCloudEntity): string[] {
  const known = appearanceVariantMap(remote.payload)
  // If the cloud's winter variant of hero lacks 2.png, the result is one entry for that image. If
  // the cloud has no winter variant at all, the result is the single entry hero:winter, without
  // its images.
  return [...appearanceVariantMap(local.payload)].flatMap(([variant, images]) => {
    const key = `${local.entityId}:${variant}`
    const others = known.get(variant)
    return others ? [...images].filter((image) => !others.has(image)).map((image) => `${key}:${image}`) : [key]
  })
}

/** Both sides in their local form. */
export function inspectCloudAuthoritativeGraphSnapshotDowngrade(
  localEntities: readonly WorkspaceCloudEntity[],
  remoteEntities: readonly WorkspaceCloudEntity[],
): GraphSnapshotDowngradeInspection {
  const local = localEntities.filter(({ entityType, deleted }) => isGuardedType(entityType) && !deleted)
  // Deleted remote entities are left out, so a record that is live here and deleted in the cloud
  // counts as missing.
  const live = new Map(remoteEntities.filter(({ deleted }) => !deleted).map((entity) => [entityKey(entity), entity]))
  const inspection: GraphSnapshotDowngradeInspection = {
    local: graphSnapshotInventory(local),
    remote: graphSnapshotInventory(remoteEntities),
    missingEntityKeys: [],
    mismatchedEntityKeys: [],
    missingImageReferences: [],
    missingAppearanceVariantKeys: [],
  }
  for (const entity of local) {
    const key = entityKey(entity)
    const remote = live.get(key)
    if (!remote) {
      inspection.missingEntityKeys.push(key)
      // A missing entity is reported once; its images and variants are not listed as further
      // losses.
      continue
    }
    if (!entitiesSemanticallyMatch(entity, remote)) inspection.mismatchedEntityKeys.push(key)
    const held = new Set(workspaceEntityImagePaths(remote.entityType, remote.payload))
    const missing = workspaceEntityImagePaths(entity.entityType, entity.payload).filter((image) => !held.has(image))
    inspection.missingImageReferences.push(...missing.map((image) => `${key}:${image}`))
    if (entity.entityType === 'character') {
      inspection.missingAppearanceVariantKeys.push(...missingVariants(entity, remote))
    }
  }
  return inspection
}

/**
 * The check runs in one direction: entities that only the cloud has do not matter, while a shared
 * one with different content is enough for a refusal. If nothing would be lost, the inspection is
 * returned.
 */
export function assertCloudAuthoritativeGraphSnapshotWillNotDowngradeAssets(
  ...sides: Parameters<typeof inspectCloudAuthoritativeGraphSnapshotDowngrade>
): GraphSnapshotDowngradeInspection {
  const inspection = inspectCloudAuthoritativeGraphSnapshotDowngrade(...sides)
  const { local, remote } = inspection
  const losses = [
    ['缺失实体', inspection.missingEntityKeys],
    ['内容不一致实体', inspection.mismatchedEntityKeys],
    ['缺失图片引用', inspection.missingImageReferences],
    ['缺失外观组或组内图片', inspection.missingAppearanceVariantKeys],
  ] as const
  // The totals are compared as well, because lists made by key cannot show repeats. Two local
  // variants with the same id against one in the cloud can leave the variant list empty, yet the
  // count falls from 2 to 1.
  const isDestructive =
    losses.some(([, missing]) => missing.length > 0) || COUNTS.some(([name]) => remote[name] < local[name])
  if (!isDestructive) return inspection
  const comparison = COUNTS.map(([name, label]) => `${label} ${local[name]}->${remote[name]}`).join('，')
  const details = losses.map(([label, missing]) => `${label} ${missing.length}`).join('，')
  // The message promises that local data is unchanged, so this check has to run before the reset
  // writes anything.
  throw new Error(
    `云端快照会使已确认资产库倒退，已拒绝覆盖本机：${comparison}；${details}。请先修复云端版本；本机数据未改动。`,
  )
}
