import type { CloudBalanceSnapshot } from '../cloud/types'

/** The account's balance as the canvas shows it. */
export interface CanvasBalanceState {
  /** The last good one. */
  snapshot?: CloudBalanceSnapshot
  loading: boolean
  /** Nothing was read yet, or the last reading failed. */
  stale: boolean
  /** When `snapshot` was read, in milliseconds since 1970. */
  checkedAt?: number
}

export const emptyCanvasBalance = (): CanvasBalanceState => ({ loading: false, stale: true })
