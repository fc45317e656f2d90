import type { AssetExtractionResult, AssetExtractionRun, AssetExtractionStep } from '@shared/extraction/run/types'
import type {
  AssetExtractionInput,
  AssetExtractionKey,
  AssetExtractionView,
  ExtractionChapter,
} from '@shared/extraction/view'

/** A run as it was saved. Its chapters, the bulk of it, come with the first save that has them only. */
export type RunSnapshot = Omit<AssetExtractionRun, 'chapters'> & Partial<Pick<AssetExtractionRun, 'chapters'>>

export type WorkerCommand =
  | { operation: 'start'; input: AssetExtractionInput }
  | (AssetExtractionKey &
      (
        | { operation: 'evict' | 'get' | 'recover' | 'next' | 'pause' }
        | { operation: 'hydrate'; run: RunSnapshot }
        | { operation: 'resume'; chapters?: readonly ExtractionChapter[] }
        | { operation: 'fail'; message: string; stepId?: string }
        | { operation: 'acknowledge'; runId: string; revision: number }
        | { operation: 'accept'; stepId: string; payload: AssetExtractionResult }
      ))

export interface WorkerRequest {
  command: WorkerCommand
  /** The first snapshot of the answer is to carry the chapters. */
  includeChapters?: boolean
}

export interface WorkerAnswer {
  /** Every state that the command has saved, in order, also when it has failed after that. */
  snapshots: RunSnapshot[]
  view?: AssetExtractionView | null
  step?: AssetExtractionStep | null
  error?: string
}
