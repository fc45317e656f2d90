import type {
  AdaptationCharacter,
  AdaptationCharacterMerge,
  AdaptationRelationship,
  AdaptationStage,
  AdaptationToneProfile,
} from '@shared/adaptation/run-types'
import type { AdaptationDialogueAnchor, AdaptationSourceEvidence } from '@shared/adaptation/source-evidence'
import type { UnknownRecord } from '@shared/values'
import type { FusionContinuitySnapshot } from './continuity-types'

/** A plot block taken from a reference work, or a plot card of an adaptation run. */
export interface FusionSourceSnapshot {
  id: string
  documentId: string
  referenceWorkId: string
  sourceTitle: string
  sourceFileName: string
  label: string
  unitLabel: string
  granularity: 'single' | 'ten'
  startUnit: number
  endUnit: number
  content: string
  cardId?: string
  /** The fingerprint of what the adaptation said when its author last decided. Older cards do not know it. */
  takenAs?: string
  stageId?: string
  reuseMode?: string
  sourceRefs?: unknown[]
  sourceEvidenceRefs?: unknown[]
  sourceChapterStart?: number
  sourceChapterEnd?: number
}

/** What one episode takes from the blocks of its group. */
export interface FusionEpisodeAllocation {
  episodeNumber: number
  sourceIds: string[]
  purpose: string
  requiredBeats: string[]
  sourceChapterRanges: { start: number; end: number }[]
  /** The fingerprint of the group when the plan was made. */
  allocationVersion: string
}

export interface FusionAllocationPlan {
  /** "ready" with warnings, "confirmed" without. */
  status: 'idle' | 'ready' | 'confirmed'
  allocations: FusionEpisodeAllocation[]
  coverageWarnings: string[]
  updatedAt: string
}

export interface FusionEpisodeGroup {
  id: string
  startEpisode: number
  endEpisode: number
  collapsed: boolean
  macroSources: FusionSourceSnapshot[]
  reviewStatus: 'idle' | 'running' | 'ready' | 'approved' | 'stale'
  instruction: string
  error: string
  updatedAt: string
  allocationPlan: FusionAllocationPlan
  /** The fingerprint of the collected plots, as the board has last written them into the project. */
  writtenCollection?: string
}

export interface FusionEpisodeOutline {
  episodeNumber: number
  title: string
  /** Digits. */
  wordTarget: string
  conflict: string
  summary: string
  endingHook: string
  sourceEvidenceRefs: string[]
  dialogueAnchors: AdaptationDialogueAnchor[]
}

export interface FusionEpisodeScript {
  episodeNumber: number
  title: string
  screenplay: string
  /** 0 when the model did not say, as the next. */
  durationSeconds: number
  sceneCount: number
  continuityLedger: string
  sourceEvidenceRefs: string[]
  dialogueAnchors: AdaptationDialogueAnchor[]
  validationWarnings: string[]
}

/** What both kinds of candidates know of how they were made. */
interface FusionCandidate {
  /** Of all that it was made from. */
  inputFingerprint: string
  generatedAt: string
  instruction: string
}

/** An outline as its author reads it. */
export type FusionOutlineText = Pick<FusionEpisodeOutline, 'title' | 'conflict' | 'summary'>

/** "confirmed" once it is in the project. */
export interface FusionEpisodeDraft extends Omit<FusionEpisodeOutline, 'episodeNumber'>, FusionCandidate {
  sourceEvidence: AdaptationSourceEvidence[]
  status: 'candidate' | 'confirmed'
  /** The author has rewritten it. */
  isEdited?: true
  /** What the project's outline said when the author rewrote it here. */
  seen?: FusionOutlineText
}

export interface FusionScriptDraft extends FusionEpisodeScript, FusionCandidate {
  status: 'candidate' | 'stale' | 'confirmed'
  error: string
}

export interface FusionEpisodeSlot {
  episodeNumber: number
  sourceBlocks: FusionSourceSnapshot[]
  draft: FusionEpisodeDraft | null
  /** The draft is out of date with its sources. */
  dirty: boolean
  appliedAt: string
  /**
   * What the board has last written into the project's outline. Older boards do not know it. Of a card that was taken from
   * a chapter alone, the plot that stood there.
   */
  written?: FusionOutlineText & Pick<FusionEpisodeOutline, 'wordTarget'>
  outlineItemId: string
  chapterId: string
  scriptDraft: FusionScriptDraft | null
}

export const REVERSE_STAGE_IDS = ['story', 'characters', 'world', 'positioning', 'title', 'audit'] as const
export type FusionReverseStageId = (typeof REVERSE_STAGE_IDS)[number]

/** One step of deriving the opening material from the confirmed outlines. */
export interface FusionReverseStage {
  id: FusionReverseStageId
  status: 'idle' | 'locked' | 'draft' | 'confirmed' | 'stale'
  draft: UnknownRecord | null
  /** What was last written into the project. */
  written?: UnknownRecord
  instruction: string
  updatedAt: string
}

export interface FusionScriptGenerationState {
  status: string
  requestedStart: number
  requestedEnd: number
  completedEpisodes: number[]
  currentEpisode?: number
  failedEpisodes: number[]
  error: string
  updatedAt: string
}

/** With his card in the project, under which he may be renamed. Older boards do not know it. */
export type FusionCharacter = AdaptationCharacter & { characterId?: string }

export const FUSION_ADAPTATION_MODES = ['faithful-adaptation', 'original-fusion'] as const

export interface FusionWorkspaceState {
  version: number
  projectKind: 'novel' | 'short-drama'
  targetEpisodeCount: number
  targetPlatform: string
  dramaMode: 'domestic' | 'overseas'
  selectedReferenceWorkIds: string[]
  stagedSources: FusionSourceSnapshot[]
  continuityLedger: string
  globalInstruction: string
  adaptationMode?: (typeof FUSION_ADAPTATION_MODES)[number]
  adaptationToneProfile?: AdaptationToneProfile | null
  adaptationStageContract: AdaptationStage[]
  adaptationCharacterLedger: FusionCharacter[]
  adaptationRelationshipLedger: AdaptationRelationship[]
  adaptationCharacterMergeLedger?: AdaptationCharacterMerge[]
  /** The names of those whom the author has left out of the adaptation. */
  adaptationOmittedCharacters?: string[]
  adaptationSourceContentHash?: string
  continuitySnapshots: FusionContinuitySnapshot[]
  activeContinuitySnapshot: FusionContinuitySnapshot | null
  adaptationRunId?: string
  scriptGenerationState: FusionScriptGenerationState
  groups: FusionEpisodeGroup[]
  episodes: FusionEpisodeSlot[]
  reverseStages: FusionReverseStage[]
  viewport: { x: number; y: number; zoom: number }
  createdAt: string
  updatedAt: string
}
