// Writes cards into the workspace as mutations, which the workspace refuses when the author has changed their target.
import { hashPayload } from '@main/support/payload-hash'
import { openDatabase, type SqliteDatabase } from '@main/support/sqlite'
import {
  ASSET_TABLES,
  assetRowSha,
  findAssetIdByName,
  readAssetRow,
  readAssetSha,
} from '@main/workspace/handoff/fingerprint'
import { clearPendingAssetsForJob } from '@main/workspace/handoff/pending'
import { applyWorkspaceMutationBatch } from '@main/workspace/mutations/apply-batch'
import { cellText } from '@main/workspace/rows/codec'
import { statement } from '@main/workspace/rows/statements'
import { ALIAS_TAG_PREFIX } from '@shared/characters/aliases'
import { isUndescribed } from '@shared/decomposition/cards'
import { namesOf } from '@shared/decomposition/registry-edits'
import type { AssetBaseline, AssetCard, AssetTopic, JobHead, OutputRef } from '@shared/decomposition/types'
import { ASSET_TOPICS } from '@shared/decomposition/units'
import { asRecord, asText, errorCode, errorMessage, parseJson, trimmedList } from '@shared/values'
import { assetUpsert, type CardPayload, cardPayload, ENTITY_TYPE } from './card-payload'
import { repairCards } from './repair'

const REF_TYPE = { characters: 'character', scenes: 'scene', props: 'prop' } as const

export class TargetConflictError extends Error {
  override name = 'TargetConflictError'
  readonly cardId?: string
  readonly entityId?: string

  constructor(message: string, cardId?: string, entityId?: string) {
    super(message)
    this.cardId = cardId
    this.entityId = entityId
  }
}

export function refTo(topic: AssetTopic, entityId: string, revision: string): OutputRef {
  return { topic, entityType: REF_TYPE[topic], entityId, revision }
}

function readBaseline(db: SqliteDatabase, projectId: string): AssetBaseline {
  if (!statement(db, 'SELECT 1 FROM projects WHERE id = ?').get(projectId)) {
    throw new Error('资产拆解目标项目不存在或已被删除')
  }
  const baseline: AssetBaseline = {}
  for (const topic of ASSET_TOPICS) {
    const entityType = ENTITY_TYPE[topic]
    const rows = statement(db, `SELECT * FROM ${ASSET_TABLES[entityType].name} WHERE project_id = ? ORDER BY rowid`)
    for (const row of rows.all(projectId)) {
      const aliases = topic === 'props' ? trimmedList(parseJson(row.aliases_json)) : []
      const digest = assetRowSha(entityType, row)
      for (const key of [`id:${row.id}`, row.name, ...aliases]) baseline[`${topic}:${key}`] = digest
    }
  }
  return baseline
}

/** The asset that the card's name or one of its aliases finds; else a new one, with the card's id. */
function targetOf(db: SqliteDatabase, projectId: string, card: AssetCard): string {
  for (const name of namesOf(card)) {
    const id = findAssetIdByName(db, ENTITY_TYPE[card.topic], projectId, name)
    if (id) return id
  }
  return card.id
}

/** What has to be expected now, so that these cards replace their targets as they stand. */
function baselineOfCards(db: SqliteDatabase, projectId: string, cards: readonly AssetCard[]): AssetBaseline {
  const current = readBaseline(db, projectId)
  const refreshed: AssetBaseline = {}
  for (const card of cards) {
    const { topic } = card
    for (const name of namesOf(card)) refreshed[`${topic}:${name}`] = current[`${topic}:${name}`] ?? ''
    const target = targetOf(db, projectId, card)
    refreshed[`${topic}:id:${target}`] = readAssetSha(db, ENTITY_TYPE[topic], projectId, target)
  }
  return refreshed
}

/** An asset that was there before the card keeps the name that the author gave it, and gets the card's as an alias. */
function payloadFor(db: SqliteDatabase, projectId: string, card: AssetCard, entityId: string): CardPayload {
  const payload = cardPayload(card)
  const held = entityId === card.id ? undefined : readAssetRow(db, ENTITY_TYPE[card.topic], projectId, entityId)
  const name = cellText(held?.name, card.name)
  if (name === card.name) return payload
  if (card.topic === 'scenes') return { ...payload, name }
  if (card.topic === 'props') return { ...payload, name, aliases: namesOf(card).filter((alias) => alias !== name) }
  return { ...payload, name, tags: [...(payload.tags ?? []), ALIAS_TAG_PREFIX + card.name] }
}

function writeCards(db: SqliteDatabase, job: JobHead, cards: readonly AssetCard[]): OutputRef[] {
  const { baseline = {}, outputVersion: output } = job
  const targets = new Set<string>()
  const writes = cards.map((card) => {
    const { topic } = card
    const entityType = ENTITY_TYPE[topic]
    const entityId = targetOf(db, job.projectId, card)
    if (targets.has(entityId)) {
      throw new TargetConflictError(`多张资产卡解析到同一目标“${entityId}”，已拒绝覆盖`, card.id, entityId)
    }
    targets.add(entityId)
    // By id first: two assets may bear one name.
    const expectedSha256 = baseline[`${topic}:id:${entityId}`] ?? baseline[`${topic}:${card.name}`] ?? ''
    // An empty text leaves the author's, and a stand-in must not do more.
    const description = expectedSha256 && isUndescribed(card) ? '' : card.description
    const payload = { ...payloadFor(db, job.projectId, card, entityId), description, expectedSha256 }
    const mutationId = `ldreceipt_${hashPayload({ job: job.id, output, entityType, entityId, payload })}`
    return { card, mutation: assetUpsert(job, { mutationId, entityType, entityId, payload }) }
  })

  try {
    applyWorkspaceMutationBatch(
      db,
      writes.map(({ mutation }) => mutation),
    )
  } catch (error) {
    if (errorCode(error) !== 'workspace.asset_conflict') throw error
    const { mutationId, targetEntityId } = asRecord(error)
    const refused = writes.find(({ mutation }) => mutation.mutationId === mutationId)
    throw new TargetConflictError(errorMessage(error), refused?.card.id, asText(targetEntityId) || undefined)
  }
  return writes.map(({ card, mutation }) => refTo(card.topic, mutation.entityId, mutation.mutationId))
}

export type AssetWriter = ReturnType<typeof createAssetWriter>

/** A job writes at its very end, so the workspace is opened for each operation rather than held all day. */
export function createAssetWriter(workspaceDbPath: string) {
  function open(): SqliteDatabase {
    try {
      return openDatabase(workspaceDbPath, { fileMustExist: true })
    } catch (error) {
      throw new Error(`无法打开项目图鉴数据库：${errorMessage(error)}`)
    }
  }

  function connected<Args extends unknown[], Result>(operation: (db: SqliteDatabase, ...args: Args) => Result) {
    return (...args: Args): Result => {
      const db = open()
      try {
        return operation(db, ...args)
      } finally {
        db.close()
      }
    }
  }

  return {
    baseline: connected(readBaseline),
    baselineOfCards: connected(baselineOfCards),
    /** All or nothing. Throws a `TargetConflictError` for the first card that is refused. */
    writeCards: connected(writeCards),
    repairCards: connected(repairCards),
    forgetJob: connected(clearPendingAssetsForJob),
  }
}
