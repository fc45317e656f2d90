import { logWarning } from '@main/support/log-error'
import { isActiveOutboxEntry, type PlanABridgeEvent } from '@shared/external-jobs/types'
import type { PlanASidecarBridge } from './types'

const FIRST_DELAY_MS = 15_000
const LONGEST_DELAY_MS = 300_000

type RetriedBridge = Pick<PlanASidecarBridge, 'listUploadOutbox' | 'retryUploadOutbox'>

/** Brings what waits in the outbox to the backend. While something stays, it tries again after twice the time. */
export function createOutboxRetry(getBridge: () => RetriedBridge | undefined) {
  let isInFlight = false
  let hasChanged = false
  let isStopped = false
  let delayMs = FIRST_DELAY_MS
  let timer: NodeJS.Timeout | undefined

  function schedulePlanAOutboxRetry(): void {
    if (isStopped) return
    timer ??= setTimeout(() => {
      timer = undefined
      void retryPlanAOutbox()
    }, delayMs).unref()
  }

  function forgetTimer(): void {
    clearTimeout(timer)
    timer = undefined
  }

  async function leavesWork(bridge: RetriedBridge): Promise<boolean> {
    const isPending = async () => (await bridge.listUploadOutbox()).some(isActiveOutboxEntry)
    try {
      if (!(await isPending())) return false
      await bridge.retryUploadOutbox()
      return await isPending()
    } catch (error) {
      logWarning('[plan-a] Outbox recovery attempt failed:', error)
      return true
    }
  }

  /** Goes through the whole outbox once. Never rejects. */
  async function retryPlanAOutbox(): Promise<void> {
    const bridge = getBridge()
    if (!bridge || isInFlight) return
    isInFlight = true
    hasChanged = false
    const isPending = await leavesWork(bridge)
    isInFlight = false
    if (isPending || hasChanged) {
      delayMs = Math.min(LONGEST_DELAY_MS, delayMs * 2)
      schedulePlanAOutboxRetry()
    } else {
      delayMs = FIRST_DELAY_MS
      forgetTimer()
    }
  }

  return {
    retryPlanAOutbox,
    /** For the `onEvent` of the bridge. */
    onBridgeEvent(event: PlanABridgeEvent): void {
      if (event.type !== 'outbox' || !isActiveOutboxEntry(event.entry)) return
      if (isInFlight) hasChanged = true
      schedulePlanAOutboxRetry()
    },
    stop(): void {
      isStopped = true
      forgetTimer()
    },
  }
}
