import type { AiTaskHandler } from '@shared/ai/handler'
import { projectBootstrapHandler } from './project-bootstrap'
import { spiralExpandHandler, spiralSeedHandler, spiralValidateHandler } from './spiral'

export const bootstrapHandlers: AiTaskHandler[] = [
  projectBootstrapHandler,
  spiralSeedHandler,
  spiralExpandHandler,
  spiralValidateHandler,
]
