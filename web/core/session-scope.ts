import { asRecord, trimmedText } from '@shared/values'
import { sessionChangedError } from '../transport/http-error'
import { type DraftIdentity, draftIdentity } from './identity'

/** Taken before a request; stale as soon as the account, the team or the organization is another. */
export interface Fence {
  epoch: number
  /** Long work that would rather wait for a sign-in under way than end: the account may turn out to be the same. */
  waitForAuthChange?: boolean
}

export type SessionScope = ReturnType<typeof createSessionScope>

/** Keeps what belongs to one account out of the next one's sight. */
export function createSessionScope() {
  let epoch = 0
  let changesInFlight = 0
  let changes: Promise<unknown> = Promise.resolve()
  let identity: DraftIdentity | undefined
  let organizationId = ''
  const resets = new Set<() => void>()

  const isFenceValid = (fence: Fence) => fence.epoch === epoch && changesInFlight === 0

  return {
    captureFence: (): Fence => ({ epoch }),
    isFenceValid,
    assertFence(fence: Fence): void {
      if (!isFenceValid(fence)) throw sessionChangedError()
    },
    isChanging: () => changesInFlight > 0,
    identity: () => identity,
    hasAuthenticatedSession: () => identity !== undefined,
    getSessionScopeKey: () =>
      identity ? JSON.stringify([identity.userId, identity.tenantKey, organizationId]) : 'anon:',

    async waitForAuthChange(): Promise<void> {
      while (changesInFlight > 0) await changes
    },

    onReset(callback: () => void): () => void {
      resets.add(callback)
      return () => resets.delete(callback)
    },

    /** `forceReset`: after a sign-in even the same account begins anew. */
    setDraftIdentity(session: unknown, forceReset = false): void {
      const next = draftIdentity(session)
      const nextOrganizationId = trimmedText(asRecord(session).activeOrganizationId)
      const isSame =
        next?.userId === identity?.userId &&
        next?.tenantKey === identity?.tenantKey &&
        nextOrganizationId === organizationId
      if (isSame && !forceReset) return
      epoch++
      identity = next
      organizationId = nextOrganizationId
      for (const callback of [...resets]) callback()
    },

    /** Runs changes of the session one after the other; until the last has settled, every fence is invalid. */
    runChange<Result>(change: () => Promise<Result>): Promise<Result> {
      changesInFlight++
      const run = changes.then(change).finally(() => changesInFlight--)
      changes = run.catch(() => {})
      return run
    },
  }
}
