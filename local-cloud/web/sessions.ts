import { createHash, randomBytes } from 'node:crypto'
import type { IncomingHttpHeaders } from 'node:http'
import { isLocalProof } from '@main/support/local-cloud-key'
import type { SqliteDatabase } from '@main/support/sqlite'
import { CSRF_COOKIE, cookiesOf } from './gate'

const YEAR_SECONDS = 365 * 24 * 3600

const hashOf = (token: string) => createHash('sha256').update(token).digest('hex')

// Cookies do not tell ports apart, and another cloud may run beside this one.
const sessionCookie = (port: number) => `vq_web_session_${port}`
const keyCookie = (port: number) => `vq_web_key_${port}`

function cookie(name: string, value: string, { hidden = true, seconds = YEAR_SECONDS } = {}): string {
  return `${name}=${value}; Path=/; Max-Age=${seconds}; SameSite=Strict${hidden ? '; HttpOnly' : ''}`
}

export const accessCookie = (port: number, key: string) => cookie(keyCookie(port), key)

export function mayRegister(headers: IncomingHttpHeaders, port: number): boolean {
  return isLocalProof(cookiesOf(headers).get(keyCookie(port)), 'web', port)
}

export const isAccessKey = (key: string, port: number) => isLocalProof(key, 'web', port)

export const newCsrfCookie = () => cookie(CSRF_COOKIE, randomBytes(24).toString('base64url'), { hidden: false })

export type WebSessions = ReturnType<typeof createWebSessions>

/** Who is signed in in which browser. */
export function createWebSessions(db: SqliteDatabase) {
  db.exec(`
    CREATE TABLE IF NOT EXISTS web_sessions (
      token_hash TEXT PRIMARY KEY, account_id TEXT NOT NULL, created_at INTEGER NOT NULL
    ) STRICT`)
  const find = db.prepare<[string, number], { account_id: string }>(
    'SELECT account_id FROM web_sessions WHERE token_hash = ? AND created_at > ?',
  )
  const add = db.prepare('INSERT INTO web_sessions (token_hash, account_id, created_at) VALUES (?, ?, ?)')
  const remove = db.prepare('DELETE FROM web_sessions WHERE token_hash = ?')
  const tokenOf = (headers: IncomingHttpHeaders, port: number) => cookiesOf(headers).get(sessionCookie(port)) ?? ''

  return {
    accountIdOf(headers: IncomingHttpHeaders, port: number): string | undefined {
      const token = tokenOf(headers, port)
      return token ? find.get(hashOf(token), Date.now() - YEAR_SECONDS * 1000)?.account_id : undefined
    },
    /** Answers the cookie. */
    open(accountId: string, port: number): string {
      const token = randomBytes(32).toString('base64url')
      add.run(hashOf(token), accountId, Date.now())
      return cookie(sessionCookie(port), token)
    },
    close(headers: IncomingHttpHeaders, port: number): string {
      remove.run(hashOf(tokenOf(headers, port)))
      return cookie(sessionCookie(port), '', { seconds: 0 })
    },
  }
}
