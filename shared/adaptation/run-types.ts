// The working state of one adaptation: a novel taken apart into lead, stages, plot cards and characters.
// Members that are not named here are carried along by every step.
import type { AdaptationChapter } from './chapter-index'
import type { AdaptationEvidenceRef } from './draft-values'

export const ADAPTATION_STAGE_IDS = ['lead', 'stages', 'plot-cards', 'characters'] as const
export type AdaptationStageId = (typeof ADAPTATION_STAGE_IDS)[number]

type AdaptationRunStatus = 'draft' | 'running' | 'waiting-user' | 'completed' | 'failed' | 'canceled'
export type AdaptationStageStatus = 'locked' | 'running' | 'waiting-user' | 'confirmed' | 'stale' | 'failed'
export const ADAPTATION_ITEM_STATUSES = ['candidate', 'confirmed', 'edited', 'stale'] as const
type AdaptationItemStatus = (typeof ADAPTATION_ITEM_STATUSES)[number]
/** Keep the book's people, world and main line, or only what its cards do for the story. */
type AdaptationMode = 'faithful-adaptation' | 'original-fusion'

export interface AdaptationSourceCoverage {
  totalChunks: number
  completedChunks: number
  /** From 1. */
  failedChunks: number[]
  /** 0 without chapters, as the end. */
  coveredChapterStart: number
  coveredChapterEnd: number
  isComplete: boolean
  note: string
}

export interface AdaptationStageState {
  id: AdaptationStageId
  status: AdaptationStageStatus
  error: string
  updatedAt: string
}

export type AdaptationLeadRole = 'male-lead' | 'female-lead' | 'dual-lead' | 'other' | 'custom'

export interface AdaptationLeadCandidate {
  id: string
  name: string
  role: AdaptationLeadRole
  evidenceRefs: AdaptationEvidenceRef[]
  /** 0 to 1. */
  confidence: number
  reason: string
}

export interface AdaptationLeadSelection {
  /** "user-input-lead" when the author typed the name; "ai-…" when the model inferred it. */
  candidateId: string
  name: string
  role: AdaptationLeadRole
  userNote: string
  confirmedAt: string
}

/** Chapters as the source counts them, and the episodes that they become. Both ends are included. */
interface AdaptationRanges {
  sourceChapterStart: number
  sourceChapterEnd: number
  targetEpisodeStart: number
  targetEpisodeEnd: number
}

export interface AdaptationStage extends AdaptationRanges {
  id: string
  /** From 1. */
  index: number
  title: string
  startState: string
  endState: string
  goal: string
  obstacle: string
  personality: string
  emotionalNeed: string
  turningPoint: string
  stagePayoff: string
  transitionHook: string
  protagonistEvents: string[]
  evidenceRefs: string[]
  status: AdaptationItemStatus
  userNote: string
}

export const ADAPTATION_CARD_FUNCTIONS = [
  'opening',
  'trigger',
  'escalation',
  'reversal',
  'reveal',
  'relationship',
  'emotional-reward',
  'payoff',
  'transition',
] as const
export type AdaptationCardFunction = (typeof ADAPTATION_CARD_FUNCTIONS)[number]

export const ADAPTATION_PROTAGONIST_RELATIONS = [
  'direct-action',
  'external-pressure',
  'relationship-change',
  'information-reveal',
  'side-branch',
] as const
export type AdaptationProtagonistRelation = (typeof ADAPTATION_PROTAGONIST_RELATIONS)[number]

export type AdaptationReuseMode = 'keep' | 'optional' | 'omit' | 'merge' | 'transform'

export interface AdaptationPlotCard extends AdaptationRanges {
  id: string
  stageId: string
  title: string
  synopsis: string
  storyBeats: string[]
  function: AdaptationCardFunction
  sourceRefs: AdaptationEvidenceRef[]
  /** Ids of characters. An entry that matches none is a bare name. */
  participatingCharacterIds: string[]
  protagonistRelation: AdaptationProtagonistRelation
  protagonistGoal: string
  protagonistAction: string
  protagonistObstacle: string
  protagonistChoice: string
  protagonistResult: string
  protagonistStateChange: string
  nextHook: string
  conflict: string
  result: string
  emotionalEffect: string
  /** Ids of cards, as the next two. */
  dependencies: string[]
  dependentCards: string[]
  mergeCandidates: string[]
  reuseMode: AdaptationReuseMode
  selectedPlacement: 'none' | 'staging' | 'group' | 'episode'
  userNote: string
  /** From 1, raised by every edit of the author. */
  version: number
  status: 'candidate' | 'confirmed' | 'rejected' | 'stale'
  /** Confirmed as it was made: it stays while what it rests on does. */
  isAsMade?: true
}

export interface AdaptationMergeSuggestion {
  targetCharacterId: string
  sharedFunction: string
  reason: string
  mergePlan: string
  risk: 'low' | 'medium' | 'high'
  /** 0 to 1. */
  confidence: number
  affectedCardIds: string[]
  affectedRelationshipIds: string[]
  affectedStageIds: string[]
}

