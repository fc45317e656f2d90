import { randomBytes } from 'node:crypto'
import type { IncomingHttpHeaders } from 'node:http'
import { sha256Of } from '@main/support/file-digests'
import {
  isLocalProof,
  isSigned,
  LOCAL_PROOF_HEADER,
  proveLocally,
  signUntil,
  webSessionCookie,
} from '@main/support/local-cloud-key'
import type { SqliteDatabase } from '@main/support/sqlite'
import { asText } from '@shared/values'
import { ACCESS_KEY_HEADER, PAGE_KEY_HEADER, TICKET } from '@shared/web-edition/page-proof'
import { CSRF_COOKIE, cookiesOf } from './gate'

const YEAR_SECONDS = 365 * 24 * 3600
/** A ticket is good for at least so long. */
export const TICKET_MS = 12 * 3600_000

/** What the browser itself asks for. Where the address holds an id that nobody can guess, that is proof enough. */
const TAKES_TICKET = /^\/(?:m|api\/vq-web\/media)\/[^/]+$|^\/api\/vq-web\/workspace\/realtime$/
const HAS_SECRET_ID = /^\/api\/vq-web\/(?:media\/media-[0-9a-f]{32}|exports)$/

function cookie(name: string, value: string, { hidden = true, seconds = YEAR_SECONDS } = {}): string {
  return `${name}=${value}; Path=/; Max-Age=${seconds}; SameSite=Strict${hidden ? '; HttpOnly' : ''}`
}

export const newCsrfCookie = () => cookie(CSRF_COOKIE, randomBytes(24).toString('base64url'), { hidden: false })

export interface SessionRequest {
  method: string
  path: string
  port: number
  query: URLSearchParams
  headers: IncomingHttpHeaders
  /** The user of this machine whose program asks, where the system tells. */
  peerUser: number | undefined
}

/** A browser that has loaded a page from a stranger on this port has let him read its access key. */
export function mayRegister({
  headers,
  port,
  peerUser,
}: Pick<SessionRequest, 'headers' | 'port' | 'peerUser'>): boolean {
  const isOfOwnUser = peerUser === undefined || peerUser === process.getuid?.()
  return isOfOwnUser && isLocalProof(headers[ACCESS_KEY_HEADER], 'web', port)
}

// Cookies do not tell ports apart, and another cloud may run beside this one.
const tokenOf = ({ headers, port }: Pick<SessionRequest, 'headers' | 'port'>) =>
  cookiesOf(headers).get(webSessionCookie(port)) ?? ''

/**
 * While the cloud is down, another user can listen on its port, and a page that is still open tells all its keys there. So
 * a sign-in is good for the programs of one user, whom its token names.
 */
function isOfOtherUser({ peerUser }: SessionRequest, token: string): boolean {
  const [, owner] = /^u(\d+)-/.exec(token) ?? []
  return owner !== undefined && peerUser !== undefined && Number(owner) !== peerUser
}

/** The cookie alone may come from whoever listens on another port. */
function provesItself({ port, headers }: Pick<SessionRequest, 'headers' | 'port'>, token: string): boolean {
  if (isLocalProof(headers[PAGE_KEY_HEADER], 'web-page', port, token)) return true
  // The studio's host, which does a page's jobs.
  return isSigned(asText(headers[LOCAL_PROOF_HEADER]), 'web-host', port, token)
}

function comesFromOwnPage(request: SessionRequest, token: string): boolean {
  if (provesItself(request, token)) return true
  const { method, path, port, query } = request
  if (method !== 'GET') return false
  const hasTicket = () => query.getAll(TICKET).some((ticket) => isSigned(ticket, 'web-ticket', port, token))
  return HAS_SECRET_ID.test(path) || (TAKES_TICKET.test(path) && hasTicket())
}

/**
 * For the addresses of pictures and streams. It stays the same for hours, and so do they. A request that only knew an id
 * gets none: with it, the cookie would open all else.
 */
export function newTicket(request: Pick<SessionRequest, 'headers' | 'port'>): string {
  const token = tokenOf(request)
  if (!provesItself(request, token)) return ''
  const expires = (Math.floor(Date.now() / TICKET_MS) + 2) * TICKET_MS
  return signUntil(expires, 'web-ticket', request.port, token)
}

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

  return {
    accountIdOf(request: SessionRequest): string | undefined {
      const token = tokenOf(request)
      if (!token || isOfOtherUser(request, token) || !comesFromOwnPage(request, token)) return undefined
      return find.get(sha256Of(token), Date.now() - YEAR_SECONDS * 1000)?.account_id
    },
    /** Answers the cookie, and the key of the pages that may use it. */
    open(
      accountId: string,
      { port, peerUser }: Pick<SessionRequest, 'port' | 'peerUser'>,
    ): { cookie: string; pageKey: string } {
      const token = (peerUser === undefined ? '' : `u${peerUser}-`) + randomBytes(32).toString('base64url')
      add.run(sha256Of(token), accountId, Date.now())
      return { cookie: cookie(webSessionCookie(port), token), pageKey: proveLocally('web-page', port, token) }
    },
    close(headers: IncomingHttpHeaders, port: number): string {
      remove.run(sha256Of(tokenOf({ headers, port })))
      return cookie(webSessionCookie(port), '', { seconds: 0 })
    },
  }
}
