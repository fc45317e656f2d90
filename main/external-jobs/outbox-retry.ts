import type { PlanABridgeEvent } from '@shared/external-jobs/types'
import { notBuilt } from './not-built'
import type { PlanASidecarBridge } from './types'

export interface OutboxRetry {
  /** The whole outbox once, then again for as long as something waits. Never rejects. */
  retryPlanAOutbox(): Promise<void>
  /** For the `onEvent` of the bridge. */
  onBridgeEvent(event: PlanABridgeEvent): void
  /** Forgets the next run. */
  stop(): void
}

export const createOutboxRetry: (
  getBridge: () => Pick<PlanASidecarBridge, 'listUploadOutbox' | 'retryUploadOutbox'> | undefined,
) => OutboxRetry = notBuilt
