// Making, checking and repairing the record of an adaptation. The host does it before every save, a page after a load.
import {
  asList,
  clamp,
  finiteNumber,
  idText,
  idTextList,
  isOneOf,
  isRecord,
  nowIso,
  recordList,
  type UnknownRecord,
} from '../values'
import type { AdaptationChapter } from './chapter-index'
import {
  ADAPTATION_PROTAGONIST_RELATIONS,
  ADAPTATION_STAGE_IDS,
  type AdaptationPlotCard,
  type AdaptationRun,
  type AdaptationSourceCoverage,
  type AdaptationStageState,
} from './run-types'

const DEFAULT_EPISODE_COUNT = 80
const MIN_EPISODE_COUNT = 10
const MAX_EPISODE_COUNT = 200

interface NewAdaptationRun extends Pick<AdaptationRun, 'id' | 'referenceWorkId' | 'sourceTitle' | 'sourceContentHash'> {
  sourceChapters?: AdaptationChapter[]
  targetEpisodeCount?: unknown
}

function createAdaptationStageStates(now: string): AdaptationStageState[] {
  return ADAPTATION_STAGE_IDS.map((id) => ({
    id,
    status: id === 'lead' ? 'running' : 'locked',
    error: '',
    updatedAt: now,
  }))
}

function unreadCoverage(chapters: readonly { number?: unknown }[], note: string): AdaptationSourceCoverage {
  return {
    totalChunks: 0,
    completedChunks: 0,
    failedChunks: [],
    coveredChapterStart: finiteNumber(chapters[0]?.number) ?? 0,
    coveredChapterEnd: finiteNumber(chapters.at(-1)?.number) ?? 0,
    isComplete: false,
    note,
  }
}

export function createAdaptationRun(input: NewAdaptationRun): AdaptationRun {
  const { id, referenceWorkId, sourceTitle, sourceContentHash, sourceChapters = [] } = input
  const wanted = Math.round(finiteNumber(input.targetEpisodeCount) || DEFAULT_EPISODE_COUNT)
  const now = nowIso()
  return {
    schemaVersion: 1,
    id,
    referenceWorkId,
    sourceTitle,
    sourceContentHash,
    sourceChapterCount: sourceChapters.length,
    sourceChapters,
    targetUnitLabel: '集',
    targetEpisodeCount: clamp(wanted, MIN_EPISODE_COUNT, MAX_EPISODE_COUNT),
    requestedWorkKind: 'novel-to-short-drama',
    adaptationMode: 'faithful-adaptation',
    sourceCoverage: unreadCoverage(sourceChapters, '尚未开始全书扫描。'),
    status: 'draft',
    activeStage: 'lead',
    leadCandidates: [],
    leadSelection: null,
    stages: [],
    plotCards: [],
    characters: [],
    relationships: [],
    characterMergeLedger: [],
    toneProfile: null,
    stageStates: createAdaptationStageStates(now),
    selectedCardIds: [],
    fusionImport: null,
    error: '',
    createdAt: now,
    updatedAt: now,
  }
}

export function isAdaptationRun(value: unknown): value is AdaptationRun {
  return (
    isRecord(value) &&
    value.schemaVersion === 1 &&
    typeof value.id === 'string' &&
    typeof value.referenceWorkId === 'string' &&
    Array.isArray(value.stageStates)
  )
}

const lists = (record: UnknownRecord, ...keys: string[]) =>
  Object.fromEntries(keys.map((key) => [key, asList(record[key])]))
const texts = (record: UnknownRecord, ...keys: string[]) =>
  Object.fromEntries(keys.map((key) => [key, idText(record[key])]))
const count = (value: unknown, least: number) => Math.max(least, finiteNumber(value) ?? least)

function normalizePlotCard(card: UnknownRecord): UnknownRecord {
  const beats = asList(card.storyBeats)
  const relation = idText(card.protagonistAction).trim() ? 'direct-action' : 'external-pressure'
  return {
    ...card,
    ...lists(card, 'sourceRefs', 'participatingCharacterIds', 'dependencies', 'dependentCards', 'mergeCandidates'),
    ...texts(card, 'protagonistGoal', 'protagonistAction', 'protagonistChoice', 'protagonistStateChange'),
    ...texts(card, 'nextHook', 'userNote'),
    storyBeats: beats.length > 0 ? beats : [idText(card.synopsis).trim()].filter(Boolean),
    protagonistRelation: isOneOf(card.protagonistRelation, ADAPTATION_PROTAGONIST_RELATIONS)
      ? card.protagonistRelation
      : relation,
    protagonistObstacle: idText(card.protagonistObstacle ?? card.conflict),
    protagonistResult: idText(card.protagonistResult ?? card.result),
    version: count(card.version, 1),
  }
}

