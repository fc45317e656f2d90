/*
 * Finds the CSRF token for a request. The cookie is read anew at each call, and the token kept in
 * this module serves only when the cookie gives none.
 */
import { asText } from '@shared/values'

let cached = ''

export function setWebCsrfToken(token: unknown): void {
  cached = asText(token).trim()
}

function readCookies(): string {
  try {
    return document.cookie
  } catch {
    return ''
  }
}

function decoded(value: string): string {
  try {
    return decodeURIComponent(value)
  } catch {
    return value
  }
}

/** The cookie's token, else the one that an answer brought. */
export function getWebCsrfToken(): string {
  for (const part of readCookies().split(';')) {
    // A value may hold "=" itself, so its pieces are joined again: `vq_csrf_token=ab==` gives
    // `ab==`.
    const [name = '', ...value] = part.split('=')
    const token = name.trim() === 'vq_csrf_token' && decoded(value.join('=').trim())
    if (token) return token
  }
  return cached
}
