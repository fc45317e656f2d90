import type { AiTaskHandler } from '@shared/ai/handler'
import { directorScriptHandler } from './director-script'
import { storyboardEmotionHandler } from './emotion'
import { scriptSplitHandler } from './split/handler'

export const storyboardHandlers: AiTaskHandler[] = [scriptSplitHandler, directorScriptHandler, storyboardEmotionHandler]
