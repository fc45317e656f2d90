import type { WebBackend, WebFamily } from './backend'

export function mediaFamily(_backend: WebBackend): WebFamily {
  return {}
}
