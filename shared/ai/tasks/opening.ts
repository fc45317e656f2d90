import type { OpeningStageDraft } from '@shared/opening/stage-draft'
import type { StoryOpeningResult } from '@shared/opening/types'
import type { ProjectContext, StoryContext, Task, VolumeFields, WorkspaceExcerpts } from './common'

export interface OpeningContext
  extends ProjectContext,
    StoryContext,
    VolumeFields,
    WorkspaceExcerpts<'outlineVolumes' | 'chapters'> {
  projectPremise?: string
  projectPhase?: string
  flowType?: ProjectContext['projectNovelLength'] | 'short-drama'
  openingExecutionMode?: string
  referenceSelectionMode?: 'manual' | 'none'
  requestedDocuments?: readonly string[]
  dramaAudience?: string
  dramaTone?: string
  dramaEnding?: string
  dramaEpisodeCount?: string | number
  dramaPlatform?: string
  dramaEpisodeDuration?: string
  dramaProductionScale?: string
  stageId?: string
  stageLabel?: string
  userFeedback?: string
  lockedStages?: readonly object[]
  currentDraft?: object | null
  feedbackHistory?: readonly object[]
  allowManualEpisodeOutlineImport?: boolean
}

/** The kinds that answer all of an opening at once. */
export type WholeOpeningKind = `${'story' | 'short-drama'}-opening${'' | '-finalize'}`

export interface OpeningTasks extends Record<WholeOpeningKind, Task<OpeningContext, StoryOpeningResult>> {
  'story-opening-stage': Task<OpeningContext, OpeningStageDraft>
  'short-drama-opening-stage': Task<OpeningContext, OpeningStageDraft>
}
