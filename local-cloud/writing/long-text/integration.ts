// The sample of each topic: its lists, and one binding for every item in them.
import { resolveKnowledgeSourceTypeLabel } from '@shared/knowledge/labels'
import { REFERENCE_SOURCE_TYPES } from '@shared/long-text-decomposition/integration/topics'
import { asList, asRecord, asText, recordList, type UnknownRecord } from '@shared/values'
import { SAMPLE_NAMES, sampleText } from './material'

interface Item {
  record: UnknownRecord
  entityIds: unknown[]
  evidenceIds: unknown[]
}

const filled = (...fields: string[]) => Object.fromEntries(fields.map((field) => [field, '【示例】']))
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

function storyLists(material: UnknownRecord): Record<string, UnknownRecord[]> {
  const chapters = recordList(material.chapters)
  const { chapterId, chapterNumber: first } = chapters[0] ?? {}
  // A range may not span a chapter that was not given.
  const numbers = new Set(chapters.map(({ chapterNumber }) => chapterNumber))
  let last = Number(first)
  while (numbers.has(last + 1)) last++
  const range = { sourceChapterStart: first, sourceChapterEnd: last, targetEpisodeStart: 0, targetEpisodeEnd: 0 }
  const refs = [{ chapterId, chapterNumber: first, reason: sampleText('依据') }]
  const name = asText(asRecord(material.leadSelection).name) || SAMPLE_NAMES.characters

  const lead = { id: 'lead-1', name, role: 'other', confidence: 0.9, reason: sampleText('理由'), evidenceRefs: refs }
  const stage = {
    id: 'stage-1',
    index: 1,
    title: '示例阶段',
    ...range,
    ...filled('startState', 'endState', 'goal', 'obstacle', 'personality', 'emotionalNeed'),
    ...filled('turningPoint', 'stagePayoff', 'transitionHook'),
    protagonistEvents: [sampleText('主角事件')],
    evidenceRefs: [`第${first}章：【示例】`],
  }
  const cardOf = ({ id, sourceChapterStart = first, sourceChapterEnd = last }: UnknownRecord) => ({
    id: '',
    stageId: id,
    title: '示例剧情卡',
    synopsis: sampleText('剧情'),
    function: 'trigger',
    protagonistRelation: 'direct-action',
    ...{ ...range, sourceChapterStart, sourceChapterEnd },
    sourceRefs: refs,
    ...filled('protagonistGoal', 'protagonistAction', 'protagonistObstacle', 'protagonistChoice', 'protagonistResult'),
    ...filled('protagonistStateChange', 'nextHook', 'conflict', 'result', 'emotionalEffect'),
    ...empty('storyBeats', 'participatingCharacterIds', 'dependencies', 'dependentCards', 'mergeCandidates'),
  })
  const characterOf = (member: UnknownRecord) => ({
    id: '',
    name: member.name,
    firstAppearanceChapter: member.firstChapter,
    lastAppearanceChapter: member.lastChapter,
    evidenceRefs: refs,
    mergeConfidence: 0,
    ...filled('identity', 'socialStatus', 'background', 'personality', 'goal', 'fearOrWeakness'),
    ...filled('dramaticFunction', 'protagonistImpact', 'participationSummary'),
    ...blank('gender', 'age', 'mergeReason', 'mergePlan', 'mergeRisk'),
    ...empty('aliases', 'relationshipIds', 'stageIds', 'mergeCandidates'),
  })
  if (material.topic === 'adaptation-lead') return { candidates: [lead] }
  if (material.topic === 'adaptation-stages') return { stages: [stage] }
  if (material.topic === 'adaptation-cards') {
    return { cards: recordList(material.focusStage ? [material.focusStage] : material.stages).map(cardOf) }
  }
  return { characters: recordList(material.cast).map(characterOf), relationships: [] }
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
    output: topic === 'reference' ? { ...output, styleAnalysis: null } : output,
    evidenceBindings: lists.flatMap(([key, items]) =>
      items.map(({ entityIds, evidenceIds }, at) => ({ path: `${key}.${at}`, entityIds, evidenceIds })),
    ),
  }
}
