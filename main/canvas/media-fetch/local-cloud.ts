import { Readable } from 'node:stream'
import { reachableMediaUrl } from '@shared/cloud/local-media'
import { systemLookup } from './addresses'
import { defaultRequest } from './request'
import type { ManagedMediaDependencies, PinnedAddress } from './types'

/** Passes the check in the place of the cloud on this machine. Nothing ever connects to it. */
const PLACEHOLDER: PinnedAddress = { address: '1.1.1.1', family: 4 }

/**
 * Lets the one host name under which a cloud on this machine signs its media lead to that cloud.
 * Every other name is checked and read as ever.
 */
export function localCloudMediaDependencies(cloudUrl: () => string): Required<ManagedMediaDependencies> {
  const isLocal = (address: string) => reachableMediaUrl(address, cloudUrl()) !== address
  return {
    async lookup(hostname) {
      return isLocal(`https://${hostname}/`) ? [PLACEHOLDER] : systemLookup(hostname)
    },
    async request(url, addresses, timeoutMs, init) {
      if (!isLocal(url.href)) return defaultRequest(url, addresses, timeoutMs, init)
      const connection = new AbortController()
      const { signal } = connection
      const response = await fetch(reachableMediaUrl(url.href, cloudUrl()), { ...init, redirect: 'manual', signal })
      const { status, headers } = response
      return { status, headers, body: response.body ?? Readable.from([]), cancel: () => connection.abort() }
    },
  }
}
