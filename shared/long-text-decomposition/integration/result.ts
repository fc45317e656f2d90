// From the reply to a topic's prompt to the result that is stored.

import { characterFinder } from '../../adaptation/characters'
import { compileCardResult, compileCharacterResult, compileStageResult } from '../../adaptation/result-compilers'
import { tellsNothing, withoutLeftOut } from '../../ai/left-out'
import { asText, recordList, trimmedList, type UnknownRecord } from '../../values'
import { contextualDescription, joinTexts } from '../assets/records'
import type { AssetReviewData } from '../assets/types'
import { bookTitleOf } from '../book-title'
import { ContentValidationError } from '../content-errors'
import { distinct } from '../lists'
import { normalizeIntegrationEnvelope, parseLongTextModelJson } from '../model-json'
import type { CardCharacter, ReadingCard } from '../reading/card'
import { assertScope } from '../reading/coverage'
import { evidenceById } from '../reading/quotes'
import type { EntityRegistry } from '../registry/types'
import { createContentWireIds } from '../registry/wire-ids'
import { toAssetReviewData } from './asset-review'
import { materializeIntegrationEvidence } from './evidence'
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

/** An answer leaves out the lesser people of the plot cards, and how anybody looks. The readings tell both. */
export function withReadings(analysis: UnknownRecord, context: UnknownRecord, cards: readonly ReadingCard[]) {
  // Each reading numbers its people from 1 again.
  const people = cards.flatMap((card) => card.characters.map((one) => ({ ...one, id: '' })))
  // Many a heroine is born in the first chapter, or seen as a child in a later one.
  const present = people.filter(({ description, layer }) => description && layer === 'present')
  const isChild = ({ age }: CardCharacter) => Number(age.lifeStage === 'child')
  const read = characterFinder(present.toSorted((a, b) => isChild(a) - isChild(b)))
  const named = recordList(context.cards).flatMap((card) => trimmedList(card.participatingCharacterIds))
  const participants = distinct(named.flatMap((name) => read(name) ?? []))
  function described(one: UnknownRecord): UnknownRecord {
    const person = read(asText(one.name))
    const looks = person?.appearances.flatMap(({ kind, description }) => (kind === 'base' ? description : [])) ?? []
    const background = joinTexts([asText(one.background), person ? contextualDescription(person) : '', ...looks])
    return { ...one, identity: one.identity || person?.role, age: one.age || person?.age.description, background }
  }
  return {
    ...analysis,
    characters: recordList(analysis.characters).map(described),
    participants: participants.map(({ name, aliases }) => described({ name, aliases })),
  }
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
    const analysis = toAdaptationAnalysis(result, context)
    return {
      ...result,
      analysis: topic === 'adaptation-characters' ? withReadings(analysis, context, cards) : analysis,
    }
  }
  const referenceId = asText(context.referenceWorkId)
  return { ...result, documents: toReferenceDocuments(result, cards, { title: bookTitleOf(context), referenceId }) }
}
