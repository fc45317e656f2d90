import type { AssetExtractionType } from '@shared/extraction/types'
import type { AssetExtractionInput, AssetExtractionView, ExtractionChapter } from '@shared/extraction/view'
import type { LongTextJobSummary } from '@shared/long-text-decomposition/records'
import type { TargetedAssetRequest } from '@shared/long-text-decomposition/targeted-asset'
import type { Ref } from 'vue'

export interface ExtractionStartInput extends Pick<AssetExtractionInput, 'mode' | 'chapters' | 'chapterIds'> {
  /** What a gap fill is after. */
  targetedAsset?: TargetedAssetRequest
}

/** The extraction of one asset type in the open project. Its operations fail with a sentence for the user. */
export interface AssetExtractionHandle {
  run: Readonly<Ref<AssetExtractionView | undefined>>
  /** The long-text job behind the view, where there is one. */
  backgroundJob: Readonly<Ref<LongTextJobSummary | undefined>>
  /** The last failure to read the run or to save its candidates; empty when there is none. */
  recoveryError: Readonly<Ref<string>>
  busy: Readonly<Ref<boolean>>
  resumable: Readonly<Ref<boolean>>
  progressText: Readonly<Ref<string>>
  chapters(): Promise<ExtractionChapter[]>
  /** Resolves when the run is under way. `goals` are the kinds to look for; other kinds than the own need a job. */
  start(input: ExtractionStartInput, goals?: readonly AssetExtractionType[]): Promise<void>
  /** With `skips`, without the chapters that the view counts as failed. */
  resume(skips?: boolean): Promise<void>
  pause(): Promise<void>
  /** The review of all that the run has found is finished. Refused while the run is running. */
  acknowledge(runId: string | undefined): Promise<void>
  refresh(): Promise<void>
  /** Shows the background job in the task panel. */
  openTask(): void
}

/** What the way into an extraction needs of a panel's review. "The draft" is that of the open project. */
export interface ExtractionReview {
  /** Folds the view's candidates into the draft, and resolves when that is saved. */
  publish(view: AssetExtractionView): Promise<void>
  /** Resolves when the saved drafts are read. */
  ensureLoaded(): Promise<void>
  /** The review is on show. */
  visible: Readonly<Ref<boolean>>
  /** A draft waits that is not empty. */
  isWaiting: Readonly<Ref<boolean>>
  /** Removes a draft that has nothing in it, and leaves any other. */
  clearEmptyDraft(): Promise<void>
  /** Shows the review of the draft. */
  open(): void
}
