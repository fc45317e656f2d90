// Writes cards into the workspace as mutations. What the author has written or deleted stays so.
import { withDatabase } from '@main/support/kept-database'
import { hashPayload } from '@main/support/payload-hash'
import type { SqliteDatabase } from '@main/support/sqlite'
import { readAssetRow } from '@main/workspace/handoff/fingerprint'
import { clearPendingAssetsForJob } from '@main/workspace/handoff/pending'
import { readKnownAssets } from '@main/workspace/known-assets'
import { applyWorkspaceMutationBatch } from '@main/workspace/mutations/apply-batch'
import { readStoredPlan } from '@main/workspace/plan-links'
import { cellText } from '@main/workspace/rows/codec'
import { statement } from '@main/workspace/rows/statements'
import { ALIAS_TAG_PREFIX } from '@shared/characters/aliases'
import { isUndescribed } from '@shared/decomposition/cards'
import { namesOf } from '@shared/decomposition/registry-edits'
import type { AssetCard, AssetTopic, JobHead, OutputRef } from '@shared/decomposition/types'
import { ASSET_TOPICS } from '@shared/decomposition/units'
import { matchKnownAssets, type NamedAsset } from '@shared/extraction/asset-finder'
import { deletedAmong } from '@shared/extraction/deletions'
import type { AssetMutationPayload } from '@shared/mutations/types'
import { type Findings, underPresentTitles } from '@shared/workspace/titled-chapters'
import { assetUpsert, cardPayload, ENTITY_TYPE } from './card-payload'
import { repairCards } from './repair'

const REF_TYPE = { characters: 'character', scenes: 'scene', props: 'prop' } as const

function requireProject(db: SqliteDatabase, projectId: string): void {
  if (!statement(db, 'SELECT 1 FROM projects WHERE id = ?').get(projectId)) {
    throw new Error('资产拆解目标项目不存在或已被删除')
  }
}

/** Of what a job has found, the ids of all that the author has deleted `since`. */
function findDeleted(
  db: SqliteDatabase,
  projectId: string,
  found: Record<AssetTopic, readonly (NamedAsset & { id: string })[]>,
  since = '',
): string[] {
  const { known, deletions } = readKnownAssets(db, projectId)
  return ASSET_TOPICS.flatMap((topic) => deletedAmong(topic, found[topic], known, deletions, since).map(({ id }) => id))
}

/** By the card's id the asset that it is about. A card without one becomes an asset of its own. */
type CardTargets = ReadonlyMap<string, string>

function findTargets(db: SqliteDatabase, projectId: string, ofJob: readonly AssetCard[]): CardTargets {
  const { known } = readKnownAssets(db, projectId)
  return new Map(
    ASSET_TOPICS.flatMap((topic) => {
      const cards = ofJob.filter((card) => card.topic === topic).map(namedAsset)
      return [...matchKnownAssets(topic, cards, known[topic])].map(([card, { id }]) => [card.id, id] as const)
    }),
  )
}

export const namedAsset = (card: AssetCard): NamedAsset & { id: string } => ({
  ...card,
  families: card.topic === 'scenes' && card.family ? [card.family] : [],
})

/** An asset that was there before the card keeps the name that the author gave it, and gets the card's as an alias. */
function payloadFor(db: SqliteDatabase, projectId: string, card: AssetCard, entityId: string): AssetMutationPayload {
  const payload = cardPayload(card)
  const held = entityId === card.id ? undefined : readAssetRow(db, ENTITY_TYPE[card.topic], projectId, entityId)
  const name = cellText(held?.name, card.name)
  const aliases = namesOf(card).filter((alias) => alias !== name)
  // A stand-in says no more than a blank.
  const common = { ...payload, name, ...(held && isUndescribed(card) && { description: '' }) }
  if (card.topic === 'scenes') return common
  if (card.topic === 'props') return { ...common, aliases }
  return { ...common, tags: [...(payload.tags ?? []), ...aliases.map((alias) => ALIAS_TAG_PREFIX + alias)] }
}

type FoundCards = Findings & { cards: readonly AssetCard[] }

function writeCards(db: SqliteDatabase, job: JobHead, found: FoundCards, targets: CardTargets): OutputRef[] {
  const { cards } = underPresentTitles(found, readStoredPlan(db, job.projectId).chapters)
  const writes = cards.map((card) => {
    const entityType = ENTITY_TYPE[card.topic]
    const entityId = targets.get(card.id) ?? card.id
    const payload = payloadFor(db, job.projectId, card, entityId)
    const mutationId = `ldreceipt_${hashPayload({ job: job.id, output: job.outputVersion, entityType, entityId, payload })}`
    return { card, mutation: assetUpsert(job, { mutationId, entityType, entityId, payload }) }
  })
  const mutations = writes.map(({ mutation }) => mutation)
  applyWorkspaceMutationBatch(db, mutations)
  return writes.map(({ card: { topic, id: cardId }, mutation: { entityId, mutationId: revision } }) => ({
    ...{ topic, cardId, entityId, revision },
    entityType: REF_TYPE[topic],
  }))
}

export type AssetWriter = ReturnType<typeof createAssetWriter>

/** A job writes at its very end, so the workspace is opened for each operation rather than held all day. */
export function createAssetWriter(workspaceDbPath: string) {
  function connected<Args extends unknown[], Result>(operation: (db: SqliteDatabase, ...args: Args) => Result) {
    return (...args: Args): Result => withDatabase(workspaceDbPath, (db) => operation(db, ...args))
  }

  return {
    requireProject: connected(requireProject),
    findDeleted: connected(findDeleted),
    /** The cards must be all of the job: what it has told apart stays two. */
    findTargets: connected(findTargets),
    /** All or nothing. */
    writeCards: connected(writeCards),
    repairCards: connected(repairCards),
    forgetJob: connected(clearPendingAssetsForJob),
  }
}
