// The sample of each topic: its lists, and one binding for every item in them.
import { resolveKnowledgeSourceTypeLabel } from '@shared/knowledge/labels'
import { REFERENCE_SOURCE_TYPES } from '@shared/long-text-decomposition/integration/topics'
import { asList, asRecord, asText, isRecord, recordList, type UnknownRecord } from '@shared/values'
import {
  type SampleSource,
  sampleBook,
  sampleCards,
  sampleCast,
  sampleLead,
  sampleStages,
  sampleTone,
} from '../adaptation-story'
import { SAMPLE_NAMES, sampleText } from './material'

interface Item {
  record: UnknownRecord
  entityIds: unknown[]
  evidenceIds: unknown[]
}

const blank = (...fields: string[]) => Object.fromEntries(fields.map((field) => [field, '']))
const empty = (...fields: string[]) => Object.fromEntries(fields.map((field) => [field, []]))

const UNKNOWN = { basis: 'unspecified', evidence: [], confidence: 0 }

const FIELDS_OF_KIND: Record<string, UnknownRecord> = {
  character: {
    role: '示例：主角',
    importance: 'main',
    appearanceCount: 1,
    ageProfile: { lifeStage: 'unknown', ageDescription: '', ...UNKNOWN },
    voiceProfile: { description: '', sampleText: '', ...UNKNOWN },
  },
  'scene-family': {
    ...blank('sharedVisualRules', 'baseSceneName'),
    spatialBlueprint: { ...blank('layoutPrompt', 'spatialRules', 'materialContinuityRules'), spaces: [] },
  },
  scene: {
    ...blank('familyName', 'familyRole'),
    assetState: {
      stateLabel: '基础状态',
      isBaseState: true,
      ...blank('baseSceneName', 'inheritedFromSceneName', 'plotPhase', 'timeState'),
      ...blank('spatialArrangement', 'livingStandard', 'productionUse'),
    },
  },
  prop: { ...blank('visualDescription', 'storyFunction', 'currentState', 'sceneName', 'holderName'), appearances: [] },
}

/** A record has the members of every kind; the reader drops those that are not its own. */
function assetItems(material: UnknownRecord, kind: string): Item[] {
  const chapterOf = new Map(recordList(material.evidence).map(({ id, chapterTitle }) => [id, chapterTitle]))
  return recordList(material.entities)
    .filter((entity) => entity.kind === kind)
    .map(({ id, name, evidenceIds }) => {
      const [evidenceId] = asList(evidenceIds)
      const title = chapterOf.get(evidenceId)
      const record = {
        name,
        description: sampleText(asText(name)),
        type: '示例',
        importance: 'core',
        confidence: 0.9,
        firstSeenTitle: title,
        chapterTitles: [title],
        evidence: [{ evidenceId }],
        ...empty('aliases', 'tags', 'sourceRefs'),
        ...FIELDS_OF_KIND[kind],
      }
      return { record, entityIds: [id], evidenceIds: [evidenceId] }
    })
}

const sourceOf = ({ chapters, leadSelection }: UnknownRecord): SampleSource => ({
  lead: asText(asRecord(leadSelection).name) || SAMPLE_NAMES.characters,
  chapters: recordList(chapters).map(({ chapterId, chapterNumber }) => ({
    id: chapterId,
    number: Number(chapterNumber),
  })),
})

const focusOf = (focus: unknown) => (isRecord(focus) ? focus : undefined)

function storyLists(material: UnknownRecord): Record<string, UnknownRecord[]> {
  const { topic, focusStage, focusCard, coverageGaps } = material
  const source = sourceOf(material)
  if (topic === 'adaptation-lead') return { candidates: [sampleLead(source)] }
  if (topic === 'adaptation-stages') return { stages: sampleStages(source, focusOf(focusStage)) }
  if (topic === 'adaptation-characters') return sampleCast(source)
  const gaps = recordList(coverageGaps).map(({ start, end }) => ({ start: Number(start), end: Number(end) }))
  const card = focusOf(focusCard)
  const stages = recordList(focusStage ? [focusStage] : material.stages)
  const wanted = card ? stages.filter(({ id }) => id === card.stageId) : stages
  return { cards: wanted.flatMap((stage) => sampleCards(source, stage, { card, gaps })) }
}

/** What a topic tells beside its lists. */
function singleRecords(material: UnknownRecord): UnknownRecord {
  if (material.topic === 'reference') return { styleAnalysis: null }
  if (material.topic !== 'adaptation-stages' || material.focusStage) return {}
  const source = sourceOf(material)
  return { toneProfile: sampleTone(source), bookUnderstanding: sampleBook(source) }
}

function referenceDocuments(evidenceIds: unknown[]): UnknownRecord[] {
  return REFERENCE_SOURCE_TYPES.map((sourceType) => {
    const label = resolveKnowledgeSourceTypeLabel(sourceType)
    const texts = { title: `【示例】${label}`, content: sampleText(label), summary: sampleText('摘要') }
    return { ...texts, sourceType, keywords: ['示例'], evidenceIds }
  })
}

function listsOf(material: UnknownRecord): Record<string, Item[]> {
  const { topic } = material
  if (topic === 'characters') return { characters: assetItems(material, 'character'), appearances: [] }
  if (topic === 'props') return { props: assetItems(material, 'prop') }
  if (topic === 'scenes') {
    return { scenes: assetItems(material, 'scene'), sceneFamilies: assetItems(material, 'scene-family') }
  }
  const evidenceIds = [recordList(material.evidence)[0]?.id]
  const lists = topic === 'reference' ? { documents: referenceDocuments(evidenceIds) } : storyLists(material)
  const itemOf = (record: UnknownRecord) => ({ record, entityIds: [], evidenceIds })
  return Object.fromEntries(Object.entries(lists).map(([key, records]) => [key, records.map(itemOf)]))
}

export function sampleIntegration(material: UnknownRecord) {
  const { topic } = material
  const lists = Object.entries(listsOf(material))
  const output = Object.fromEntries(lists.map(([key, items]) => [key, items.map(({ record }) => record)]))
  return {
    type: 'integration',
    schemaVersion: 1,
    topic,
    complete: true,
    output: { ...output, ...singleRecords(material) },
    evidenceBindings: lists.flatMap(([key, items]) =>
      items.map(({ entityIds, evidenceIds }, at) => ({ path: `${key}.${at}`, entityIds, evidenceIds })),
    ),
  }
}
