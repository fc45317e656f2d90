import { fetchInPartition } from '@desktop/partition-fetch'
import type { Partition } from '@desktop/types'

/** As `fetch`, for an address that is given as text. */
export type ServiceFetch = (address: string, init?: RequestInit) => Promise<Response>

/** Whose cookies the host sends: those of the web edition. */
export type ServiceSession = Pick<Partition, 'cookies' | 'setCookies' | 'userAgent'>

/** Makes `fetchPlanAService`: the backend alone gets the cookies, and nobody may redirect. */
export function createServiceFetch(serviceOrigin: string, session: ServiceSession): ServiceFetch {
  return (address, init = {}) => {
    if (new URL(address).origin !== serviceOrigin || init.credentials === 'omit') {
      return fetch(address, { ...init, credentials: 'omit', redirect: 'error' })
    }
    return fetchInPartition(session, address, { ...init, headers: Object.fromEntries(new Headers(init.headers)) })
  }
}
