import type { AiTaskHandler } from '@shared/ai/handler'
import { plotNodeHandler } from './plot-node'

export const referenceHandlers: AiTaskHandler[] = [plotNodeHandler]
