import type { AiTaskHandler } from '@shared/ai/handler'
import { referenceDeconstructHandler } from './deconstruct'
import { referenceDeepAnalyzeHandler } from './deep-analyze'
import { plotNodeHandler } from './plot-node'
import { referenceScreenplayDeepAnalyzeHandler } from './screenplay-deep-analyze'
import { referenceStyleAnalysisHandler, referenceStyleChunkHandler } from './style'
import { styleFingerprintHandler } from './style-fingerprint'

export const referenceHandlers: AiTaskHandler[] = [
  plotNodeHandler,
  styleFingerprintHandler,
  referenceStyleChunkHandler,
  referenceStyleAnalysisHandler,
  referenceDeepAnalyzeHandler,
  referenceDeconstructHandler,
  referenceScreenplayDeepAnalyzeHandler,
]
