// A topic is integrated in batches. Whatever a model answers, every observation ends in exactly one row.
import type { AssetExtractionType } from '../../extraction/types'
import { asRecord } from '../../values'
import { ContentValidationError } from '../content-errors'
import { distinct, firstRepeat, haveSameMembers } from '../lists'
import type { ReadingCard } from '../reading/card'
import type { LongTextResultRecord } from '../records'
import { aliasesBeside, type EntityRegistry } from '../registry/types'
import { type AssetRow, readAssetRows } from './answer'
import { integrateAssetRows } from './integrate'
import {
  assertEntityAssignments,
  assertSimpleAssetKinds,
  rowOfObservation,
  simpleAssetObservations,
} from './observations'
import { type AssetIntegrationResult, ungroupedNote } from './types'

export interface AssetBatchRow extends AssetRow {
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
      aliases: aliasesBeside(row.name, [row, ...cited]),
      sources: distinct(cited.flatMap(({ sources }) => sources)),
      chapters: distinct(cited.flatMap(({ chapters }) => chapters)),
      known: row.known || cited.find(({ known }) => known)?.known,
      ...profileSource('ageSource'),
      ...profileSource('voiceSource'),
    }
  })
  return { assets: [...rows, ...unused.values()], uncited: unused.size }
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
  if (strictEntities) assertEntityAssignments(answered, registry, topic, observationIds)
  const foreign = answered.flatMap(({ sources }) => sources).find((id) => !candidates.has(id))
  if (foreign) throw new ContentValidationError('UNKNOWN_ASSET_SOURCE', '分批资产引用了本批不存在的观察', [foreign])
  const { assets, uncited } = resolveRows(answered, candidates)
  assertSimpleAssetKinds(assets, topic, registry)
  return { type: TYPE, topic, assets, observationIds, reviewNotes: ungroupedNote(uncited) }
}

/** Without an answer the rows stay as they are, which a strict test would refuse: it is left out then. */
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
  const { assets, uncited } = resolveRows(isAnswered ? readAssetRows(answer, registry) : [], mergeCandidates(batches))
  if (strictEntities && isAnswered) assertEntityAssignments(assets, registry, topic, observationIds)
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