export interface AdaptationCharacter {
  id: string
  name: string
  aliases: string[]
  gender: string
  age: string
  identity: string
  socialStatus: string
  background: string
  personality: string
  goal: string
  fearOrWeakness: string
  relationshipIds: string[]
  stageIds: string[]
  /** 0 when it is not known, as the last. */
  firstAppearanceChapter: number
  lastAppearanceChapter: number
  evidenceRefs: AdaptationEvidenceRef[]
  /** Ids of characters. */
  mergeCandidates: string[]
  mergeReason: string
  /** 0 to 1. */
  mergeConfidence: number
  mergePlan: string
  mergeRisk: string
  dramaticFunction: string
  protagonistImpact: string
  participationSummary: string
  totalCardCount: number
  mainlineCardCount: number
  keyPlotCardIds: string[]
  functionLabels: string[]
  mergeSuggestions: AdaptationMergeSuggestion[]
  /** Empty unless the decision is "merge". */
  mergeTargetId: string
  userDecision: 'keep' | 'merge' | 'split' | 'omit' | 'pending'
  userNote: string
}

export interface AdaptationRelationship {
  id: string
  fromCharacterId: string
  toCharacterId: string
  type: string
  description: string
  /** 0 to 100. */
  intensity: number
  stageIds: string[]
  evidenceRefs: AdaptationEvidenceRef[]
  userDecision: 'keep' | 'omit' | 'transform' | 'pending'
  userNote: string
  status: 'candidate' | 'confirmed' | 'stale'
}

/** A character who was merged away, and who took over. */
export interface AdaptationCharacterMerge {
  sourceCharacterId: string
  sourceCharacterName: string
  targetCharacterId: string
  targetCharacterName: string
  transferredFunctions: string[]
  affectedCardIds: string[]
  affectedEpisodeNumbers: number[]
  appliedAt: string
}

export interface AdaptationToneProfile {
  coreTone: string
  genrePromise: string
  audiencePromise: string
  emotionalPalette: string[]
  narrativeVoice: string
  pacing: string
  conflictTemperature: string
  dialogueStyle: string
  /** 0 to 100, as the next two. */
  humorLevel: number
  romanceLevel: number
  darknessLevel: number
  mustKeepRules: string[]
  avoidRules: string[]
  deviationWarnings: string[]
  evidenceRefs: AdaptationEvidenceRef[]
  userNote: string
  version: number
  status: AdaptationItemStatus
}

export interface AdaptationBookUnderstanding {
  wholeBookSummary: string
  majorStoryLines: string[]
  keyTurningPoints: string[]
  protagonistArc: string
  coverageNote: string
  evidenceRefs: AdaptationEvidenceRef[]
  version: number
  status: AdaptationItemStatus
  userNote: string
}

/** What the last fusion project made from the run has taken over. */
export interface AdaptationFusionImport {
  adaptationRunId: string
  targetEpisodeCount: number
  selectedCardIds: string[]
  groupPlacements: never[]
  episodePlacements: never[]
  characterIds: string[]
  continuityLedger: string
}

/** How far the background job of a run is, and what of it the run has taken in. */
interface AdaptationJobLink {
  /** Absent when the page itself runs the steps. */
  engine?: 'long-text-v1'
  longTextSourceHash?: string
  longTextOffsetBasis?: string
  longTextProjectId?: string
  longTextJobId?: string
  longTextTask?: 'stages' | 'cards' | 'characters' | 'tone'
  /** The stage or card that a focused job works on. */
  longTextTargetId?: string
  /** The cards are to fill gaps only. */
  longTextOnlyGaps?: boolean
  longTextAppliedResultId?: string
  /** Raised by every edit of the author, and as it stood when the job was requested. */
  longTextEditRevision?: number
  longTextRequestedEditRevision?: number
}

/** The last upload. Any later change of the run removes these. */
interface AdaptationCloudCopy {
  cloudBookId?: string
  cloudContentHash?: string
  cloudUpdatedAt?: string
}

export interface AdaptationRun extends AdaptationJobLink, AdaptationCloudCopy {
  schemaVersion: 1
  id: string
  referenceWorkId: string
  sourceTitle: string
  /** Of the text that the offsets of the chapters refer to. */
  sourceContentHash: string
  sourceChapterCount: number
  sourceChapters: AdaptationChapter[]
  targetUnitLabel: string
  targetEpisodeCount: number
  requestedWorkKind: string
  adaptationMode: AdaptationMode
  sourceCoverage: AdaptationSourceCoverage
  status: AdaptationRunStatus
  /** "ready" once the plot cards are confirmed. */
  activeStage: AdaptationStageId | 'ready'
  leadCandidates: AdaptationLeadCandidate[]
  leadSelection: AdaptationLeadSelection | null
  stages: AdaptationStage[]
  plotCards: AdaptationPlotCard[]
  characters: AdaptationCharacter[]
  relationships: AdaptationRelationship[]
  characterMergeLedger: AdaptationCharacterMerge[]
  toneProfile: AdaptationToneProfile | null
  bookUnderstanding?: AdaptationBookUnderstanding | null
  /** All four, in their order. */
  stageStates: AdaptationStageState[]
  /** The retained cards. */
  selectedCardIds: string[]
  fusionImport: AdaptationFusionImport | null
  error: string
  createdAt: string
  updatedAt: string
}

/** How far the latest run of a work is. */
export interface AdaptationRunSummary {
  referenceWorkId: string
  status: string
  cardCount: number
  stageCount: number
  updatedAt: string
}

/** What an AI pass over one piece of the source has brought, kept so that it need not be paid for again. */
export interface AdaptationCheckpoint {
  runId: string
  stage: string
  chunkIndex: number
  sourceContentHash: string
  payload: unknown
  createdAt: string
  updatedAt: string
}
