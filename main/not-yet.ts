// What the host answers for subjects that are not built yet: "none" or "not available", never a success.
import { reservedRequests } from '@shared/channels/reserved'
import type { HostChannels } from './channels/types'

/** There is no canvas, and so no catalogue of its image lines. */
export const projectMediaCatalogModels = () => ({ image: [] })

/** No canvas window has opened a session partition. */
export const getCanvasSession = () => undefined

export function refuseReservedRequests(channels: HostChannels): void {
  for (const member of Object.keys(reservedRequests) as (keyof typeof reservedRequests)[]) {
    channels.handle(member, () => ({ success: false, error: reservedRequests[member].fallback }))
  }
}
