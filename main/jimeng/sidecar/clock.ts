// The service refuses a request whose time is off, so the sidecar goes by the service's clock.
import { jimengSettings } from './settings'

const LARGEST_OFFSET_MS = 24 * 60 * 60 * 1000

let serverClockOffsetMs = 0
let clockSyncPromise: Promise<boolean> | undefined

export const serverNow = () => Date.now() + serverClockOffsetMs

/** In seconds. */
export const deviceTime = () => Math.floor(serverNow() / 1000)

/** Answers whether the response told the time. */
export function updateServerClockFromResponse(response: Response, startedAtMs: number): boolean {
  const elapsed = Math.max(0, Date.now() - startedAtMs)
  // The header has whole seconds only, so half a second is added on average.
  const serverMs = Date.parse(response.headers.get('date') ?? '') + 500
  const offset = Math.round((serverMs - startedAtMs - elapsed / 2) / 1000) * 1000
  if (!(Math.abs(offset) <= LARGEST_OFFSET_MS)) return false
  serverClockOffsetMs = offset
  return true
}

async function measure(): Promise<boolean> {
  const startedAtMs = Date.now()
  const init = { method: 'HEAD', headers: { 'Cache-Control': 'no-cache' } }
  const response = await fetch(jimengSettings().baseUrl, init)
  return updateServerClockFromResponse(response, startedAtMs)
}

/** Whoever asks meanwhile gets the same measurement. */
export function synchronizeServerClock(): Promise<boolean> {
  clockSyncPromise ??= measure()
    .catch(() => false)
    .finally(() => {
      clockSyncPromise = undefined
    })
  return clockSyncPromise
}
