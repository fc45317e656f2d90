import type { AiTaskHandler } from '../types'

export const reviewHandlers: AiTaskHandler[] = []
