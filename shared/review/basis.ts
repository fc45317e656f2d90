// What a review is told about the project, beside the episodes.
import type { DramaMode } from '@shared/projects/types'
import type { ReviewBatchState, ReviewDiagnosticStatus } from './vocabulary'

export interface EmotionBaseline {
  profileId?: string
  primaryEmotion: string
  rewardUnits: string[]
  rhythmPattern: string
  lowPointAllowance: string
  phaseGoal: string
  userNotes: string
}

export interface ReviewBasisCharacter {
  id: string
  name: string
  role: string
  description: string
  voiceProfile: string
  included: boolean
}

export interface ReviewBasisRelationship {
  id: string
  fromCharacterId: string
  fromCharacterName: string
  toCharacterId: string
  toCharacterName: string
  type: string
  description: string
  intensity: number
  included: boolean
}

export interface ReviewBasisDocument {
  key: string
  title: string
  content: string
  included: boolean
}

/** The basis that the author has confirmed for a run. */
export interface ShortDramaReviewContextSnapshot {
  projectOverview: { title: string; genre: string; targetPlatform: string; dramaMode: DramaMode; storyOverview: string }
  emotionBaseline?: EmotionBaseline
  userFocus: string
  protectedCreativeDecisions: string
  characters: ReviewBasisCharacter[]
  relationships: ReviewBasisRelationship[]
  workflowDocuments: ReviewBasisDocument[]
  projectConstraints: ReviewBasisDocument[]
  createdAt: string
  /** The author has written in `PEOPLE_AND_RULES` for this review alone. Older ones do not say. */
  isEdited?: boolean
}

export const PEOPLE_AND_RULES = ['characters', 'relationships', 'projectConstraints'] as const

/** What a light review may know of the latest deep one. Its diagnostics are hints; only approved facts are settled. */
export interface ShortDramaLightReviewBaseline {
  sourceBatchId: string
  sourceCreatedAt: string
  sourceUpdatedAt: string
  sourceState: ReviewBatchState
  coveredChapterIds: string[]
  incompleteCheckIds: string[]
  truncated: boolean
  pendingDiagnostics: {
    id: string
    status: ReviewDiagnosticStatus
    title: string
    rootCause: string
    impact: string
    chapterIds: string[]
    evidence: { chapterId: string; evidence: string }[]
  }[]
  approvedFacts: { proposalId: string; fact: string; type: string; affectedChapterIds: string[] }[]
  approvedChangedFacts: { proposalId: string; before: string; after: string; affectedChapterIds: string[] }[]
}
