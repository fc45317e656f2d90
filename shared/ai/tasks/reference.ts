import type { ReferenceStyleMetric, ReferenceWorkAnalysis } from '@shared/knowledge/types'
import type { ReferenceWorkKind } from '@shared/reference-library/contract'
import type { TextResult } from '../writing-results'
import type { ProjectContext, Task } from './common'

/** What one chunk of a work shows. */
export interface ReferenceChunkAnalysis {
  overview: string
  sentenceStyle: string
  dialogueRatio: string
  pacingControl: string
  emotionExpression: string
  plotFunction: string
  hookDesign: string
  informationRelease: string
  characterShift: string
  tensionCurve: string
  styleRules: string[]
}

interface RoutedContext extends ProjectContext {
  sourceTitle?: string
  requestedWorkKind?: ReferenceWorkKind | 'auto'
}

interface ChunkStyleContext extends RoutedContext {
  chunkText: string
  chunkLabel?: string
  /** From 1. */
  chunkIndex?: number
  chunkTotal?: number
  chunkCharacterCount?: number
  chunkMetrics?: readonly ReferenceStyleMetric[]
  chunkKeywords?: readonly string[]
}

interface WorkStyleContext extends RoutedContext {
  sourceExcerpt: string
  analysisSample: string
  /** The chunk analyses as text. */
  chunkSummaries: string
  sourceFileType?: string
  sourceCharacterCount?: number
  sourceChapterCount?: number
  styleMetrics?: readonly ReferenceStyleMetric[]
  topKeywords?: readonly string[]
}

/** The documents that a run saves are filed under the work that is named here. */
interface ReferenceWorkContext extends ProjectContext {
  referenceWorkId?: string
  referenceTitle?: string
  referenceFileName?: string
  referenceGenre?: string
  sourceText: string
}

interface ScriptContractContext extends ReferenceWorkContext, RoutedContext {}

interface ContractContext extends ScriptContractContext {
  sourceFileName?: string
  deconstructionMode?: string
  deconstructionPass?: 'single-pass' | 'chunk-pass' | 'aggregate-pass'
  /** Where a chunk pass stands in the work. */
  batchIndex?: number
  batchCount?: number
  chunkStart?: number
  chunkEnd?: number
  chunkTotal?: number
}

interface PlotNodeContext extends ProjectContext {
  plotGranularity: 'single' | 'ten'
  plotGroupSize?: number
  unitLabel?: string
  referenceWorkId?: string
  sourceTitle?: string
  sourceFileName?: string
  nodeLabel?: string
  chapterTitles?: readonly string[]
  sourceText: string
}

export interface ReferenceTasks {
  'reference-style-chunk': Task<ChunkStyleContext, ReferenceChunkAnalysis>
  'reference-style-analysis': Task<WorkStyleContext, ReferenceWorkAnalysis>
  'reference-deep-analyze': Task<ReferenceWorkContext, TextResult>
  'reference-deconstruct': Task<ContractContext, TextResult>
  'reference-screenplay-deep-analyze': Task<ScriptContractContext, TextResult>
  'style-fingerprint-extract': Task<ReferenceWorkContext & Pick<RoutedContext, 'requestedWorkKind'>, TextResult>
  'reference-plot-deconstruct': Task<PlotNodeContext, { nodeText: string }>
}
