import type { AskToContinue } from '@renderer/ai/kept-run'
import type { ChapterParallelDocument } from '@shared/chapters/types'
import type { ProjectRecord } from '@shared/projects/types'
import type { StoryboardOptions, StoryboardSoftCheckIssue } from '@shared/storyboard/types'
import type { AskToUse } from './soft-check-repairs'

export interface ScriptSplitRunOptions {
  /** By default the open one. */
  project?: ProjectRecord
  batchId?: string
  /** Ends the run also while it is still being prepared and has no task that could be canceled. */
  signal?: AbortSignal
  onError?: (error: unknown) => void
  /** The preparation is over; from here on the run shows in the dock. */
  onStart?: () => void
  userPrompt?: string
  /** Of an automatic storyboard; by default those of `softCheckDocument`, or the dialog's. */
  storyboardOptions?: StoryboardOptions
  storyboardAutoSoftCheckEnabled?: boolean
  /** Checks this storyboard again instead of making one. */
  softCheckDocument?: ChapterParallelDocument
  /** With `softCheckDocument`: repairs only this finding of its report. */
  repairIssue?: StoryboardSoftCheckIssue
  /** With `softCheckDocument`: makes this video segment anew. */
  repairSegmentVideo?: number
  /** With `repairSegmentVideo`. */
  askToUse?: AskToUse
  /** The documents as they were when the author ordered a run that begins later. What has changed since is kept. */
  orderedDocuments?: readonly ChapterParallelDocument[]
  askToContinue?: AskToContinue
  resumeFineStoryboardDocument?: ChapterParallelDocument
  /** The words with which the author asked the assistant for the continuation. */
  userContinuationPrompt?: string
  /** Split instead of the episode's own text. */
  sourceTextOverride?: string
}
