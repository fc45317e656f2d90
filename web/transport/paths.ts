import { VqWebHttpError } from './http-error'

// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what it looks for.
const CONTROL = /[\u0000-\u001f\u007f]/

export const hasControlCharacter = (text: string) => CONTROL.test(text)

/** Names another origin, or would be read as another path than it looks. */
export function isForeign(path: string): boolean {
  return !path.startsWith('/') || path.startsWith('//') || path.includes('://') || isObscure(path)
}

const isObscure = (path: string) => path.includes('\\') || CONTROL.test(path)

/**
 * The part before query and fragment, decoded until nothing changes, at most five times. Nothing for a path that cannot
 * be decoded, or that then climbs out of its folder.
 */
export function decodedPath(path: string): string | undefined {
  let text = path.split(/[?#]/, 1)[0] ?? ''
  try {
    for (let pass = 0; pass < 5; pass++) {
      const decoded = decodeURIComponent(text)
      if (decoded === text) break
      text = decoded
    }
  } catch {
    return undefined
  }
  return isObscure(text) || text.split('/').includes('..') ? undefined : text
}

const isApi = (path: string) => /^\/api\/[^/]/.test(path)

/** Throws unless the path is one of the backend's own interface. */
export function validateApiPath(path: unknown): asserts path is string {
  const decoded = typeof path === 'string' && !isForeign(path) && isApi(path) ? decodedPath(path) : undefined
  if (decoded === undefined || !isApi(decoded))
    throw new VqWebHttpError('Invalid same-origin API path', { code: 'INVALID_API_PATH' })
}
