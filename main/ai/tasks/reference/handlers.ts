import type { AiTaskHandler } from '@shared/ai/handler'
import { referenceStyleAnalysisHandler, referenceStyleChunkHandler } from './style'

export const referenceHandlers: AiTaskHandler[] = [referenceStyleChunkHandler, referenceStyleAnalysisHandler]
