import type { AiTaskHandler } from '@shared/ai/handler'
import { sceneVisualDescriptionHandler } from '@shared/scenes/visual-description-task'
import { characterEnhanceHandler } from './character-enhance'

export const assetHandlers: AiTaskHandler[] = [characterEnhanceHandler, sceneVisualDescriptionHandler]
