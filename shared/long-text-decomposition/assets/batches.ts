// A topic is integrated in batches. Whatever a model answers, every observation ends in exactly one row.
import type { AssetExtractionType } from '../../extraction/types'
import { asRecord, groupBy } from '../../values'
import { ContentValidationError } from '../content-errors'
import { distinct, firstRepeat, haveSameMembers } from '../lists'
import type { ReadingCard } from '../reading/card'
import type { LongTextResultRecord } from '../records'
import { aliasesBeside, type EntityRegistry } from '../registry/types'
import { type AssetRow, readAssetRows } from './answer'
import { integrateAssetRows } from './integrate'
import { assertSimpleAssetKinds, assetEntity, rowOfObservation, simpleAssetObservations } from './observations'
import { joinTexts } from './records'
import { type AssetIntegrationResult, ungroupedNote } from './types'

interface AssetBatchRow extends AssetRow {
  chapters: string[]
}

export interface AssetIntegrationBatch {
  type: 'asset-integration-batch'
  topic: AssetExtractionType
  assets: AssetBatchRow[]
  observationIds: string[]
  reviewNotes: string[]
}

const TYPE = 'asset-integration-batch'
const NOT_MERGED = '同一称谓的候选资料超出单次安全归并范围，已完整保留独立候选，请在审核时核对身份。'

/** The rows of the batches by the numbers that a merge knows them by. */
export function mergeCandidates(batches: readonly AssetIntegrationBatch[]): Map<string, AssetBatchRow> {
  return new Map(batches.flatMap(({ assets }) => assets).map((row, at) => [`b${at + 1}`, row]))
}

/** What a row takes over from its members. */
const gathered = (row: AssetRow, members: readonly AssetBatchRow[]) => ({
  aliases: aliasesBeside(row.name, [row, ...members]),
  sources: distinct(members.flatMap(({ sources }) => sources)),
  chapters: distinct(members.flatMap(({ chapters }) => chapters)),
  known: row.known || members.find(({ known }) => known)?.known,
})

/** The answered rows in terms of observations, and the candidates that none of them cites. */
function resolveRows(answered: readonly AssetRow[], candidates: Map<string, AssetBatchRow>) {
  const unused = new Map(candidates)
  function take(id: string): AssetBatchRow {
    const candidate = candidates.get(id)
    if (!candidate) throw new ContentValidationError('UNKNOWN_ASSET_SOURCE', '跨批整理引用了不存在的候选', [id])
    if (unused.delete(id)) return candidate
    throw new ContentValidationError('DUPLICATE_ASSET_SOURCE', '跨批整理重复使用了同一候选', [id])
  }
  const rows = answered.map((row): AssetBatchRow => {
    const { ageSource: _age, voiceSource: _voice, ...fields } = row
    const cited = distinct(row.sources).map(take)
    function profileSource(field: 'ageSource' | 'voiceSource') {
      const candidate = candidates.get(row[field] ?? '')
      return candidate && cited.includes(candidate) && { [field]: candidate[field] ?? candidate.sources[0] }
    }
    return {
      ...fields,
      ...gathered(row, cited),
      ...profileSource('ageSource'),
      ...profileSource('voiceSource'),
    }
  })
  return { rows, uncited: [...unused.values()] }
}

/** A row for each registered identity. What the model has left out joins the row of its own, or makes one together. */
function joinIdentities(
  { rows, uncited }: ReturnType<typeof resolveRows>,
  registry: EntityRegistry,
  topic: AssetExtractionType,
): AssetBatchRow[] {
  const identityOf = ({ sources }: AssetRow) => assetEntity(sources, registry, topic)
  if (!rows.length)
    throw new ContentValidationError('INCOMPLETE_ENTITY_ASSET', '必须整理本批观察，不能返回空的资产列表')
  if (firstRepeat(rows.map(identityOf))) {
    throw new ContentValidationError('DUPLICATE_ENTITY_ASSET', '同一登记身份应整理为一张完整资产卡')
  }
  const left = groupBy(uncited, identityOf)
  const answered = rows.map((row) => {
    const members = left.get(identityOf(row)) ?? []
    left.delete(identityOf(row))
    return { ...row, ...gathered(row, [row, ...members]) }
  })
  const unanswered = [...left.values()].flatMap((members) =>
    members.slice(0, 1).map((first) => {
      const description = joinTexts(members.map((member) => member.description))
      return { ...first, ...gathered(first, members), description }
    }),
  )
  return [...answered, ...unanswered]
}

