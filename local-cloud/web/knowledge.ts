import type { WebBackend, WebFamily } from './backend'

export function knowledgeFamily(_backend: WebBackend): WebFamily {
  return {}
}
