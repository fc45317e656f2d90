import { delay } from '@shared/async/waits'

/** A wait between two requests to the service. Tests shorten all of them by one factor. */
export function pause(ms: number, signal?: AbortSignal): Promise<void> {
  return delay(ms * Number(process.env.PLOTVANE_JIMENG_PAUSES ?? 1), signal)
}
