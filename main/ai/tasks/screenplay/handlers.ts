import type { AiTaskHandler } from '@shared/ai/handler'
import { screenplayCreateHandler } from './create'
import { screenplayRepairHandler } from './repair'
import { screenplayReviewHandler } from './review'

export const screenplayHandlers: AiTaskHandler[] = [
  screenplayCreateHandler,
  screenplayReviewHandler,
  screenplayRepairHandler,
]
