import type { AiTaskHandler } from '../types'

export const outlineHandlers: AiTaskHandler[] = []
