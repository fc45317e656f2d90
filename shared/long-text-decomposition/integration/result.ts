// From the reply to a topic's prompt to the result that is stored.

import { compileCardResult, compileCharacterResult, compileStageResult } from '../../adaptation/result-compilers'
import { tellsNothing, withoutLeftOut } from '../../ai/left-out'
import { asText, type UnknownRecord } from '../../values'
import type { AssetReviewData } from '../assets/types'
import { bookTitleOf } from '../book-title'
import { ContentValidationError } from '../content-errors'
import { distinct } from '../lists'
import { normalizeIntegrationEnvelope, parseLongTextModelJson } from '../model-json'
import type { ReadingCard } from '../reading/card'
import { assertScope } from '../reading/coverage'
import { evidenceById } from '../reading/quotes'
import type { EntityRegistry } from '../registry/types'
import { createContentWireIds } from '../registry/wire-ids'
import { toAssetReviewData } from './asset-review'
import { materializeIntegrationEvidence } from './evidence'
import { readParticipants } from './participants'
import { type IntegrationResult, type IntegrationTopic, isAssetTopic, referenceIntegrationSchema } from './topics'
import { assertAdaptationContext, validateIntegrationResult } from './validate'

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
