import type { WebBackend, WebFamily } from './backend'

export function aiFamily(_backend: WebBackend): WebFamily {
  return {}
}
