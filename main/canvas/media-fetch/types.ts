export interface PinnedAddress {
  address: string
  family: 4 | 6
}

export interface MediaRequestInit {
  method?: string
  headers?: Record<string, string>
}

export interface ManagedMediaResponse {
  /** Zero when the response carries none. */
  status: number
  headers: Headers
  body: AsyncIterable<Uint8Array>
  /** Ends the response and its connection. */
  cancel(): void
}

/** What reaches the outside. Each absent member is the real thing. */
export interface ManagedMediaDependencies {
  lookup?(hostname: string): Promise<PinnedAddress[]>
  request?(
    url: URL,
    addresses: readonly PinnedAddress[],
    timeoutMs: number,
    init: MediaRequestInit,
  ): Promise<ManagedMediaResponse>
}
