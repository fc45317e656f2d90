import type { HostChannels } from '@main/channels/types'
import { hearingSignsOfLife } from '@main/cloud/writing/signs-of-life'

const LEAST_PAUSE_MS = 5000

/** The page gives up work of which it hears nothing for long. `id` is that of the task or the stream. */
export function tellingSignsOfLife<Result>(
  { send }: Pick<HostChannels, 'send'>,
  windowId: string,
  id: string,
  action: () => Result,
): Result {
  let toldAt = Date.now()
  function tell(): void {
    if (Date.now() - toldAt < LEAST_PAUSE_MS) return
    toldAt = Date.now()
    send(windowId, 'onAiStreamEvent', { streamId: id, type: 'alive' })
  }
  return id ? hearingSignsOfLife(tell, action) : action()
}
