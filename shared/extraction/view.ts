// An extraction run as pages see it, and what they may ask of it.
import type { AssetExtractionContext } from '@shared/ai/tasks/extraction'
import type { Renamed } from '@shared/chapters/source-mark'
import type { AssetExtractionPayload } from './candidates'
import type { AssetExtractionRecord, AssetExtractionType } from './types'

export const ASSET_EXTRACTION_MODES = ['full', 'incremental', 'gap-fill'] as const
export type AssetExtractionMode = (typeof ASSET_EXTRACTION_MODES)[number]

export type AssetExtractionStatus = 'running' | 'paused' | 'completed'

export const ASSET_EXTRACTION_LABELS: Record<AssetExtractionType, string> = {
  characters: '角色',
  scenes: '场景',
  props: '道具',
}

export interface ExtractionChapter {
  id: string
  title: string
  /** Plain text. */
  text: string
}

/** A project has one current run of each type. */
export interface AssetExtractionKey {
  projectId: string
  assetType: AssetExtractionType
}

export interface AssetExtractionInput extends AssetExtractionKey {
  mode: AssetExtractionMode
  /** All chapters of the project, in its order. */
  chapters: readonly ExtractionChapter[]
  /** Those to be read; absent means all. */
  chapterIds?: readonly string[]
  context: AssetExtractionContext
  autoDescriptionMode?: boolean
}

export type AssetExtractionCommand =
  | { operation: 'start'; input: AssetExtractionInput }
  | (AssetExtractionKey &
      (
        | { operation: 'get' | 'pause' }
        | { operation: 'resume'; chapters: readonly ExtractionChapter[]; skips?: boolean; renamed?: Renamed }
        | { operation: 'acknowledge'; runId: string; revision: number }
      ))

export interface AssetExtractionUnit {
  id: string
  kind: 'scan' | 'description'
  title: string
  chapterIds: string[]
  passes: number
  status: 'pending' | 'running' | 'failed' | 'skipped' | 'completed'
  error?: string
}

export interface AssetExtractionView extends AssetExtractionKey {
  id: string
  mode: AssetExtractionMode
  status: AssetExtractionStatus
  /** Rises with every save. Below 0: the run could not be saved, and the view only says so. */
  revision: number
  success: number
  failed: number
  pending: number
  total: number
  description: string
  error?: string
  /** What was found since the last acknowledgement. */
  payload: AssetExtractionPayload
  /** Its props before they were merged. */
  rawPropCount: number
  reviewPending: boolean
  /** When the text was first read. Runs of earlier versions do not know it. */
  startedAt?: string
  /** The chapters that are read to their end. */
  processedChapters: AssetExtractionRecord[]
  /** The run cannot go on without a change of the text. */
  blocked?: boolean
  /** The chapters of the step that failed. A run can go on without them. */
  failedChapters?: number
  autoDescriptionMode?: boolean
  units?: AssetExtractionUnit[]
}

const NAMED_CARDS = 5
/** Of many, the first. */
export const nameSome = (names: readonly string[]) =>
  names.slice(0, NAMED_CARDS).join('、') + (names.length > NAMED_CARDS ? '等' : '')

export const describeKnownCards = (names: readonly string[], label: string) =>
  names.length > 0 ? `认出 ${names.length} 个已有${label}：${nameSome(names)}，没有新内容` : `没有找到新的${label}`
