// The stored form of a run.
import type { AssetExtractionStepContext, ExtractionTasks } from '@shared/ai/tasks/extraction'
import type { SceneVisualDescriptionContext } from '@shared/ai/tasks/scenes'
import type {
  AssetExtractionPayload,
  CharacterExtractionResult,
  ExtractedCharacter,
  ExtractedScene,
  ExtractedSceneFamily,
  PropExtractionResult,
  SceneExtractionResult,
} from '../candidates'
import type { AssetExtractionRecord, AssetExtractionType } from '../types'
import type { AssetExtractionInput, AssetExtractionStatus } from '../view'

export interface CharacterChunkSegment {
  chapterId: string
  chapterTitle: string
  text: string
  sourceStart: number
  sourceEnd: number
  record: AssetExtractionRecord
}

export interface CharacterExtractionChunk {
  index: number
  text: string
  chapterIds: string[]
  chapterTitles: string[]
  records: AssetExtractionRecord[]
  segments: CharacterChunkSegment[]
}

export interface AssetExtractionProfileBatch {
  characters?: ExtractedCharacter[]
  scenes?: ExtractedScene[]
  families?: ExtractedSceneFamily[]
  splitDepth?: number
  /** What an earlier version wrote for a split depth of 1. */
  splitAttempted?: boolean
}

/** What a step of any task may answer. */
export type AssetExtractionResult = Partial<
  CharacterExtractionResult & SceneExtractionResult & PropExtractionResult & { visualDescription: string }
>

export interface AssetExtractionChunk {
  id: string
  text: string
  /** Two windows of one chapter name it twice. */
  chapterIds: string[]
  characterChunk?: CharacterExtractionChunk
  /** How often the text was halved. */
  depth: number
  done: boolean
  /** The results that were kept, the oldest first. */
  passes: Partial<AssetExtractionPayload>[]
  /** Prop chunks have none. A finished chunk is in "profile", where its passes are merged. */
  phase?: 'roster' | 'profile' | 'coverage-audit'
  profileBatches?: AssetExtractionProfileBatch[]
  profileBatchIndex?: number
  /** As they were at the last acknowledgement. */
  reviewedPasses?: number
  reviewedComplete?: boolean
  /** Set aside after its props failed the checks too often. */
  propDeferred?: boolean
  propFailures?: number
  propError?: string
  /** The model refused it: it is done with here, and its chapters stay unread for the next run. */
  skipped?: boolean
}

/** A scene description to be written. Only runs of an earlier version have any. */
export interface AssetExtractionVisual {
  /** The scene's identity key. */
  id: string
  scene: ExtractedScene
  done: boolean
  description?: string
  reviewedDescription?: string
}

export interface AssetExtractionRun extends AssetExtractionInput {
  id: string
  /** Runs of earlier versions lack it. */
  startedAt?: string
  chunks: AssetExtractionChunk[]
  visuals: AssetExtractionVisual[]
  status: AssetExtractionStatus
  revision: number
  description: string
  error?: string
  activeStep?: string
  failedStep?: string
  blocked?: boolean
  reviewedRevision?: number
}

export type AssetExtractionStep = { id: string } & (
  | { task: keyof ExtractionTasks; context: AssetExtractionStepContext }
  | { task: 'scene-visual-description'; context: SceneVisualDescriptionContext }
)

export interface AssetExtractionPersistence {
  /** The newest run. The engine changes it in place, so after a failed write it must be read anew. */
  read(projectId: string, assetType: AssetExtractionType): AssetExtractionRun | undefined
  write(run: AssetExtractionRun): void
}
