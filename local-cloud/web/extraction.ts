import type { WebBackend, WebFamily } from './backend'

export function extractionFamily(_backend: WebBackend): WebFamily {
  return {}
}
