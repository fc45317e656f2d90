import type { AiTaskHandler } from '@shared/ai/handler'
import { characterAppearanceHandler } from '@shared/characters/appearance-task'
import { chapterAnalysisHandler, inspirationPackHandler } from './chapter-ideas'
import { characterCardHandler } from './character-card'
import { storyDeepAuditHandler } from './deep-audit'
import { relationEnhanceHandler } from './relations'
import { worldviewEnhanceHandler, worldviewEntryHandler } from './worldview'

export const storyHandlers: AiTaskHandler[] = [
  worldviewEntryHandler,
  worldviewEnhanceHandler,
  characterCardHandler,
  characterAppearanceHandler,
  relationEnhanceHandler,
  inspirationPackHandler,
  chapterAnalysisHandler,
  storyDeepAuditHandler,
]
