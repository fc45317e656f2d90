// What a tab and the worker that listens for all tabs tell each other.

export interface HubOrder {
  /** Held by the page for as long as it listens. */
  lock: string
  /** The page's part of the stream's address. */
  page: string
}

export interface HubMessage {
  name: string
  data?: string
  /** Of an error: the stream does not come back by itself. */
  isClosed?: boolean
}
