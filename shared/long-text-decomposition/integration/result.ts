// From the reply to a topic's prompt to the result that is stored.

import { compileCardResult, compileCharacterResult, compileStageResult } from '../../adaptation/result-compilers'
import { tellsNothing, withoutLeftOut } from '../../ai/left-out'
import { asText, isRecord, type UnknownRecord } from '../../values'
import type { AssetReviewData } from '../assets/types'
import { bookTitleOf } from '../book-title'
import { ContentValidationError } from '../content-errors'
import { canonical } from '../encoding'
import { distinct } from '../lists'
import { normalizeIntegrationEnvelope, parseLongTextModelJson } from '../model-json'
import type { ReadingCard } from '../reading/card'
import { assertScope } from '../reading/coverage'
import { evidenceById, snippetOf } from '../reading/quotes'
import type { EntityRegistry } from '../registry/types'
import { createContentWireIds } from '../registry/wire-ids'
import { toAssetReviewData } from './asset-review'
import { readParticipants } from './participants'
import { type IntegrationResult, type IntegrationTopic, isAssetTopic, referenceIntegrationSchema } from './topics'
import { assertAdaptationContext, validateIntegrationResult } from './validate'

const UNTOUCHED = ['evidenceBindings', 'excludedEntities']
const EVIDENCE_POSITIONS = ['evidence', 'sourceRefs', 'appearances']

/** Puts chapter title and quote where the model named an evidence id. */
function materializeIntegrationEvidence(reply: unknown, cards: readonly ReadingCard[]): unknown {
  if (cards[0]) assertScope(cards, cards[0])
  const known = evidenceById(cards)
  const conflict = cards.flatMap((card) => card.evidence).find((it) => canonical(it) !== canonical(known.get(it.id)))
  if (conflict) {
    throw new ContentValidationError('CONFLICTING_EVIDENCE_ID', '同一证据ID对应不同原文范围，不能猜测引用', [
      conflict.id,
    ])
  }

  function walkMembers(record: object) {
    return Object.fromEntries(Object.entries(record).map(([key, member]) => [key, walk(member, key)]))
  }
  function walk(value: unknown, field: string): unknown {
    if (UNTOUCHED.includes(field)) return value
    if (Array.isArray(value)) return value.map((entry) => walk(entry, field))
    if (!isRecord(value)) return value
    if (!EVIDENCE_POSITIONS.includes(field) || !('evidenceId' in value)) return walkMembers(value)
    const { evidenceId, ...rest } = value
    const evidence = typeof evidenceId === 'string' && known.get(evidenceId)
    if (!evidence) {
      throw new ContentValidationError('UNKNOWN_EVIDENCE', '整合证据引用了范围外或无效的证据ID', [String(evidenceId)])
    }
    if ('snippet' in rest || 'chapterTitle' in rest) {
      const message = '证据ID与手写引文不能混用；请仅返回evidenceId'
      throw new ContentValidationError('MIXED_EVIDENCE_FORMAT', message, [evidence.id])
    }
    return { ...walkMembers(rest), ...snippetOf(evidence) }
  }
  return walk(parseLongTextModelJson(reply), '')
}

export type ReferenceDocumentDraft = ReturnType<typeof toReferenceDocuments>[number]

/** Each topic has one of the additions. */
interface StoredIntegration extends IntegrationResult, Partial<AssetReviewData> {
  documents?: ReferenceDocumentDraft[]
  analysis?: UnknownRecord
}

interface IntegrationGrounds {
  topic: IntegrationTopic
  registry: EntityRegistry
  /** The job's configuration. */
  context: UnknownRecord
  /** Those that came with the prompt. */
  cards: readonly ReadingCard[]
  requireEntityCoverage: boolean
}

export function toReferenceDocuments(
  result: IntegrationResult,
  cards: readonly ReadingCard[],
  options: { title: string; referenceId: string; contractMetadata?: UnknownRecord },
) {
  if (result.topic !== 'reference') throw new ContentValidationError('WRONG_TOPIC', '不是拆书整合结果')
  assertScope(cards, result)
  const { documents } = referenceIntegrationSchema.parse(result.output)
  const written = documents.filter(({ content }) => !tellsNothing(content))
  if (written.length === 0) throw new ContentValidationError('EMPTY_DOCUMENTS', '文档只写了标题，没有内容')
  return written.map(({ evidenceIds, ...document }) => ({
    ...document,
    sourceLabel: options.title,
    metadata: {
      ...options.contractMetadata,
      referenceWorkId: options.referenceId,
      sourceTitle: options.title,
      longTextSourceHash: result.sourceHash,
      longTextSchemaVersion: result.schemaVersion,
      sourceChapterIds: distinct(cards.map(({ chapterId }) => chapterId)),
      longTextChunkIds: result.chunkIds,
      longTextEvidence: [...evidenceById(cards).values()].filter(({ id }) => evidenceIds.includes(id)),
      contractStatus: 'partial',
      deconstructionMode: 'full-contract',
      reviewRequired: true,
    },
  }))
}

export function toAdaptationAnalysis({ topic, output }: IntegrationResult, context: UnknownRecord): UnknownRecord {
  if (!topic.startsWith('adaptation-')) throw new ContentValidationError('WRONG_TOPIC', '不是改编整合结果')
  assertAdaptationContext(topic, context)
  const told = withoutLeftOut(output)
  if (topic === 'adaptation-stages') return compileStageResult(told, context)
  if (topic === 'adaptation-cards') return compileCardResult(told, context)
  return topic === 'adaptation-characters' ? compileCharacterResult(told) : told
}

function checkedResult(reply: unknown, grounds: IntegrationGrounds): IntegrationResult {
  const { topic, cards, registry } = grounds
  const wireIds = createContentWireIds(registry, cards)
  const parsed = parseLongTextModelJson(reply, { allowIntegrationEnvelopeClosure: true })
  try {
    const quoted = materializeIntegrationEvidence(wireIds.decode(normalizeIntegrationEnvelope(parsed)), cards)
    return validateIntegrationResult(quoted, topic, cards, registry, grounds)
  } catch (error) {
    if (!(error instanceof ContentValidationError)) throw error
    throw new ContentValidationError(error.code, error.message, error.details.map(wireIds.encodeText))
  }
}

export function materializeIntegrationResult(reply: unknown, grounds: IntegrationGrounds): StoredIntegration {
  const { topic, cards, registry, context } = grounds
  const result = checkedResult(reply, grounds)
  if (isAssetTopic(topic)) return { ...result, ...toAssetReviewData(result, topic, registry) }
  if (topic !== 'reference') {
    const participants = topic === 'adaptation-characters' ? readParticipants(context, cards, registry) : undefined
    return { ...result, analysis: { ...toAdaptationAnalysis(result, context), participants } }
  }
  const referenceId = asText(context.referenceWorkId)
  return { ...result, documents: toReferenceDocuments(result, cards, { title: bookTitleOf(context), referenceId }) }
}
