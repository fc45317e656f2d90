import type { AiTaskHandler } from '@shared/ai/handler'
import { characterBibleHandler } from './character-bible'
import { leadHandler } from './lead'
import { plotCardsHandler } from './plot-cards'
import { stageMapHandler } from './stage-map'
import { toneHandler } from './tone'

export const adaptationHandlers: AiTaskHandler[] = [
  leadHandler,
  stageMapHandler,
  toneHandler,
  plotCardsHandler,
  characterBibleHandler,
]
