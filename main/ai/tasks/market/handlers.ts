import type { AiTaskHandler } from '@shared/ai/handler'
import { marketChapterHandler } from './chapter'
import { marketNovelHandler } from './opening'

export const marketHandlers: AiTaskHandler[] = [marketChapterHandler, marketNovelHandler]
