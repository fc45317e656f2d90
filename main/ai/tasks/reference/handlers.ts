import type { AiTaskHandler } from '@shared/ai/handler'
import { referenceDeconstructHandler } from './deconstruct'
import { referenceDeepAnalyzeHandler } from './deep-analyze'
import { referenceScreenplayDeepAnalyzeHandler } from './screenplay-deep-analyze'
import { referenceStyleAnalysisHandler, referenceStyleChunkHandler } from './style'

export const referenceHandlers: AiTaskHandler[] = [
  referenceStyleChunkHandler,
  referenceStyleAnalysisHandler,
  referenceDeepAnalyzeHandler,
  referenceDeconstructHandler,
  referenceScreenplayDeepAnalyzeHandler,
]
