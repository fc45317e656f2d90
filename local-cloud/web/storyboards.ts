import type { WebBackend, WebFamily } from './backend'

export function storyboardsFamily(_backend: WebBackend): WebFamily {
  return {}
}
