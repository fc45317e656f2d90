import { AsyncLocalStorage } from 'node:async_hooks'
import { withFate } from '@shared/ai/fate'
import { isSamePayer, PAYER_CHANGED } from '@shared/cloud/scope'
import type { PublicSession } from '@shared/cloud/types'
import { scopeChangedError } from './errors'

/** Nobody before the first order. */
export interface Payer {
  session?: PublicSession
}

const works = new AsyncLocalStorage<{ payer?: Payer }>()

/**
 * For work of several paid requests: whoever pays for the first one pays for all. Once another account or team would, the
 * next is refused, unsent. Work within such work is part of it, and what is done in several goes hands over its payer.
 */
export async function withOnePayer<T>(
  work: () => Promise<T>,
  payer: Payer = works.getStore()?.payer ?? {},
): Promise<T> {
  const own: { payer?: Payer } = { payer }
  // Timers that were set meanwhile know it for good.
  return works.run(own, work).finally(() => delete own.payer)
}

export function assertSamePayer(session: PublicSession): void {
  const payer = works.getStore()?.payer
  if (!payer) return
  payer.session ??= session
  if (!isSamePayer(payer.session, session)) throw withFate('disowned', scopeChangedError(PAYER_CHANGED))
}
