import { notBuilt } from './not-built'

export interface JimengCredit {
  giftCredit: number
  purchaseCredit: number
  vipCredit: number
  totalCredit: number
}

export interface LiveStatus {
  valid: boolean
  /** A later check may succeed. */
  retryable: boolean
  code?: string
  message?: string
}

export const getCredit: (sessionId: string) => Promise<JimengCredit> = notBuilt

/** Claims the daily credit when there is none left. */
export const ensureCredit: (sessionId: string) => Promise<void> = notBuilt

/** Never rejects. */
export const getTokenLiveStatusResult: (sessionId: string) => Promise<LiveStatus> = notBuilt
