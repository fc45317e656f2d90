import type { WebBackend, WebFamily } from './backend'
import { askModel } from './prepared-prompt'

export function aiFamily(_backend: WebBackend): WebFamily {
  return { routes: [{ method: 'POST', path: '/ai/generate', handle: askModel }] }
}
