import { notBuilt } from './not-built'

export interface JimengRequestOptions {
  /** Query keys; absent values are left out. */
  params?: Record<string, string | number | undefined>
  data?: unknown
  headers?: Record<string, string>
  timeout?: number
}

/** One request to the service's web API, answered without its envelope. */
export const jimengRequest: (
  method: string,
  uri: string,
  sessionId: string,
  options?: JimengRequestOptions,
) => Promise<unknown> = notBuilt
