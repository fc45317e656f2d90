import type { AiTaskHandler } from '@shared/ai/handler'
import { characterExtractionHandler } from '@shared/extraction/tasks/character-task'
import { propExtractionHandler } from '@shared/extraction/tasks/prop-task'
import { sceneExtractionHandler } from '@shared/extraction/tasks/scene-task'
import { sceneVisualDescriptionHandler } from '@shared/scenes/visual-description-task'
import { characterEnhanceHandler } from './character-enhance'

export const assetHandlers: AiTaskHandler[] = [
  characterEnhanceHandler,
  sceneVisualDescriptionHandler,
  characterExtractionHandler,
  sceneExtractionHandler,
  propExtractionHandler,
]