export function materializeAssetReadBatch(
  answer: unknown,
  topic: AssetExtractionType,
  cards: readonly ReadingCard[],
  registry: EntityRegistry,
  observationIds: string[],
  strictEntities = false,
): AssetIntegrationBatch {
  const candidates = new Map(
    simpleAssetObservations(topic, cards, registry, observationIds).map((observation) => [
      observation.id,
      { ...rowOfObservation(observation), chapters: [observation.card.chapterTitle] },
    ]),
  )
  const answered = readAssetRows(answer, registry)
  const foreign = answered.flatMap(({ sources }) => sources).find((id) => !candidates.has(id))
  if (foreign) throw new ContentValidationError('UNKNOWN_ASSET_SOURCE', '分批资产引用了本批不存在的观察', [foreign])
  const resolved = resolveRows(answered, candidates)
  const assets = strictEntities ? joinIdentities(resolved, registry, topic) : [...resolved.rows, ...resolved.uncited]
  assertSimpleAssetKinds(assets, topic, registry)
  const reviewNotes = strictEntities ? [] : ungroupedNote(resolved.uncited.length)
  return { type: TYPE, topic, assets, observationIds, reviewNotes }
}

/** Without an answer the rows stay as they are, several of one identity too. */
export function mergeAssetBatches(
  answer: unknown,
  topic: AssetExtractionType,
  batches: readonly AssetIntegrationBatch[],
  registry: EntityRegistry,
  strictEntities = false,
): AssetIntegrationBatch {
  const observationIds = batches.flatMap((batch) => batch.observationIds)
  if (firstRepeat(observationIds)) throw new Error('分批整合来源重复，未发布候选')
  const isAnswered = answer !== undefined
  const resolved = resolveRows(isAnswered ? readAssetRows(answer, registry) : [], mergeCandidates(batches))
  const joins = strictEntities && isAnswered
  const { length: uncited } = joins ? [] : resolved.uncited
  const assets = joins ? joinIdentities(resolved, registry, topic) : [...resolved.rows, ...resolved.uncited]
  assertSimpleAssetKinds(assets, topic, registry)
  const notes = batches.flatMap(({ reviewNotes }) => reviewNotes)
  if (!isAnswered) notes.push(NOT_MERGED)
  else if (uncited) notes.push(`${uncited}条跨批未归并候选已独立保留，请在审核时确认身份。`)
  return { type: TYPE, topic, assets, observationIds, reviewNotes: distinct(notes) }
}

function isBatchOf(topic: AssetExtractionType, data: unknown): data is AssetIntegrationBatch {
  const batch = asRecord(data)
  const hasLists = Array.isArray(batch.assets) && Array.isArray(batch.observationIds)
  return batch.type === TYPE && batch.topic === topic && hasLists
}

export function readAssetBatches(
  results: readonly Pick<LongTextResultRecord, 'kind' | 'data'>[],
  topic: AssetExtractionType,
): AssetIntegrationBatch[] {
  return results
    .filter(({ kind }) => kind === 'integration')
    .map(({ data }) => {
      if (!isBatchOf(topic, data)) throw new Error('分批整合成果与当前专题不匹配')
      return data
    })
}

export function assertAssetBatchCoverage(
  batches: readonly AssetIntegrationBatch[],
  topic: AssetExtractionType,
  cards: readonly ReadingCard[],
  registry: EntityRegistry,
): void {
  const expected = simpleAssetObservations(topic, cards, registry).map(({ id }) => id)
  const covered = batches.flatMap(({ observationIds }) => observationIds)
  const cited = batches.flatMap(({ assets }) => assets).flatMap(({ sources }) => sources)
  if (!haveSameMembers(expected, covered) || !haveSameMembers(expected, cited)) {
    throw new Error('分批整合未完整且唯一地覆盖全部观察，未发布候选')
  }
}

/** The final result of a topic, from its top batches. No model is asked. */
export function collectAssetBatches(
  topic: AssetExtractionType,
  batches: readonly AssetIntegrationBatch[],
  cards: readonly ReadingCard[],
  registry: EntityRegistry,
  keepAmbiguities = false,
): AssetIntegrationResult {
  assertAssetBatchCoverage(batches, topic, cards, registry)
  const rows = batches.flatMap(({ assets }) => assets)
  const result = integrateAssetRows(rows, topic, cards, registry, keepAmbiguities)
  return { ...result, reviewNotes: distinct([...result.reviewNotes, ...batches.flatMap((it) => it.reviewNotes)]) }
}
