import type { ManagedMediaDependencies, MediaRequestInit, PinnedAddress } from './types'

export interface RemoteMedium {
  status?: number
  headers?: Record<string, string>
  /** One text or buffer is one chunk. */
  body?: Uint8Array | string | AsyncIterable<Uint8Array>
}

const PUBLIC: PinnedAddress[] = [{ address: '93.184.215.14', family: 4 }]

/** An internet of these addresses, on public hosts. What is not named is 404. */
export function createTestInternet(media: Record<string, RemoteMedium>, hosts: Record<string, PinnedAddress[]> = {}) {
  const requests: ({ url: string; addresses: readonly PinnedAddress[]; cancelled: boolean } & MediaRequestInit)[] = []
  const dependencies: Required<ManagedMediaDependencies> = {
    lookup: async (hostname) => hosts[hostname] ?? PUBLIC,
    async request(url, addresses, _timeoutMs, init) {
      const { status = 200, headers, body = '' } = media[url.href] ?? { status: 404 }
      const request = { url: url.href, addresses, cancelled: false, ...init }
      requests.push(request)
      async function* content() {
        if (typeof body === 'string' || body instanceof Uint8Array) yield Buffer.from(body)
        else yield* body
      }
      const cancel = () => {
        request.cancelled = true
      }
      return { status, headers: new Headers(headers), body: content(), cancel }
    },
  }
  return { ...dependencies, requests }
}
