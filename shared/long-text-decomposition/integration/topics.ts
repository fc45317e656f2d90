// The topics of the integration, and the envelope in which each is answered.
import { z } from 'zod'
import { ADAPTATION_PROTAGONIST_RELATIONS } from '../../adaptation/run-types'
import {
  characterBibleSchema,
  leadIdentifySchema,
  plotCardsSchema,
  referenceStyleAnalysisSchema,
  stageMapSchema,
} from '../../adaptation/schemas'
import { text, textFields } from '../../ai/schema-fields'
import {
  characterExtractionSchema,
  extractionSchemasWith,
  PROP_APPEARANCE_FIELDS,
  propExtractionSchema,
  SOURCE_REF_FIELDS,
  sceneExtractionSchema,
} from '../../extraction/schemas'
import { type AssetExtractionType, assetExtractionTypes } from '../../extraction/types'
import { KNOWLEDGE_DOCUMENT_SOURCE_TYPES } from '../../knowledge/types'
import { isOneOf, type UnknownRecord } from '../../values'
import { ContentValidationError } from '../content-errors'
import { ids, nonEmpty, type ReadingScope } from '../reading/card'
import type { MentionKind } from '../registry/types'

export const LONG_TEXT_CONTENT_VERSION = 1

export const integrationTopics = [
  ...assetExtractionTypes,
  'reference',
  'adaptation-lead',
  'adaptation-stages',
  'adaptation-cards',
  'adaptation-characters',
] as const
export type IntegrationTopic = (typeof integrationTopics)[number]

/** The task kinds whose output formats and method skills the topics take. */
export const integrationTasks = {
  characters: 'fulltext-character-extract',
  scenes: 'fulltext-scene-extract',
  props: 'fulltext-prop-extract',
  'adaptation-lead': 'adaptation-lead-identify',
  'adaptation-stages': 'adaptation-stage-map',
  'adaptation-cards': 'adaptation-plot-cards',
  'adaptation-characters': 'adaptation-character-bible',
} as const

/** The lists of an output whose every item needs a binding. */
export const BINDING_KEYS: Record<IntegrationTopic, string[]> = {
  characters: ['characters', 'appearances'],
  scenes: ['scenes', 'sceneFamilies'],
  props: ['props'],
  reference: ['documents'],
  'adaptation-lead': ['candidates'],
  'adaptation-stages': ['stages'],
  'adaptation-cards': ['cards'],
  'adaptation-characters': ['characters', 'relationships'],
}

export const KINDS_OF_TOPIC: Record<AssetExtractionType, MentionKind[]> = {
  characters: ['character'],
  scenes: ['scene', 'scene-family'],
  props: ['prop'],
}

export const isAssetTopic = (topic: unknown): topic is AssetExtractionType => isOneOf(topic, assetExtractionTypes)

export const REFERENCE_SOURCE_TYPES = KNOWLEDGE_DOCUMENT_SOURCE_TYPES.filter((type) => type.startsWith('reference-'))

export const referenceIntegrationSchema = z.strictObject({
  documents: z
    .array(
      z.strictObject({
        title: nonEmpty,
        sourceType: z.enum(REFERENCE_SOURCE_TYPES),
        content: nonEmpty,
        summary: text,
        keywords: ids,
        evidenceIds: ids.min(1),
      }),
    )
    .min(1),
  styleAnalysis: referenceStyleAnalysisSchema.nullable(),
})

const plotCard = plotCardsSchema.shape.cards.element.extend({
  protagonistRelation: z.enum(ADAPTATION_PROTAGONIST_RELATIONS),
  ...textFields('protagonistGoal', 'protagonistObstacle', 'protagonistChoice', 'protagonistResult'),
  ...textFields('protagonistStateChange', 'nextHook'),
})

export const adaptationCardOutputSchema = plotCardsSchema.extend({ cards: z.array(plotCard).min(1) })

const OUTPUTS: Record<IntegrationTopic, z.ZodType<UnknownRecord>> = {
  characters: characterExtractionSchema,
  scenes: sceneExtractionSchema,
  props: propExtractionSchema,
  reference: referenceIntegrationSchema,
  'adaptation-lead': leadIdentifySchema,
  'adaptation-stages': stageMapSchema,
  'adaptation-cards': adaptationCardOutputSchema,
  'adaptation-characters': characterBibleSchema,
}

const evidenceId = nonEmpty.describe(
  '本次资料中真实存在的证据ID；程序恢复对应章节与完整原文，不抄写snippet或chapterTitle',
)

const WIRE_OUTPUTS = extractionSchemasWith({
  evidence: z.object({ evidenceId }),
  sourceRef: z.object({ ...SOURCE_REF_FIELDS, evidenceId }),
  propAppearance: z.object({ ...PROP_APPEARANCE_FIELDS, evidenceId }),
})

const binding = z.strictObject({ path: nonEmpty, entityIds: ids.default([]), evidenceIds: ids.min(1) })
const exclusion = z.strictObject({ entityId: nonEmpty, reason: nonEmpty, evidenceIds: ids.min(1) })
const wireBinding = binding.extend({
  entityIds: ids.length(1).describe('只绑定一个本专题同类型登记实体；禁止在整合阶段自行合并多个entity'),
})

/** `path` is a list of the output and a place in it: "characters.0". */
export type EvidenceBinding = z.infer<typeof binding>

export interface IntegrationEnvelope {
  type: 'integration'
  schemaVersion: number
  topic: IntegrationTopic
  complete: boolean
  output: UnknownRecord
  evidenceBindings: EvidenceBinding[]
  excludedEntities?: z.infer<typeof exclusion>[]
}

export interface IntegrationResult extends IntegrationEnvelope, ReadingScope {
  chunkIds: string[]
  entityCoverageComplete?: true
}

function envelope(
  topic: IntegrationTopic,
  output: z.ZodType<UnknownRecord>,
  bound: z.ZodType<EvidenceBinding>,
): z.ZodType<IntegrationEnvelope> {
  const common = z.strictObject({
    type: z.literal('integration'),
    schemaVersion: z.literal(LONG_TEXT_CONTENT_VERSION),
    topic: z.literal(topic),
    complete: z.boolean(),
    output,
    evidenceBindings: z.array(bound),
  })
  return isAssetTopic(topic) ? common.extend({ excludedEntities: z.array(exclusion).default([]) }) : common
}

function integrationTopicOf(topic: unknown): IntegrationTopic {
  if (isOneOf(topic, integrationTopics)) return topic
  throw new ContentValidationError('UNKNOWN_TOPIC', '未知整合专题')
}

export function getIntegrationSchema(name: string): z.ZodType<IntegrationEnvelope> {
  const topic = integrationTopicOf(name)
  return envelope(topic, OUTPUTS[topic], binding)
}

/** What the model is asked for: in the asset topics it names evidence, and copies none. */
export function getIntegrationWireSchema(topic: string): z.ZodType<IntegrationEnvelope> {
  return isAssetTopic(topic) ? envelope(topic, WIRE_OUTPUTS[topic], wireBinding) : getIntegrationSchema(topic)
}
