import { isDigest } from '@shared/text/digest'
import { isOneOf, isRecord, type UnknownRecord } from '@shared/values'
import { dateTime, firstUnknownKey, looseText, revisionNumber, safeIdentifier } from './checks'
import { parseChapterAssetOverrides } from './parse-overrides'
import {
  type ChapterAssetAssociationMutation,
  type ChapterMutation,
  type ChapterMutationPayload,
  MAX_WORKSPACE_MUTATION_BATCH_SIZE,
  WORKSPACE_MUTATION_SCHEMA_VERSION,
  type WorkspaceMutation,
} from './types'

const MAX_BODY_LENGTH = 20 * 1024 * 1024
const MAX_IDS_IN_CHAPTER_MUTATION = 10_000
const MAX_IDS_IN_ASSOCIATION_MUTATION = 500

const ENVELOPE_KEYS = [
  'schemaVersion',
  'mutationId',
  'projectId',
  'entityType',
  'entityId',
  'op',
  'payload',
  'baseRevision',
  'createdAt',
  'replaces',
  'replacesHumanized',
  'replacedText',
]
const TEXT_LIMITS = [
  ['title', 2000],
  ['summary', 100_000],
  ['wordTarget', 256],
  ['content', MAX_BODY_LENGTH],
  ['humanizedContent', MAX_BODY_LENGTH],
  ['outlineItemId', 256],
] as const
const CHAPTER_PAYLOAD_KEYS = [...TEXT_LIMITS.map(([key]) => key), 'status', 'assetAssociationOverrides']

function optionalText(payload: UnknownRecord, key: string, maxLength: number): string | undefined {
  const value = payload[key]
  if (value === undefined) return undefined
  if (typeof value !== 'string' || value.length > maxLength || value.includes('\0') || isDigest(value)) {
    throw new Error(`章节字段 ${key} 无效`)
  }
  return value
}

function parseChapterPayload(value: unknown): ChapterMutationPayload {
  if (!isRecord(value)) throw new Error('章节 mutation payload 无效')
  const unknownKey = firstUnknownKey(value, CHAPTER_PAYLOAD_KEYS)
  if (unknownKey !== undefined) throw new Error(`章节 mutation 包含未允许字段：${unknownKey}`)
  if (Object.values(value).every((field) => field === undefined)) throw new Error('章节 mutation payload 不能为空')

  const payload: ChapterMutationPayload = {}
  for (const [key, maxLength] of TEXT_LIMITS) {
    const text = optionalText(value, key, maxLength)
    if (text !== undefined) payload[key] = text
  }
  if (value.status !== undefined) {
    if (!isOneOf(value.status, ['draft', 'polish', 'review', 'final'])) throw new Error('章节字段 status 无效')
    payload.status = value.status
  }
  if (value.assetAssociationOverrides !== undefined) {
    payload.assetAssociationOverrides = parseChapterAssetOverrides(
      value.assetAssociationOverrides,
      MAX_IDS_IN_CHAPTER_MUTATION,
    )
  }
  return payload
}

export function parseWorkspaceMutationV1(value: unknown): ChapterMutation {
  if (!isRecord(value)) throw new Error('mutation 必须是对象')
  const unknownKey = firstUnknownKey(value, ENVELOPE_KEYS)
  if (unknownKey !== undefined) throw new Error(`mutation 包含未允许字段：${unknownKey}`)
  if (value.schemaVersion !== WORKSPACE_MUTATION_SCHEMA_VERSION) throw new Error('mutation schemaVersion 不兼容')
  if (value.entityType !== 'chapter' || value.op !== 'upsert') throw new Error('当前仅支持章节增量写入')
  const payload = parseChapterPayload(value.payload)
  const createdAt = dateTime(value.createdAt, 'mutation createdAt 无效')
  const revision = value.baseRevision !== undefined && {
    baseRevision: revisionNumber(value.baseRevision, 'mutation baseRevision 无效'),
  }
  return {
    schemaVersion: WORKSPACE_MUTATION_SCHEMA_VERSION,
    mutationId: safeIdentifier(value.mutationId, 'mutationId'),
    projectId: safeIdentifier(value.projectId, 'projectId'),
    entityType: 'chapter',
    entityId: safeIdentifier(value.entityId, 'entityId'),
    op: 'upsert',
    payload,
    ...revision,
    createdAt,
    ...(typeof value.replaces === 'string' && { replaces: value.replaces }),
    ...(typeof value.replacesHumanized === 'string' && { replacesHumanized: value.replacesHumanized }),
    ...(typeof value.replacedText === 'string' && { replacedText: value.replacedText }),
  }
}

export function parseChapterAssetAssociationMutation(value: unknown): ChapterAssetAssociationMutation {
  if (!isRecord(value) || value.entityType !== 'chapter_asset_association' || value.op !== 'upsert') {
    throw new Error('单集资产关联 mutation 无效')
  }
  const { payload } = value
  if (value.schemaVersion !== WORKSPACE_MUTATION_SCHEMA_VERSION || !isRecord(payload)) {
    throw new Error('单集资产关联 mutation schema 不兼容')
  }
  const chapterId = safeIdentifier(value.entityId, 'entityId')
  if (looseText(payload.chapterId) !== chapterId) throw new Error('单集资产关联 chapterId 无效')
  const overrides = parseChapterAssetOverrides(payload.overrides, MAX_IDS_IN_ASSOCIATION_MUTATION)
  const createdAt = dateTime(value.createdAt, 'mutation createdAt 无效')
  return {
    schemaVersion: WORKSPACE_MUTATION_SCHEMA_VERSION,
    mutationId: safeIdentifier(value.mutationId, 'mutationId'),
    projectId: safeIdentifier(value.projectId, 'projectId'),
    entityType: 'chapter_asset_association',
    entityId: chapterId,
    op: 'upsert',
    payload: { chapterId, overrides, updatedAt: String(payload.updatedAt ?? value.createdAt) },
    ...(value.baseRevision !== undefined && { baseRevision: Number(value.baseRevision) }),
    createdAt,
    ...(value.base !== undefined && { base: parseChapterAssetOverrides(value.base, MAX_IDS_IN_ASSOCIATION_MUTATION) }),
  }
}

/** The normalized batch, which passes again unchanged. One bad envelope refuses them all. */
export function parseWorkspaceMutationBatch(value: unknown): WorkspaceMutation[] {
  if (!Array.isArray(value) || value.length === 0 || value.length > MAX_WORKSPACE_MUTATION_BATCH_SIZE) {
    throw new Error('mutation 批次大小无效')
  }
  const mutations = value.map((entry) =>
    isRecord(entry) && entry.entityType === 'chapter_asset_association'
      ? parseChapterAssetAssociationMutation(entry)
      : parseWorkspaceMutationV1(entry),
  )
  if (new Set(mutations.map(({ projectId }) => projectId)).size > 1) {
    throw new Error('同一批 mutation 必须属于同一项目')
  }
  return mutations
}
