import type { AiTaskHandler } from '@shared/ai/handler'
import { episodeOutlineHandler } from './episode-outline'
import { outlineBatchHandler } from './outline-batch'
import { reverseHandler } from './reverse'
import { episodeScriptHandler } from './script'

export const fusionHandlers: AiTaskHandler[] = [
  episodeOutlineHandler,
  outlineBatchHandler,
  episodeScriptHandler,
  reverseHandler,
]
