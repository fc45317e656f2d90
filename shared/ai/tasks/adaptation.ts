// Taking a novel apart for its adaptation: lead, stages, tone, plot cards and characters.
import type { AdaptationDraft } from '@shared/adaptation/draft-compiler'
import type { AdaptationPlotCard, AdaptationRun, AdaptationStage } from '@shared/adaptation/run-types'
import type { ProjectContext, Task } from './common'

interface SourceContext extends ProjectContext {
  sourceTitle?: string
  /** Chapters of the novel or, for a synthesis, what the passes over its pieces have found. */
  sourceText?: string
  chapterManifest?: readonly object[]
}

interface PassContext extends SourceContext, Partial<Pick<AdaptationRun, 'leadSelection'>> {
  adaptationChunkPass?: boolean
  /** From 1. */
  adaptationChunkIndex?: number
  adaptationChunkTotal?: number
  adaptationSynthesis?: boolean
}

type BookMemory = Partial<Pick<AdaptationRun, 'toneProfile' | 'bookUnderstanding'>>

interface StageMapContext extends PassContext {
  targetEpisodeCount?: number
  /** The only stage that is wanted. */
  focusStage?: AdaptationStage
  /** All of them, where only one is wanted. */
  stages?: readonly AdaptationStage[]
}

interface ToneContext extends PassContext {
  stages?: readonly AdaptationStage[]
}

interface PlotCardsContext extends PassContext, BookMemory {
  focusStage?: AdaptationStage
  /** The only card that is wanted. */
  focusCard?: AdaptationPlotCard
  /** The chapters to fill, when the pass is for gaps only. */
  coverageGaps?: readonly { start: number; end: number }[]
}

interface CharacterBibleContext extends PassContext, BookMemory, Partial<Pick<AdaptationRun, 'stages'>> {
  cards?: readonly object[]
  characterCandidates?: readonly string[]
  /** The source text is made from the confirmed cards. */
  adaptationAssetSynthesis?: boolean
}

export interface AdaptationTasks {
  'adaptation-lead-identify': Task<SourceContext, AdaptationDraft>
  'adaptation-stage-map': Task<StageMapContext, AdaptationDraft>
  'adaptation-tone-profile': Task<ToneContext, AdaptationDraft>
  'adaptation-plot-cards': Task<PlotCardsContext, AdaptationDraft>
  'adaptation-character-bible': Task<CharacterBibleContext, AdaptationDraft>
}
