import { createGate } from '@shared/async/gate'
import { isSameAccount, isSamePayer, normalizeSessionActiveScope } from '@shared/cloud/scope'
import type { CloudUser, PublicSession } from '@shared/cloud/types'
import { getErrorMessage } from '@shared/logging/error-message'
import { duskmereLoginRequiredError, isSignOut, type SessionUnavailableReason, type SignOutReason } from '../errors'
import type { SessionFiles } from './files'
import { type StoredSession, toPublicSession } from './stored-session'

const AUTH_NULL_CACHE_MS = 1000

type AccountChange = 'account' | 'team'

/** Called with null on a sign-out. New tokens change neither the account nor its team. */
export type AccountListener = (session: PublicSession | null, change: AccountChange) => void

/** A sign-out is always told: the memory copy may be empty only because storage was unreadable. */
function changeBetween(former: StoredSession | null, session: StoredSession | null): AccountChange | undefined {
  if (!session || !former || !isSameAccount(former, session)) return 'account'
  return isSamePayer(former, session) ? undefined : 'team'
}

const holdsSameTokens = (a: StoredSession, b: StoredSession) =>
  a.refreshToken === b.refreshToken && a.pendingRefreshOperationId === b.pendingRefreshOperationId

/**
 * The current session, in memory and on disk. Storage is used by one operation at a time, and a change is computed
 * from what storage holds at that moment, so a refresh, a re-read and a change of team cannot undo each other.
 */
export class SessionStore {
  private session: StoredSession | null = null
  private reason: SessionUnavailableReason = 'unknown'
  private failedReads = 0
  private retryAt = 0
  private readonly storage = createGate(1)
  private readonly listeners = new Set<AccountListener>()

  constructor(private readonly files: SessionFiles) {}

  /** The memory copy, without any reading. */
  get current(): StoredSession | null {
    return this.session
  }

  get unavailableReason(): SessionUnavailableReason {
    return this.reason
  }

  async load(): Promise<StoredSession | null> {
    if (this.session) return this.session
    return this.storage.run(async () => {
      if (this.session || Date.now() < this.retryAt) return this.session
      const session = await this.read()
      if (!session && !isSignOut(this.reason)) {
        this.retryAt = Date.now() + AUTH_NULL_CACHE_MS * 2 ** Math.min(this.failedReads++, 3)
      }
      return session
    })
  }

  async require(): Promise<StoredSession> {
    const session = await this.load()
    if (!session) throw duskmereLoginRequiredError(this.reason)
    return session
  }

  readLastUser(): Promise<CloudUser | undefined> {
    return this.storage.run(() => this.files.readLastUser())
  }

  readTeams = () => this.storage.run(() => this.files.readTeams())

  /** What storage holds now, past the memory copy and the back-off. */
  reload(): Promise<StoredSession | null> {
    return this.storage.run(() => this.read())
  }

  save(session: StoredSession): Promise<StoredSession> {
    return this.storage.run(() => this.write(session))
  }

  /** Saves what `change` makes of the stored session. Where it declines, the stored session is the answer. */
  update(change: (stored: StoredSession) => StoredSession | undefined): Promise<StoredSession> {
    return this.storage.run(async () => {
      const stored = await this.read()
      if (!stored) throw duskmereLoginRequiredError(this.reason)
      const next = change(stored)
      return next ? this.write(next) : stored
    })
  }

  /** Like `update`, but only while storage still holds the tokens of `previous`. */
  saveIfCurrent(previous: StoredSession, change: (stored: StoredSession) => StoredSession): Promise<StoredSession> {
    return this.update((stored) => (holdsSameTokens(stored, previous) ? change(stored) : undefined))
  }

  /** With `onlyIfCurrent` it declines, and answers false, unless storage still holds that session's tokens. */
  signOut(reason: SignOutReason, onlyIfCurrent?: StoredSession): Promise<boolean> {
    return this.storage.run(async () => {
      if (onlyIfCurrent) {
        const stored = await this.read()
        if (!stored || !holdsSameTokens(stored, onlyIfCurrent)) return false
      }
      await this.files.signOut(reason)
      this.adopt(null, reason)
      return true
    })
  }

  onAccountChange(listener: AccountListener): () => void {
    this.listeners.add(listener)
    return () => this.listeners.delete(listener)
  }

  /** Resolves when no write is under way. */
  settled(): Promise<void> {
    return this.storage.run(() => {})
  }

  private async read(): Promise<StoredSession | null> {
    const { session, reason } = await this.files.read()
    this.session = session
    this.reason = reason
    if (session || isSignOut(reason)) {
      this.failedReads = 0
      this.retryAt = 0
    }
    return session
  }

  private async write(next: StoredSession): Promise<StoredSession> {
    const session = normalizeSessionActiveScope(next)
    await this.files.write(session)
    this.adopt(session, 'unknown')
    return session
  }

  private adopt(session: StoredSession | null, reason: SessionUnavailableReason): void {
    const change = changeBetween(this.session, session)
    this.session = session
    this.reason = reason
    this.failedReads = 0
    this.retryAt = session ? 0 : Date.now() + AUTH_NULL_CACHE_MS
    if (!change) return
    for (const listener of this.listeners) {
      try {
        listener(session && toPublicSession(session), change)
      } catch (error) {
        console.warn('[cloud-auth] account listener failed:', getErrorMessage(error))
      }
    }
  }
}
