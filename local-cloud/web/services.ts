import type { WebBackend, WebFamily } from './backend'

export function servicesFamily(_backend: WebBackend): WebFamily {
  return {}
}
