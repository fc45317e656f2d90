import type { WebBackend, WebFamily } from './backend'
import { canvasRoutes } from './canvas'
import { storyboardRoutes } from './storyboard-tasks'

export function storyboardsFamily(backend: WebBackend): WebFamily {
  return { routes: [...storyboardRoutes(backend), ...canvasRoutes(backend)] }
}
