import { AsyncLocalStorage } from 'node:async_hooks'
import { withFate } from '@shared/ai/fate'
import { isSamePayer, PAYER_CHANGED } from '@shared/cloud/scope'
import type { PublicSession } from '@shared/cloud/types'
import { scopeChangedError } from './errors'

interface Payer {
  session?: PublicSession
  isOver: boolean
}

const payers = new AsyncLocalStorage<Payer>()

/**
 * For work of several paid requests: whoever pays for the first one pays for all. Once another account or team would, the
 * next is refused, unsent.
 */
export function withOnePayer<T>(work: () => Promise<T>): Promise<T> {
  const payer: Payer = { isOver: false }
  // Timers that were set meanwhile keep it for good.
  return payers.run(payer, work).finally(() => (payer.isOver = true))
}

export function assertSamePayer(session: PublicSession): void {
  const payer = payers.getStore()
  if (!payer || payer.isOver) return
  payer.session ??= session
  if (!isSamePayer(payer.session, session)) throw withFate('disowned', scopeChangedError(PAYER_CHANGED))
}
