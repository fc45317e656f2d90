import type { WebBackend, WebFamily } from './backend'

export function shellFamily(_backend: WebBackend): WebFamily {
  return {}
}
