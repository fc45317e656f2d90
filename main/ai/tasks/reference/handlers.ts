import type { AiTaskHandler } from '@shared/ai/handler'
import { plotNodeHandler } from './plot-node'
import { referenceStyleAnalysisHandler, referenceStyleChunkHandler } from './style'
import { styleFingerprintHandler } from './style-fingerprint'

export const referenceHandlers: AiTaskHandler[] = [
  plotNodeHandler,
  styleFingerprintHandler,
  referenceStyleChunkHandler,
  referenceStyleAnalysisHandler,
]
