import { decodedPath, hasControlCharacter } from '../transport/paths'

/** Stands in where the page has no origin; nothing is ever sent there. */
const NO_ORIGIN = 'https://canvas.invalid'

function pageOrigin(): string | undefined {
  const origin = globalThis.location?.origin
  return origin && origin !== 'null' ? origin : undefined
}

/** The path and query of an address of this origin, or nothing. */
export function safeCanvasLaunchPath(value: unknown): string | undefined {
  const text = typeof value === 'string' ? value.trim() : ''
  if (!text || text.startsWith('//') || text.includes('\\') || hasControlCharacter(text)) return undefined
  const ownOrigin = pageOrigin()
  if (!text.startsWith('/') && !(ownOrigin && /^https?:\/\//i.test(text))) return undefined
  const origin = ownOrigin ?? NO_ORIGIN
  if (!URL.canParse(text, origin)) return undefined
  const url = new URL(text, origin)
  if (url.origin !== origin || url.username || url.password) return undefined
  const decoded = decodedPath(url.pathname)
  return decoded === undefined || decoded.startsWith('//') ? undefined : url.pathname + url.search
}
