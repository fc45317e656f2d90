import type { AiTaskHandler } from '@shared/ai/handler'
import { outlineEnhanceHandler } from './enhance'
import { outlineBatchHandler, outlineChainHandler, outlineItemHandler } from './planning'

export const outlineHandlers: AiTaskHandler[] = [
  outlineItemHandler,
  outlineBatchHandler,
  outlineChainHandler,
  outlineEnhanceHandler,
]
