import type {
  ReviewBasisCharacter,
  ReviewBasisDocument,
  ReviewBasisRelationship,
  ShortDramaLightReviewBaseline,
  ShortDramaReviewContextSnapshot,
} from '@shared/review/basis'
import type { RangeSpecialty } from '@shared/review/checks'
import type {
  CardInspiration,
  CreativeProposalContent,
  RangeReview,
  RangeReviewResult,
  ShortDramaReviewResult,
} from '@shared/review/results'
import type { ShortDramaReviewDiagnostic, ShortDramaReviewFinding } from '@shared/review/types'
import type { ReviewMode, ReviewScope } from '@shared/review/vocabulary'
import type { ReasoningEffort } from '../generation'
import type { ChapterFields, Excerpts, ProjectContext, Task } from './common'
import type { DialogueEvidence } from './screenplay'

export interface ScopeChapter {
  chapterId: string
  title: string
  summary: string
  /** Plain text; for a synthesis, the quotations that the chunks' reviews have cited. */
  content: string
}

interface ReviewContext extends ProjectContext {
  reviewScope?: ReviewScope
  reviewMode?: ReviewMode
  reviewContextSnapshot?: ShortDramaReviewContextSnapshot
  reviewReasoningEffort?: ReasoningEffort
  /** Set after replies that held nothing but reasoning. */
  reviewRecovery?: { reason: 'empty-final-output'; attempt: number }
  /** "legacy": no schema is asked of the provider. */
  reviewOutputFormat?: 'legacy'
}

export interface EpisodeReviewContext extends ReviewContext, ChapterFields {
  /** The frozen plain text. */
  draftText: string
  targetPlatform?: string
  targetWordCount?: number | string
  dialogueLocalEvidence?: DialogueEvidence
  workflowDocuments?: Excerpts<ReviewBasisDocument>
  projectConstraints?: Excerpts<ReviewBasisDocument>
  characters?: Excerpts<ReviewBasisCharacter>
  characterRelationships?: Excerpts<ReviewBasisRelationship>
  /** Only their number is read. */
  scopeChapters?: Excerpts<ScopeChapter>
  globalReview?: RangeReview | null
  /** The result of the channel before this one. */
  storyReview?: ShortDramaReviewResult | null
  lightReviewBaselineStatus?: 'available' | 'missing'
  lightReviewBaseline?: ShortDramaLightReviewBaseline | null
  previousEpisodeHandoff?: (Omit<ScopeChapter, 'content'> & { endingText: string }) | null
  nextEpisodeBoundary?: Omit<ScopeChapter, 'content'> | null
  outlineAdherenceMode?: 'strict'
}

interface WholeEpisodeReviewContext extends EpisodeReviewContext {
  singleFindingRerun?: { finding: ShortDramaReviewFinding; userInstruction?: string }
}

export interface RangeReviewContext extends ReviewContext, Pick<ChapterFields, 'workForm'> {
  scopeChapters: readonly ScopeChapter[]
  /** Makes the request a synthesis: what this specialty has found in each chunk of a long range. */
  chunkReviews?: readonly RangeReview[]
}

interface CardInspirationContext extends ReviewContext {
  sourceText: string
  currentSuggestion?: string
  surroundingText?: string
  userInstruction?: string
}

interface DiagnosticConversionContext extends ReviewContext {
  diagnostic: ShortDramaReviewDiagnostic
  chapterTitle: string
  draftText: string
  authorizedFacts?: string
  approvedProposal?: CreativeProposalContent | null
  currentPlannedEdit?: CreativeProposalContent['plannedEdits'][number] | null
  siblingChapterPlans?: CreativeProposalContent['plannedEdits']
  factsAuthorizedForCurrentChapter?: CreativeProposalContent['newFacts']
  changedFactsAuthorizedForCurrentChapter?: CreativeProposalContent['changedExistingFacts']
  factsForbiddenInCurrentChapter?: readonly CreativeProposalContent['newFacts' | 'changedExistingFacts'][number][]
}

interface CreativeProposalContext extends ReviewContext {
  diagnostic: ShortDramaReviewDiagnostic
  scopeChapters: readonly ScopeChapter[]
  userInstruction?: string
}

type EpisodeChannel = Task<EpisodeReviewContext, ShortDramaReviewResult>
type RangeTask = Task<RangeReviewContext, RangeReviewResult>

export interface ReviewTasks extends Record<RangeSpecialty['task'], RangeTask> {
  'short-drama-review': Task<WholeEpisodeReviewContext, ShortDramaReviewResult>
  'short-drama-review-story': EpisodeChannel
  'short-drama-review-language': EpisodeChannel
  'short-drama-review-filmability': EpisodeChannel
  'short-drama-review-global': RangeTask
  /** A reply that does not confirm still succeeds, with `ready` false. */
  'short-drama-review-cache-warmup': Task<RangeReviewContext, { ready: boolean }>
  'short-drama-review-card-inspiration': Task<CardInspirationContext, { suggestion: CardInspiration }>
  'short-drama-review-diagnostic-conversion': Task<DiagnosticConversionContext, ShortDramaReviewResult>
  'short-drama-review-creative-proposal': Task<CreativeProposalContext, { proposal: CreativeProposalContent }>
}
