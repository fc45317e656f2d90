import type { Agent } from 'undici'
import type { Transport } from './request'

// The runtime's fetch takes streamed bodies and this package's agents; its type declarations know neither.
function fetchWith(dispatcher?: Agent): Transport {
  return (url, init) => fetch(url, { ...init, duplex: 'half', dispatcher } as RequestInit)
}

export const standardFetch = fetchWith()

interface ConnectionPool {
  fetch: Transport
  /** Ends its connections and the requests on them. */
  close(): Promise<void>
}

/** Connections of their own, with limits of their own, opened on first use. */
export function createConnectionPool(options: Agent.Options): ConnectionPool {
  let agent: Promise<Agent> | undefined
  // The package takes a tenth of a second to load, which the first window need not wait for.
  const open = () =>
    import('undici').then(
      (undici) => new undici.Agent({ connectTimeout: 20_000, keepAliveTimeout: 30_000, ...options }),
    )
  return {
    fetch: async (url, init) => fetchWith(await (agent ??= open()))(url, init),
    close: async () => (await agent)?.destroy(),
  }
}

const MINUTE = 60_000

export type ConnectionPools = ReturnType<typeof createConnectionPools>

/** Apart from each other, so that long generations cannot keep a save waiting. A limit of 0 is none. */
export function createConnectionPools() {
  return {
    tasks: createConnectionPool({ connections: 4, headersTimeout: MINUTE, bodyTimeout: 0 }),
    workspace: createConnectionPool({ connections: 16, headersTimeout: 2 * MINUTE, bodyTimeout: 5 * MINUTE }),
    // The caller limits the wait for a model's answer, and the stream observer its silences.
    writing: createConnectionPool({ connections: 32, headersTimeout: 0, bodyTimeout: 0 }),
    image: createConnectionPool({ connections: 16, headersTimeout: 20 * MINUTE, bodyTimeout: 5 * MINUTE }),
  }
}
