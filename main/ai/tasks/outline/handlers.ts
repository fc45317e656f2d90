import type { AiTaskHandler } from '@shared/ai/handler'
import { outlineEnhanceHandler } from './enhance'
import { planUpdateHandler } from './plan-update'
import { outlineBatchHandler, outlineChainHandler, outlineItemHandler } from './planning'

export const outlineHandlers: AiTaskHandler[] = [
  outlineItemHandler,
  outlineBatchHandler,
  outlineChainHandler,
  outlineEnhanceHandler,
  planUpdateHandler,
]
