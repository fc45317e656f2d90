import type { AiTaskHandler } from '@shared/ai/handler'
import { globalAssistantHandler } from './chat'
import { globalAssistantProposalHandler } from './proposal'

export const globalAssistantHandlers: AiTaskHandler[] = [globalAssistantHandler, globalAssistantProposalHandler]
