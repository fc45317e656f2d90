import { fetchInPartition } from '@desktop/partition-fetch'
import type { Partition } from '@desktop/types'
import { LOCAL_PROOF_HEADER, signUntil, webSessionCookie } from '@main/support/local-cloud-key'
import { isLoopbackUrl } from '@shared/cloud/service-url'

/** As `fetch`, for an address that is given as text. */
export type ServiceFetch = (address: string, init?: RequestInit) => Promise<Response>

/** Whose cookies the host sends: those of the web edition. */
type ServiceSession = Pick<Partition, 'cookies' | 'setCookies' | 'userAgent'>

const PROOF_MS = 60_000

/** A backend on this machine does not take the cookie alone, which every port of the machine gets. */
async function proofOf(origin: string, session: ServiceSession): Promise<Record<string, string>> {
  if (!isLoopbackUrl(origin)) return {}
  const port = Number(new URL(origin).port)
  const token = (await session.cookies(origin)).find(({ name }) => name === webSessionCookie(port))?.value
  return token ? { [LOCAL_PROOF_HEADER]: signUntil(Date.now() + PROOF_MS, 'web-host', port, token) } : {}
}

/** Makes `fetchPlanAService`: the backend alone gets the cookies, and nobody may redirect. */
export function createServiceFetch(serviceOrigin: string, session: ServiceSession): ServiceFetch {
  return async (address, init = {}) => {
    if (new URL(address).origin !== serviceOrigin || init.credentials === 'omit') {
      return fetch(address, { ...init, credentials: 'omit', redirect: 'error' })
    }
    const headers = { ...Object.fromEntries(new Headers(init.headers)), ...(await proofOf(serviceOrigin, session)) }
    return fetchInPartition(session, address, { ...init, headers })
  }
}
