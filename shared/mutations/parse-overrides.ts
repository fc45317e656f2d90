import {
  MAX_ASSOCIATION_ENTRIES,
  MAX_IDENTIFIER_LENGTH,
  MAX_LABEL_LENGTH,
  MAX_PATH_LENGTH,
  SHA256,
} from '@shared/images/associations'
import { normalizeEpisodeImageOverrides } from '@shared/images/image-overrides'
import {
  ASSET_ENTITY_TYPES,
  CHAPTER_ASSET_ID_KEYS,
  type ChapterAssetAssociationOverrides,
  type ChapterCloudAssetRef,
  CLOUD_ASSET_STATES,
  type EpisodeTemporaryImage,
} from '@shared/images/types'
import { isOneOf, isRecord, type UnknownRecord, uniqueBy, uniqueTrimmedList } from '@shared/values'
import { dateTime, firstUnknownKey, isBoundedText, looseText, revisionNumber, safeIdentifier } from './checks'

const CHAPTER_ASSET_OVERRIDE_KEYS = [...CHAPTER_ASSET_ID_KEYS, 'temporaryImages', 'cloudAssetRefs', 'imageOverrides']
const TEMPORARY_IMAGE_KEYS = ['id', 'name', 'path', 'createdAt']
const CLOUD_REF_KEYS = [
  'cloudProjectId',
  'cloudNodeId',
  'cloudMediaId',
  'sha256',
  'revision',
  'localCachePath',
  'state',
  'graphEntityType',
  'graphEntityId',
  'label',
]

function boundedList(value: unknown, refusal: string): unknown[] {
  if (value === undefined) return []
  if (!Array.isArray(value) || value.length > MAX_ASSOCIATION_ENTRIES) throw new Error(refusal)
  return value
}

function closedRecord(value: unknown, keys: readonly string[], refusal: string): UnknownRecord {
  if (!isRecord(value) || firstUnknownKey(value, keys) !== undefined) throw new Error(refusal)
  return value
}

function slashedPath(value: unknown, refusal: string): string {
  const path = looseText(value).replaceAll('\\', '/')
  if (!isBoundedText(path, MAX_PATH_LENGTH)) throw new Error(refusal)
  return path
}

function parseTemporaryImage(value: unknown): EpisodeTemporaryImage {
  const entry = closedRecord(value, TEMPORARY_IMAGE_KEYS, '单集临时素材字段无效')
  const id = safeIdentifier(entry.id, '临时素材 id')
  const name = looseText(entry.name)
  if (!isBoundedText(name, MAX_IDENTIFIER_LENGTH)) throw new Error('单集临时素材内容无效')
  const path = slashedPath(entry.path, '单集临时素材内容无效')
  return { id, name, path, createdAt: dateTime(entry.createdAt, '单集临时素材时间无效') }
}

export function parseTemporaryImages(value: unknown): EpisodeTemporaryImage[] {
  return uniqueBy(boundedList(value, '单集临时素材无效').map(parseTemporaryImage), (image) => image.id)
}

function parseCloudRefIdentity(entry: UnknownRecord): ChapterCloudAssetRef {
  const cloudProjectId = safeIdentifier(entry.cloudProjectId, '云项目 id')
  const cloudNodeId = safeIdentifier(entry.cloudNodeId, '云节点 id')
  const cloudMediaId = safeIdentifier(entry.cloudMediaId, '云媒体 id')
  const sha256 = looseText(entry.sha256).toLowerCase()
  if (!SHA256.test(sha256)) throw new Error('单集云资产引用哈希无效')
  const revision = revisionNumber(entry.revision, '单集云资产引用版本无效')
  return { cloudProjectId, cloudNodeId, cloudMediaId, sha256, revision }
}

function parseCloudRefDetails(entry: UnknownRecord): Partial<ChapterCloudAssetRef> {
  const { state, graphEntityType, localCachePath, label } = entry
  if (state !== undefined && !isOneOf(state, CLOUD_ASSET_STATES)) {
    throw new Error('单集云资产引用状态无效')
  }
  if (graphEntityType !== undefined && !isOneOf(graphEntityType, ASSET_ENTITY_TYPES)) {
    throw new Error('单集云资产图谱类型无效')
  }
  const graphEntityId = entry.graphEntityId === undefined ? '' : safeIdentifier(entry.graphEntityId, '图谱实体 id')
  return {
    ...(localCachePath !== undefined && { localCachePath: slashedPath(localCachePath, '单集云资产本地缓存路径无效') }),
    ...(state && { state }),
    ...(graphEntityType && { graphEntityType }),
    ...(graphEntityId && { graphEntityId }),
    ...(label !== undefined && { label: looseText(label).slice(0, MAX_LABEL_LENGTH).trimEnd() }),
  }
}

export function parseCloudAssetRefs(value: unknown): ChapterCloudAssetRef[] {
  const refs = new Map<string, ChapterCloudAssetRef>()
  for (const item of boundedList(value, '单集云资产引用无效')) {
    const entry = closedRecord(item, CLOUD_REF_KEYS, '单集云资产引用字段无效')
    const identity = parseCloudRefIdentity(entry)
    const key = `${identity.cloudProjectId}\0${identity.cloudMediaId}`
    if (!refs.has(key)) refs.set(key, { ...identity, ...parseCloudRefDetails(entry) })
  }
  return [...refs.values()]
}

function isListedId(value: unknown): boolean {
  return typeof value === 'string' && value.trim() !== '' && value.length <= MAX_IDENTIFIER_LENGTH
}

export function parseChapterAssetOverrides(value: unknown, maxIds: number): ChapterAssetAssociationOverrides {
  const overrides = closedRecord(value, CHAPTER_ASSET_OVERRIDE_KEYS, '章节资产关联覆盖包含未允许字段')
  const ids = (key: (typeof CHAPTER_ASSET_ID_KEYS)[number]) => {
    const list = overrides[key]
    if (!Array.isArray(list) || list.length > maxIds || !list.every(isListedId)) {
      throw new Error(`章节资产关联字段 ${key} 无效`)
    }
    return uniqueTrimmedList(list)
  }
  return {
    includedCharacterIds: ids('includedCharacterIds'),
    excludedCharacterIds: ids('excludedCharacterIds'),
    includedSceneLocationIds: ids('includedSceneLocationIds'),
    excludedSceneLocationIds: ids('excludedSceneLocationIds'),
    includedPropItemIds: ids('includedPropItemIds'),
    excludedPropItemIds: ids('excludedPropItemIds'),
    temporaryImages: parseTemporaryImages(overrides.temporaryImages),
    cloudAssetRefs: parseCloudAssetRefs(overrides.cloudAssetRefs),
    ...(overrides.imageOverrides !== undefined && {
      imageOverrides: normalizeEpisodeImageOverrides(overrides.imageOverrides),
    }),
  }
}
