import type { AiTaskHandler } from '../types'

export const openingHandlers: AiTaskHandler[] = []
