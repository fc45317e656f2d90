import type { SiteCookie } from '@desktop/types'
import { notBuilt } from './not-built'

export interface ServiceFetchOptions {
  serviceOrigin: string
  /** Those of the web edition that a request to the address carries, HTTP-only ones included. */
  cookies(address: string): Promise<SiteCookie[]>
  fetch?: typeof fetch
}

/** Makes `fetchPlanAService`: the backend alone gets the cookies, and nobody may redirect. */
export const createServiceFetch: (options: ServiceFetchOptions) => typeof fetch = notBuilt
