import { ACCESS_KEY_HEADER, ACCESS_KEY_ITEM, PAGE_KEY_HEADER } from '@shared/web-edition/page-proof'

const PAGE_KEY_ITEM = 'vq-web:page-key'
const AUTH_PATHS = '/api/vq-web/auth/'

function read(item: string): string {
  try {
    return localStorage.getItem(item) ?? ''
  } catch {
    return ''
  }
}

/** The key of the sign-in that all tabs of this origin share. */
export function keepPageKey(headers: Headers): void {
  const key = headers.get(PAGE_KEY_HEADER)
  if (!key) return
  try {
    localStorage.setItem(PAGE_KEY_ITEM, key)
  } catch {
    // Without a storage the backend asks for the sign-in again.
  }
}

export function proofHeaders(path: string): Record<string, string> {
  const [pageKey, accessKey] = [read(PAGE_KEY_ITEM), path.startsWith(AUTH_PATHS) && read(ACCESS_KEY_ITEM)]
  return { ...(pageKey && { [PAGE_KEY_HEADER]: pageKey }), ...(accessKey && { [ACCESS_KEY_HEADER]: accessKey }) }
}
