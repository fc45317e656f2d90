// Characters, scenes and props keep their pictures alike. What differs between them stands here, one row per kind.
import type { AssetEntityType, ImageEntityType } from '@shared/images/types'
import type { ProjectWorkspace } from '@shared/workspace/types'

export const ASSET_KINDS = {
  character: {
    /** Also names the asset folder, and opens the names of its files. */
    kind: 'character',
    entityType: 'character',
    label: '角色',
    idField: 'characterId',
    collection: 'characters',
    field: 'characterImages',
    table: 'characters',
    column: 'character_images_json',
    folder: 'characters',
    generateMember: 'generateCharacterAssetImage',
    saveMember: 'saveCharacterAssetImage',
    texts: {
      foreignReference: '只能引用当前角色图片或当前项目已启用的角色风格参考图',
      unreadableReference: '读取角色参考图片失败',
    },
  },
  scene: {
    kind: 'scene',
    entityType: 'scene_location',
    label: '场景',
    idField: 'sceneId',
    collection: 'sceneLocations',
    field: 'sceneImages',
    table: 'scene_locations',
    column: 'scene_images_json',
    folder: 'scenes',
    generateMember: 'generateSceneAssetImage',
    saveMember: 'saveSceneAssetImage',
    texts: {
      foreignReference: '只能引用当前场景、所属场景族组或当前项目已启用的场景风格参考图',
      unreadableReference: '读取参考图片失败',
    },
  },
  prop: {
    kind: 'prop',
    entityType: 'prop_item',
    label: '道具',
    idField: 'propId',
    collection: 'propItems',
    field: 'propImages',
    table: 'prop_items',
    column: 'prop_images_json',
    folder: 'props',
    generateMember: 'generatePropAssetImage',
    saveMember: 'savePropAssetImage',
    texts: {
      foreignReference: '只能引用当前道具图片或当前项目已启用的道具风格参考图',
      unreadableReference: '读取道具参考图片失败',
    },
  },
} as const satisfies {
  [Kind in AssetEntityType]: {
    kind: Kind
    entityType: ImageEntityType
    collection: keyof ProjectWorkspace
    [more: string]: unknown
  }
}

/** Why a project cannot be deleted just now. */
export const ASSET_TASK_RUNNING = '该项目仍有素材任务运行，请完成或取消任务后重试删除'

export type AssetKind = (typeof ASSET_KINDS)[AssetEntityType]
export type AssetTargetType = AssetKind['entityType']
export type AssetRecord<Kind extends AssetKind = AssetKind> = ProjectWorkspace[Kind['collection']][number]

/** A request or an event names its entity under the key of its kind. */
export type AssetIdFields = Partial<Record<AssetKind['idField'], string>>

export const ASSET_KIND_LIST: readonly AssetKind[] = Object.values(ASSET_KINDS)

/** What is neither a character nor a scene counts as a prop. */
export function assetKindOf(entityType: string): AssetKind {
  return ASSET_KIND_LIST.find((kind) => kind.entityType === entityType) ?? ASSET_KINDS.prop
}

/** The record's own list; the first is its cover. */
export function assetImagesOf(record: AssetRecord): string[] {
  if ('characterImages' in record) return record.characterImages
  return 'sceneImages' in record ? record.sceneImages : record.propImages
}

export const looksOf = (record: AssetRecord) => ('characterImages' in record ? (record.appearanceVariants ?? []) : [])

/** The record's own images, then those of a character's looks. */
export const allImagesOf = (record: AssetRecord): string[] => [
  ...new Set([...assetImagesOf(record), ...looksOf(record).flatMap(({ images }) => images)]),
]
