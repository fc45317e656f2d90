import type { AssetExtractionResult, AssetExtractionRun, AssetExtractionStep } from '@shared/extraction/run/types'
import type {
  AssetExtractionInput,
  AssetExtractionKey,
  AssetExtractionView,
  ExtractionChapter,
} from '@shared/extraction/view'

/** A run as it was saved. Its chapters, the bulk of it, come with the first save that has them only. */
export type RunSnapshot = Omit<AssetExtractionRun, 'chapters'> & Partial<Pick<AssetExtractionRun, 'chapters'>>

/** A state that a command has saved. */
export interface SavedRun extends AssetExtractionKey {
  id: string
  revision: number
  /** The snapshot in JSON: of a long novel that is many megabytes, and no text of that size passes the page's thread. */
  json: Blob
}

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
  /** The first state of the answer is to carry the chapters. */
  includeChapters?: boolean
}

export interface WorkerAnswer {
  /** In order, also when the command has failed after them. */
  saved: SavedRun[]
  view?: AssetExtractionView | null
  step?: AssetExtractionStep | null
  error?: string
}
