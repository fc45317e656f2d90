// Writes cards into the workspace as mutations, which the workspace refuses when the author has changed their target.
import { withDatabase } from '@main/support/kept-database'
import { hashPayload } from '@main/support/payload-hash'
import type { SqliteDatabase } from '@main/support/sqlite'
import { readCast } from '@main/workspace/cast'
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
import { ALIAS_TAG_PREFIX, isFormOfAddress } from '@shared/characters/aliases'
import { buildCharacterAppearanceLookup } from '@shared/characters/name-index'
import { isUndescribed } from '@shared/decomposition/cards'
import { namesOf } from '@shared/decomposition/registry-edits'
import type { AssetBaseline, AssetCard, AssetTopic, JobHead, OutputRef } from '@shared/decomposition/types'
import { ASSET_TOPICS } from '@shared/decomposition/units'
import { groupByEach } from '@shared/long-text-decomposition/lists'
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

/** Those whom the project calls otherwise by now, or by a second name. */
function otherNames(db: SqliteDatabase, projectId: string) {
  const places = statement(
    db,
    'SELECT id, name, former_names_json FROM scene_locations WHERE project_id = ? ORDER BY rowid',
  )
    .all(projectId)
    .map(({ id, name, former_names_json }) => ({
      id: cellText(id),
      name: cellText(name),
      aliases: trimmedList(parseJson(former_names_json)),
    }))
  const [castKnownAs, placeKnownAs] = [readCast(db, projectId), places].map((owners) =>
    buildCharacterAppearanceLookup(owners, []),
  )
  return { characters: castKnownAs, scenes: placeKnownAs, props: undefined }
}

/** The names that tell whom a card is about. Many are called 师父 by somebody, so that counts only as a card's own name. */
const tellingNames = (card: AssetCard) =>
  namesOf(card).filter((name) => card.topic !== 'characters' || name === card.name || !isFormOfAddress(name))

/**
 * Finds the asset of a card by its name or one of its aliases; else there is to be a new one, with the card's id. What
 * the project calls a character by another name finds it too, and what a scene was called before it was renamed, unless
 * a second card of the job is about the same.
 */
function targetFinder(db: SqliteDatabase, projectId: string, ofJob: readonly AssetCard[]) {
  const known = otherNames(db, projectId)
  const knownAs = (topic: AssetTopic, characterName: string) => known[topic]?.({ characterName }) ?? ''
  const claims = groupByEach(ofJob, (card) => tellingNames(card).map((name) => knownAs(card.topic, name)))
  return function targetOf(card: AssetCard): string {
    for (const name of tellingNames(card)) {
      const id = findAssetIdByName(db, ENTITY_TYPE[card.topic], projectId, name)
      if (id) return id
    }
    const id = knownAs(card.topic, card.name)
    return id && claims.get(id)?.length === 1 ? id : card.id
  }
}

/** What has to be expected now, so that these cards replace their targets as they stand. */
function baselineOfCards(
  db: SqliteDatabase,
  projectId: string,
  cards: readonly AssetCard[],
  ofJob: readonly AssetCard[],
): AssetBaseline {
  const current = readBaseline(db, projectId)
  const targetOf = targetFinder(db, projectId, ofJob)
  const refreshed: AssetBaseline = {}
  for (const card of cards) {
    const { topic } = card
    for (const name of namesOf(card)) refreshed[`${topic}:${name}`] = current[`${topic}:${name}`] ?? ''
    const target = targetOf(card)
    refreshed[`${topic}:id:${target}`] = readAssetSha(db, ENTITY_TYPE[topic], projectId, target)
  }
  return refreshed
}

/** An asset that was there before the card keeps the name that the author gave it, and gets the card's as an alias. */
function payloadFor(db: SqliteDatabase, projectId: string, card: AssetCard, entityId: string): CardPayload {
  const payload = cardPayload(card)
  const held = entityId === card.id ? undefined : readAssetRow(db, ENTITY_TYPE[card.topic], projectId, entityId)
  const name = cellText(held?.name, card.name)
  const aliases = namesOf(card).filter((alias) => alias !== name)
  if (card.topic === 'scenes') return { ...payload, name }
  if (card.topic === 'props') return { ...payload, name, aliases }
  return { ...payload, name, tags: [...(payload.tags ?? []), ...aliases.map((alias) => ALIAS_TAG_PREFIX + alias)] }
}

function writeCards(
  db: SqliteDatabase,
  job: JobHead,
  cards: readonly AssetCard[],
  ofJob: readonly AssetCard[],
): OutputRef[] {
  const { baseline = {}, outputVersion: output } = job
  const targetOf = targetFinder(db, job.projectId, ofJob)
  const targets = new Set<string>()
  const writes = cards.map((card) => {
    const { topic } = card
    const entityType = ENTITY_TYPE[topic]
    const entityId = targetOf(card)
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
  function connected<Args extends unknown[], Result>(operation: (db: SqliteDatabase, ...args: Args) => Result) {
    return (...args: Args): Result => withDatabase(workspaceDbPath, (db) => operation(db, ...args))
  }

  return {
    baseline: connected(readBaseline),
    baselineOfCards: connected(baselineOfCards),
    /** All or nothing; `ofJob` are all cards of the job. Throws a `TargetConflictError` for the first card that is refused. */
    writeCards: connected(writeCards),
    repairCards: connected(repairCards),
    forgetJob: connected(clearPendingAssetsForJob),
  }
}
