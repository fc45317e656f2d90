import type { WebBackend, WebFamily } from './backend'

export function archivesFamily(_backend: WebBackend): WebFamily {
  return {}
}
