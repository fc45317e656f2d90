import type { Renamed } from '@shared/chapters/source-mark'
import type { AssetExtractionResult, AssetExtractionStep } from '@shared/extraction/run/types'
import type {
  AssetExtractionInput,
  AssetExtractionKey,
  AssetExtractionView,
  ExtractionChapter,
} from '@shared/extraction/view'
import type { StoredRun } from './checkpoint-state'

/** A state that a command has saved. */
export interface SavedRun extends AssetExtractionKey {
  id: string
  revision: number
  /** The request that stores it. The page's thread only passes it on: with the chapters it has many megabytes. */
  request: Blob
}

export type WorkerCommand =
  | { operation: 'start'; input: Omit<AssetExtractionInput, 'chapters'> }
  | (AssetExtractionKey &
      (
        | { operation: 'evict' | 'get' | 'recover' | 'next' | 'pause' }
        | { operation: 'resume'; skips?: boolean; renamed?: Renamed }
        | { operation: 'hydrate'; run: StoredRun }
        | { operation: 'fail'; message: string; stepId?: string }
        | { operation: 'acknowledge'; runId: string; revision: number }
        | { operation: 'accept'; stepId: string; payload: AssetExtractionResult }
      ))

export interface WorkerRequest {
  command: WorkerCommand
  /** With which a run starts or goes on. The first state of the answer carries them on to the backend. */
  chapters?: readonly ExtractionChapter[]
}

export interface WorkerAnswer {
  /** In order, also when the command has failed after them. */
  saved: SavedRun[]
  view?: AssetExtractionView | null
  step?: AssetExtractionStep | null
  error?: string
}
