// What a page may send with a script split. The host reads each value as unknown and checks it again.
import type { StoryboardContinuityInput } from '@shared/chapters/types'
import type { AssetKind } from '@shared/episodes/types'
import type { StoryboardOptionsContext } from './options'
import type { StoryboardCharacterContext } from './source-context'
import type { ScriptSplitExecutionProfile, ScriptSplitPhase } from './split-profiles'
import type {
  StoryboardFocusedBatchScope,
  StoryboardSegmentRepairScope,
  StoryboardSoftCheckIssue,
  StoryboardSoftCheckPhase,
} from './types'

/** That an author may send along, and that the coding agent takes. */
export const MAX_SCRIPT_SPLIT_ASSET_IMAGES = 10

export interface ScriptSplitProjectScene {
  id: string
  name: string
  assetCode?: string
  identityKey?: string
  familyName?: string
  familyRole?: string
  stateLabel?: string
  isBaseState?: boolean
  episodeCandidate?: boolean
}

interface StoryboardSegmentRepairTarget {
  videoNumber: number
  currentSegmentMarkdown: string
  segmentIssues: StoryboardSoftCheckIssue[]
  userInstruction: string
}

export interface EpisodeAssetEntry {
  kind: AssetKind
  name: string
  /** Of a person who is also called otherwise, or has more than one look. */
  aliases?: string[]
  /** A storyboard that was made before still calls her so. */
  formerNames?: string[]
  looks?: string[]
  /** What the author says of them, such as 短发西装：第9集起，剪了短发. */
  lookNotes?: string[]
  /** Whom the text calls 我. */
  isNarrator?: boolean
}

/** The same in every request of a run. */
interface ScriptSplitSourceContext extends StoryboardOptionsContext {
  scriptSplitUserPrompt?: string
  scriptSplitStoryboardContinuity?: StoryboardContinuityInput
  /** Of the project, where the author has left the medium to it. */
  scriptSplitVisualStyle?: string
  scriptSplitCharacterContext?: StoryboardCharacterContext
  /** Its characters are the only ones that the character context may name. */
  scriptSplitEpisodeAssets?: EpisodeAssetEntry[]
  scriptSplitProjectNames?: { characters: string[]; scenes: string[] }
  scriptSplitProjectScenes?: ScriptSplitProjectScene[]
  /** The assets whose images go with the request, and by asset key the positions of those images. */
  scriptSplitAssetKeys?: string[]
  scriptSplitAssetImageIndexes?: Record<string, number[]>
}

export interface ScriptSplitPhaseContext {
  scriptSplitMode?: 'skill-native' | 'skill-staged'
  scriptSplitExecutionProfile?: ScriptSplitExecutionProfile
  scriptSplitPhase?: ScriptSplitPhase
  scriptSplitAttempt?: number

  // Continuations
  scriptSplitPriorOutput?: string
  /** B01, B02 … or SL01 … */
  scriptSplitCompletedUnitIds?: string[]
  scriptSplitFenweiBatchNumber?: number
  scriptSplitFenweiNextSegment?: number
  scriptSplitFineStoryboardBatchNumber?: number
  scriptSplitFineStoryboardNextUnit?: number
  scriptSplitShotlistBatchNumber?: number
  scriptSplitShotlistNextUnit?: number

  // The focused route
  scriptSplitPlanValidationFeedback?: string
  scriptSplitFocusedBatchScope?: StoryboardFocusedBatchScope
  scriptSplitFocusedPlanMarkdown?: string
  scriptSplitFocusedCompletedDigest?: string
  /** Also sent with a segment repair. */
  scriptSplitFocusedPreviousTail?: string

  // Soft checks
  scriptSplitSoftCheckPhase?: StoryboardSoftCheckPhase
  scriptSplitSoftCheckOutput?: string
  scriptSplitSoftCheckIssues?: StoryboardSoftCheckIssue[]
  scriptSplitSoftCheckTimeoutMs?: number
  scriptSplitSoftCheckWindowed?: boolean

  // Segment repairs
  scriptSplitSegmentRepairScope?: StoryboardSegmentRepairScope
  scriptSplitSegmentRepairTarget?: StoryboardSegmentRepairTarget
  scriptSplitSegmentNextHead?: string
}

export type ScriptSplitContext = ScriptSplitSourceContext & ScriptSplitPhaseContext
