import type { CloudModelEntry } from './types'

const LOCAL_ROUTE = /^(?:dreamina\/|jimeng-local\/|libtv|local:)|libtv-cli/

/** Whether a model or provider id names something that only a local executor serves. */
export function isUnsupportedLocalRoute(id = ''): boolean {
  return LOCAL_ROUTE.test(id.trim().toLowerCase())
}

/** Whether a request of the canvas is one for the author's own Jimeng account. */
export function isJimengLocalModelId(id: string): boolean {
  return /^(?:dreamina|jimeng-local)\//.test(id.trim().toLowerCase())
}

/** The lines that an author may choose. */
export function supportedLines(lines: readonly CloudModelEntry[]): CloudModelEntry[] {
  return lines.filter(({ value, provider }) => !isUnsupportedLocalRoute(value) && !isUnsupportedLocalRoute(provider))
}
