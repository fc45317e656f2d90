import SharedHub from './hub.sharedworker?sharedworker'
import type { HubMessage, HubOrder } from './messages'

/** What a page needs of the browser's event streams. */
export interface EventStream extends EventTarget {
  readonly readyState: number
  close(): void
}

const CONNECTING = 0
const OPEN = 1
const CLOSED = 2

/** To the page a stream of its own. In truth all tabs of the account listen to one. */
class SharedStream extends EventTarget implements EventStream {
  readyState: number = CONNECTING
  readonly #closing = new AbortController()

  constructor(scope: string, page: string) {
    super()
    const { port } = new SharedHub({ name: scope })
    port.addEventListener('message', ({ data }: MessageEvent<HubMessage>) => this.#receive(data))
    port.start()
    const lock = `vq-realtime:${crypto.randomUUID()}`
    const { signal } = this.#closing
    void navigator.locks.request(lock, () => {
      if (signal.aborted) return undefined
      port.postMessage({ lock, page } satisfies HubOrder)
      return new Promise<void>((release) => signal.addEventListener('abort', () => release()))
    })
  }

  close(): void {
    this.readyState = CLOSED
    this.#closing.abort()
  }

  #receive({ name, data, isClosed }: HubMessage): void {
    if (this.readyState === CLOSED) return
    if (name === 'joined') {
      this.#watch(data ?? '')
      return
    }
    if (name === 'open') this.readyState = OPEN
    if (name === 'error' && data === undefined) this.readyState = isClosed ? CLOSED : CONNECTING
    this.dispatchEvent(data === undefined ? new Event(name) : new MessageEvent(name, { data }))
  }

  /** The hub can end with the tab that has started it. */
  #watch(hubLock: string): void {
    const { signal } = this.#closing
    const hasEnded = navigator.locks.request(hubLock, { signal }, () => {})
    hasEnded.then(
      () => this.#receive({ name: 'error', isClosed: true }),
      () => {},
    )
  }
}

/** Where the browser has no workers that tabs share, each tab has a stream of its own. */
export function openEventStream(scope: string, path: string, page: string): EventStream | undefined {
  if (typeof SharedWorker !== 'undefined' && globalThis.navigator?.locks) return new SharedStream(scope, page)
  return typeof EventSource === 'undefined' ? undefined : new EventSource(`${path}?${page}`)
}
