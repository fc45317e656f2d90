import type { AiTaskHandler } from '@shared/ai/handler'
import { directorScriptHandler } from './director-script'
import { storyboardEmotionHandler } from './emotion'

export const storyboardHandlers: AiTaskHandler[] = [directorScriptHandler, storyboardEmotionHandler]