function normalizeCharacter(character: UnknownRecord): UnknownRecord {
  return {
    ...character,
    ...lists(character, 'aliases', 'relationshipIds', 'stageIds', 'evidenceRefs', 'mergeCandidates'),
    ...lists(character, 'keyPlotCardIds', 'functionLabels', 'mergeSuggestions'),
    ...texts(character, 'identity', 'socialStatus', 'mergePlan', 'mergeRisk', 'dramaticFunction'),
    ...texts(character, 'protagonistImpact', 'participationSummary', 'userNote'),
    totalCardCount: count(character.totalCardCount, 0),
    mainlineCardCount: count(character.mainlineCardCount, 0),
    userDecision: character.userDecision ?? 'pending',
  }
}

function normalizeRelationship(relationship: UnknownRecord): UnknownRecord {
  return {
    ...relationship,
    ...lists(relationship, 'stageIds', 'evidenceRefs'),
    ...texts(relationship, 'userNote'),
    intensity: finiteNumber(relationship.intensity) ?? 50,
    userDecision: relationship.userDecision ?? 'pending',
    status: relationship.status ?? 'candidate',
  }
}

function normalizeMerge(merge: UnknownRecord): UnknownRecord {
  return {
    ...texts(merge, 'sourceCharacterId', 'sourceCharacterName', 'targetCharacterId', 'targetCharacterName'),
    ...texts(merge, 'appliedAt'),
    transferredFunctions: idTextList(merge.transferredFunctions),
    affectedCardIds: idTextList(merge.affectedCardIds),
    affectedEpisodeNumbers: asList(merge.affectedEpisodeNumbers).flatMap((number) => finiteNumber(number) ?? []),
  }
}

function storedCoverage(stored: UnknownRecord, chapters: UnknownRecord[], isLegacy: boolean) {
  if (isRecord(stored.sourceCoverage)) return stored.sourceCoverage
  const note = isLegacy ? '历史运行没有保存逐块覆盖率；结果已保留，可继续编辑。' : '尚未保存覆盖率。'
  return { ...unreadCoverage(chapters, note), isComplete: stored.status === 'completed' }
}

/** Changes nothing in its own output. */
export function normalizeAdaptationRun(value: object): AdaptationRun {
  const stored: UnknownRecord = { ...value }
  // Runs older than the choice of a mode were all made for the free one.
  const isLegacy = !('adaptationMode' in stored)
  const chapters = recordList(stored.sourceChapters)
  const normalized = {
    ...stored,
    adaptationMode: isLegacy || stored.adaptationMode === 'original-fusion' ? 'original-fusion' : 'faithful-adaptation',
    sourceChapters: chapters,
    sourceChapterCount: finiteNumber(stored.sourceChapterCount) || chapters.length,
    sourceCoverage: storedCoverage(stored, chapters, isLegacy),
    leadCandidates: recordList(stored.leadCandidates),
    stages: recordList(stored.stages).map((stage) => ({ ...stage, ...lists(stage, 'protagonistEvents') })),
    plotCards: recordList(stored.plotCards).map(normalizePlotCard),
    characters: recordList(stored.characters).map(normalizeCharacter),
    relationships: recordList(stored.relationships).map(normalizeRelationship),
    characterMergeLedger: recordList(stored.characterMergeLedger).map(normalizeMerge),
    stageStates: Array.isArray(stored.stageStates) ? stored.stageStates : createAdaptationStageStates(nowIso()),
    selectedCardIds: asList(stored.selectedCardIds),
    toneProfile: stored.toneProfile ?? null,
    bookUnderstanding: stored.bookUnderstanding ?? null,
    error: idText(stored.error),
    updatedAt: stored.updatedAt || nowIso(),
  }
  // The members that are not named here stay as they were stored.
  return normalized as unknown as AdaptationRun
}

/** Whether the card is to be used: such cards are selected, and enter the fusion project. */
export function isRetainedPlotCard({ status, reuseMode }: Pick<AdaptationPlotCard, 'status' | 'reuseMode'>): boolean {
  return status !== 'rejected' && reuseMode !== 'omit' && reuseMode !== 'merge'
}

export const isSideBranch = ({ protagonistRelation }: Pick<AdaptationPlotCard, 'protagonistRelation'>): boolean =>
  protagonistRelation === 'side-branch'

export function isMainlineProtagonistCard(
  card: Pick<AdaptationPlotCard, 'status' | 'reuseMode' | 'protagonistRelation'>,
): boolean {
  return isRetainedPlotCard(card) && !isSideBranch(card)
}
