import type { AiTaskHandler } from '@shared/ai/handler'
import { plotNodeHandler } from './plot-node'
import { referenceStyleAnalysisHandler, referenceStyleChunkHandler } from './style'

export const referenceHandlers: AiTaskHandler[] = [
  plotNodeHandler,
  referenceStyleChunkHandler,
  referenceStyleAnalysisHandler,
]
