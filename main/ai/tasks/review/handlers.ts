import type { AiTaskHandler } from '@shared/ai/handler'
import { shortDramaAuditHandler } from './short-drama-audit'
import { shortDramaRepairHandler } from './short-drama-repair'

export const reviewHandlers: AiTaskHandler[] = [shortDramaAuditHandler, shortDramaRepairHandler]
