// One stream for all tabs of an account: a browser opens only six connections to an address, over which saves go too.
import { asRecord, asText } from '@shared/values'
import { STREAM_PROOF } from '@shared/web-edition/seal'
import { OWN_CHANGE, STREAM_EVENT_NAMES, WORKSPACE_CHANGES } from '@shared/web-edition/stream-events'
import type { HubMessage, HubOrder } from './messages'

interface Follower {
  port: MessagePort
  /** What the stream's address says of the page. */
  page: string
  /** It has not heard yet of a stream that is open, nor of what it may have missed before. */
  isNew: boolean
}

const REALTIME = '/api/vq-web/workspace/realtime'

/** By the lock that each holds for as long as it listens. */
const followers = new Map<string, Follower>()
let current: EventSource | undefined
/** Names other pages. It takes the current one's place once it is open, so that nothing is lost in between. */
let next: EventSource | undefined
let lastSerial = 0

function tell(message: HubMessage, isFor: (follower: Follower) => boolean = () => true): void {
  for (const follower of followers.values()) if (isFor(follower)) follower.port.postMessage(message)
}

/** Each event comes with its number and the pages that it is for. */
function pass(name: string, { data, lastEventId }: MessageEvent<string>): void {
  const [serial, ...pageIds] = lastEventId.split(' ')
  // Both streams have carried it.
  if (Number(serial) <= lastSerial) return
  lastSerial = Number(serial)
  tell({ name, data }, ({ page }) => pageIds.includes(asText(new URLSearchParams(page).get('pageId'))))
}

function connect(): void {
  next?.close()
  next = undefined
  if (!followers.size) {
    current?.close()
    current = undefined
    return
  }
  const pages = [...followers.values()].map(({ page }) => page)
  const source = new EventSource(`${REALTIME}?${pages.join('&')}`)
  next = source
  const listen = (name: string, handle: (event: Event) => void) =>
    source.addEventListener(name, (event) => [current, next].includes(source) && handle(event))

  listen('open', () => {
    if (next === source) {
      current?.close()
      current = source
      next = undefined
    }
    tell({ name: 'open' }, ({ isNew }) => isNew)
  })
  listen(WORKSPACE_CHANGES, (event) => {
    if (!(event instanceof MessageEvent)) return
    tell({ name: WORKSPACE_CHANGES, data: event.data }, ({ isNew }) => isNew)
    for (const follower of followers.values()) follower.isNew = false
  })
  listen(STREAM_PROOF, (event) => {
    if (event instanceof MessageEvent) tell({ name: STREAM_PROOF, data: event.data })
  })
  for (const name of ['message', OWN_CHANGE, ...STREAM_EVENT_NAMES]) {
    listen(name, (event) => source === current && event instanceof MessageEvent && pass(name, event))
  }
  listen('error', (event) => {
    const isClosed = source.readyState === EventSource.CLOSED
    // While the older one lives, this one may try again by itself.
    if (source === next && current && !isClosed) return
    for (const follower of followers.values()) follower.isNew = true
    // A stranger may have counted.
    lastSerial = 0
    tell({ name: 'error', isClosed, ...(event instanceof MessageEvent && { data: event.data }) })
  })
}

async function follow(port: MessagePort, { lock, page }: HubOrder): Promise<void> {
  followers.set(lock, { port, page, isNew: true })
  connect()
  // A tab that is killed takes no leave, but loses its lock.
  await navigator.locks.request(lock, () => {})
  followers.delete(lock)
  port.close()
  connect()
}

const ownLock = `vq-realtime-hub:${crypto.randomUUID()}`
const isHeld = new Promise<void>((resolve) => {
  void navigator.locks.request(ownLock, () => {
    resolve()
    return new Promise(() => {})
  })
})

addEventListener('connect', (event) => {
  const [port] = event instanceof MessageEvent ? event.ports : []
  port?.addEventListener('message', async ({ data }: MessageEvent<HubOrder>) => {
    await isHeld
    port.postMessage({ name: 'joined', data: ownLock } satisfies HubMessage)
    const { lock, page } = asRecord(data)
    await follow(port, { lock: asText(lock), page: asText(page) })
  })
  port?.start()
})
