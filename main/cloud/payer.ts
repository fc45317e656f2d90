import { isSamePayer, PAYER_CHANGED } from '@shared/cloud/scope'
import type { CloudClient } from './client'

export type AccountReader = Pick<CloudClient, 'getDuskmerePublicSession'>

/**
 * For work of several paid requests. Whoever has begun it pays for it, and nobody else: what it answers is called before
 * each step, and where a step has failed, since the next account knows nothing of the order of the last one.
 */
export function holdPayer(cloud: AccountReader): () => Promise<void> {
  const payer = cloud.getDuskmerePublicSession().catch(() => null)
  return async () => {
    const began = await payer
    if (!began) return
    const now = await cloud.getDuskmerePublicSession()
    if (!now || !isSamePayer(began, now)) throw new Error(PAYER_CHANGED)
  }
}
