import type { SourceMark } from '@shared/chapters/source-mark'
import type {
  STORYBOARD_DIALOGUE_MODES,
  STORYBOARD_SOURCE_MODES,
  STORYBOARD_STYLES,
  StoryboardChoices,
  StoryboardDuration,
  StoryboardGenreId,
  StoryboardModuleId,
  StoryboardRouteId,
} from './catalog'

export type { StoryboardDuration, StoryboardGenreId, StoryboardModuleId, StoryboardRouteId }

export type StoryboardShotPacing = NonNullable<StoryboardChoices['shotPacing']>

export interface StoryboardCharacterPerformance {
  characterId: string
  performance: string
}

export interface StoryboardCreativeConfig {
  version: 1
  genre: StoryboardGenreId
  modules: readonly StoryboardModuleId[]
  /** Old ids that the modules were migrated from; absent when there are none. */
  legacyModuleAliases?: readonly string[]
  projectTone: string
  characters: readonly StoryboardCharacterPerformance[]
}

export interface StoryboardOptions extends StoryboardChoices {
  sourceMode: (typeof STORYBOARD_SOURCE_MODES)[number]
  dialogueMode: (typeof STORYBOARD_DIALOGUE_MODES)[number]
  style: (typeof STORYBOARD_STYLES)[number]
  duration: StoryboardDuration
  segmentCount: number | 'unlimited'
  /** Martial-arts action enhancement. */
  wuxiEnabled: boolean
  contentReviewEnabled: boolean
  wildCameraEnabled?: boolean
  focusedRoutingEnabled?: boolean
  creative?: StoryboardCreativeConfig
}

export interface StoryboardSegmentRepairScope {
  modules: StoryboardRouteId[]
  useWuxi: boolean
}

export interface StoryboardSegmentPlan extends StoryboardSegmentRepairScope {
  video: number
  title?: string
}

export interface StoryboardDialogueLedgerEntry {
  /** D01, D02 … */
  id: string
  speaker: string
  text: string
  charCount: number
}

/** One video segment as the first stage of the focused route plans it. */
export interface StoryboardFocusedSegment extends StoryboardSegmentPlan {
  title: string
  focus: string
  /** Where in the source it starts. */
  sourceCue: string
  beatBoundary?: string
  dialogueIds?: string[]
  dialogueSpan?: string
  estimatedDialogueChars?: number
}

/** What one request of the second stage writes, and whose references it loads. */
export interface StoryboardFocusedBatchScope extends StoryboardSegmentRepairScope {
  /** From 1. */
  batchIndex: number
  totalBatches: number
  videoNumbers: number[]
  segments: StoryboardFocusedSegment[]
  /** The lines of its segments. */
  dialogueLedger?: StoryboardDialogueLedgerEntry[]
  isFinalBatch: boolean
}

export const STORYBOARD_CHECK_DIMENSIONS = ['structure', 'source', 'continuity', 'emotion', 'modules'] as const
export const STORYBOARD_CHECK_STATUSES = ['checked', 'uncertain', 'not-applicable'] as const
export const STORYBOARD_SOFT_CHECK_PHASES = ['review', 'repair', 'verify'] as const
export const STORYBOARD_SOFT_CHECK_STATUSES = ['running', 'completed', 'incomplete', 'unavailable', 'canceled'] as const

export type StoryboardCheckDimension = (typeof STORYBOARD_CHECK_DIMENSIONS)[number]
export type StoryboardSoftCheckPhase = (typeof STORYBOARD_SOFT_CHECK_PHASES)[number]

export interface StoryboardSoftCheckIssue {
  id: string
  origin: 'static' | 'model'
  category: string
  /** Segment and shot number, such as 03-07. */
  shotIds: string[]
  outputQuote: string
  sourceQuote?: string
  message: string
  suggestion: string
  confidence: 'high' | 'medium' | 'estimate'
}

export interface StoryboardSoftCheckEntry {
  id: StoryboardCheckDimension
  status: (typeof STORYBOARD_CHECK_STATUSES)[number]
  summary: string
}

export interface StoryboardReviewerRoute {
  phase: StoryboardSoftCheckPhase
  modelKey: string
  modelName?: string
  modelProtocol?: string
  runId?: string
}

/** The record of an independent model review of a saved storyboard. */
export interface StoryboardSoftCheckReport {
  version: 1
  status: (typeof STORYBOARD_SOFT_CHECK_STATUSES)[number]
  checkedAt: string
  /** Of the episode's text. The earlier studio of a teammate compares it, and would have the storyboard checked anew. */
  sourceHash: string
  sourceMark?: SourceMark
  outputHash: string
  modelKey: string
  requestedModelKey?: string
  phase?: StoryboardSoftCheckPhase
  elapsedMs?: number
  reviewerRoutes?: StoryboardReviewerRoute[]
  reviewerRunIds: string[]
  checks: StoryboardSoftCheckEntry[]
  issues: StoryboardSoftCheckIssue[]
  initialIssueCount: number
  repair: { attempted: boolean; applied: boolean; note: string }
  /** The storyboard and its issues before a repair. */
  originalOutput?: string
  initialIssues?: StoryboardSoftCheckIssue[]
  /** The `outputHash` that the last repair left. With another one, the author has worked on the text since. */
  repairedHash?: string
  error?: string
}
