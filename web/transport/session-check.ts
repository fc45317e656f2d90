// The tabs of a browser share their account, so another one can change it. This keeps watch over that.

import type { PublicSession } from '@shared/cloud/types'
import { isRecord } from '@shared/values'

const SESSION_CHANGED = 'vq-web:session-changed'

/** "invalid" is final: the page is about to load anew. */
type CheckState = 'valid' | 'invalid' | 'unavailable'

let latest: Promise<CheckState> = Promise.resolve('valid')
let checkAgain: (() => void) | undefined
let tabSignal: string | undefined

/** Equal for the same account in the same organization and team. */
export function webSessionIdentity(session?: Partial<PublicSession> | null): string {
  const userId = session?.user?.id
  return userId ? JSON.stringify([userId, session.activeOrganizationId || null, session.activeTeamId || null]) : ''
}

/** Tells the other tabs that the account or its scope is another one now. */
export function announceWebSessionChange(): void {
  tabSignal ??= crypto.randomUUID()
  try {
    const channel = new BroadcastChannel(SESSION_CHANGED)
    channel.postMessage({ type: SESSION_CHANGED, sender: tabSignal })
    channel.close()
  } catch {
    // The storage event below reaches the tabs too.
  }
  try {
    localStorage.setItem(SESSION_CHANGED, crypto.randomUUID())
  } catch {
    // The next focus of another tab finds out.
  }
}

/** `check` answers whether the session is still the same, and throws when it cannot tell. */
export function watchWebSessionChanges(check: () => Promise<boolean>): () => void {
  const runCheck = () =>
    check().then(
      (isSame): CheckState => (isSame ? 'valid' : 'invalid'),
      (): CheckState => 'unavailable',
    )
  const chainCheck = () => {
    latest = latest.then((state) => (state === 'invalid' ? state : runCheck()))
  }
  checkAgain = chainCheck

  const listening = new AbortController()
  const { signal } = listening
  window.addEventListener('storage', ({ key }) => key === SESSION_CHANGED && chainCheck(), { signal })
  window.addEventListener('focus', chainCheck, { signal })
  window.addEventListener('pageshow', ({ persisted }) => persisted && chainCheck(), { signal })
  const channel = typeof BroadcastChannel === 'undefined' ? undefined : new BroadcastChannel(SESSION_CHANGED)
  channel?.addEventListener('message', ({ data }) => {
    if (!tabSignal || !isRecord(data) || data.sender !== tabSignal) chainCheck()
  })

  return () => {
    listening.abort()
    channel?.close()
    if (checkAgain !== chainCheck) return
    checkAgain = undefined
    latest = Promise.resolve('valid')
  }
}

/** Waits for every check under way. One that could not tell is repeated once, unless `retryUnavailable` is false. */
export async function waitForWebSessionCheck(retryUnavailable = true): Promise<boolean> {
  let awaited = latest
  let state = await awaited
  if (state === 'unavailable' && retryUnavailable && awaited === latest) checkAgain?.()
  while (awaited !== latest) {
    awaited = latest
    state = await awaited
  }
  return state === 'valid'
}
