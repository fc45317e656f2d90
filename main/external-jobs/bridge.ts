import type { PlanABridgeEvent } from '@shared/external-jobs/types'
import { notBuilt } from './not-built'
import type { PlanAExecutorTable, PlanASidecarBridge, PreparePlanAInputs } from './types'

export interface PlanASidecarBridgeOptions {
  /** The web backend. */
  baseUrl: string
  allowLoopbackHttp: boolean
  /** The journal of the outbox. */
  outboxPath: string
  prepareInputs: PreparePlanAInputs
  executors: PlanAExecutorTable
  onEvent?(event: PlanABridgeEvent): void
  fetchImpl: typeof fetch
  /** Asked for every request: `origin` and `x-vq-csrf-token`. */
  headers(): Promise<Record<string, string>>
}

export const createPlanASidecarBridge: (options: PlanASidecarBridgeOptions) => PlanASidecarBridge = notBuilt
