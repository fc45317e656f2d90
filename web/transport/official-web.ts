// The maker's official site. There the page has no sign-in of its own: it follows the site's.
import type { PublicSession } from '@shared/cloud/types'
import { asRecord } from '@shared/values'
import { sessionOf } from '../core/results'
import { vqWebFetchJson } from './fetch-json'
import { isOfficialWeb, officialWebOrigin } from './official-origin'
import { hasControlCharacter } from './paths'

const LOGIN_ATTEMPT_KEY = 'vq-web:login-attempt'
const LOGIN_ATTEMPT_PAUSE_MS = 30_000
const SESSION_SYNC_TIMEOUT_MS = 8000
const ESCAPE = /%[0-9a-f]{2}/i

/** Whether the login page may send the reader back to this path. */
export function safePath(path: string): boolean {
  const origin = officialWebOrigin()
  let text = path
  try {
    for (let pass = 0; pass < 5; pass++) {
      if (!text.startsWith('/') || text.startsWith('//') || text.includes('\\') || hasControlCharacter(text))
        return false
      const target = new URL(text, origin)
      if (target.origin !== origin || target.pathname.startsWith('//')) return false
      if (!ESCAPE.test(text)) return true
      text = decodeURIComponent(text)
    }
  } catch {
    // It cannot be decoded, or is no address.
  }
  return false
}

type Place = Pick<Location, 'origin' | 'pathname' | 'search' | 'hash'>

export function officialLoginUrl(place: Place, locale: string): string {
  const [, segment = ''] = place.pathname.split('/')
  const language = ['en', 'zh'].includes(segment) ? segment : /^en(?:-|$)/i.test(locale) ? 'en' : 'zh'
  const address = new URL(`/${language}/login`, officialWebOrigin())
  if (isOfficialWeb(place) && safePath(place.pathname))
    address.searchParams.set('callbackUrl', place.pathname + place.search + place.hash)
  return address.href
}

export function currentOfficialLoginUrl(): string {
  const chosen = /(?:^|;)\s*NEXT_LOCALE=(en|zh)\s*(?:;|$)/.exec(document.cookie)?.[1]
  return officialLoginUrl(location, chosen ?? document.documentElement.lang)
}

/** At most once in 30 seconds per tab, so that a login which fails cannot send the page round in circles. */
export function replaceWithOfficialLogin(address: string): void {
  try {
    const last = Number(sessionStorage.getItem(LOGIN_ATTEMPT_KEY))
    if (Date.now() - last < LOGIN_ATTEMPT_PAUSE_MS) return
    sessionStorage.setItem(LOGIN_ATTEMPT_KEY, String(Date.now()))
    location.replace(address)
  } catch {
    // Without the mark nothing would end the circle.
  }
}

export function clearOfficialLoginAttempt(): void {
  try {
    sessionStorage.removeItem(LOGIN_ATTEMPT_KEY)
  } catch {
    // Then there is no mark either.
  }
}

/** Takes the site's sign-in over. False: nobody is signed in there. */
export async function syncOfficialSession(): Promise<boolean> {
  if (!isOfficialWeb()) return false
  try {
    const response = await fetch('/api/portal/auth/session-sync', {
      method: 'POST',
      credentials: 'same-origin',
      redirect: 'error',
      headers: { 'Content-Type': 'application/json' },
      body: '{}',
      signal: AbortSignal.timeout(SESSION_SYNC_TIMEOUT_MS),
    })
    if (response.status === 401) return false
    if (response.ok && asRecord(await response.json()).success === true) return true
  } catch (cause) {
    throw new Error('官网会话同步失败', { cause })
  }
  throw new Error('官网会话同步失败')
}

export async function readOfficialSession(): Promise<PublicSession | null> {
  const answer = await vqWebFetchJson('/api/vq-web/auth/session?refresh=1')
  if (!answer.ok) {
    if (answer.status === 401) return null
    throw answer.error
  }
  if (asRecord(answer.data).success === false) throw new Error('读取云账号失败')
  return (sessionOf(answer.data) || null) as PublicSession | null
}
