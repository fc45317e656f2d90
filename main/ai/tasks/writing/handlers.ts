import type { AiTaskHandler } from '../types'

export const writingHandlers: AiTaskHandler[] = []
