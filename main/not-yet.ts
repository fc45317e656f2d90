// What the host answers for subjects that are not built yet: "none" or "not available", never a success.
import { reservedRequests } from '@shared/channels/reserved'
import type { HostChannels } from './channels/types'

/** There is no canvas, and so no catalogue of its image lines. */
export const projectMediaCatalogModels = () => ({ image: [] })

/** No canvas window has opened a session partition. */
export const getCanvasSession = () => undefined

export const getWorkspaceCloudProjectPreviews = () => ({ success: false as const, error: '当前版本暂不支持云端作品' })

const notAvailable = (subject: string) => () => Promise.reject(new Error(`当前版本暂不支持${subject}`))

export const createScreenplayArtifact = notAvailable('保存剧本产物')
export const createScreenplayArtifactVersion = notAvailable('保存剧本产物')

export function refuseReservedRequests(channels: HostChannels): void {
  for (const member of Object.keys(reservedRequests) as (keyof typeof reservedRequests)[]) {
    channels.handle(member, () => ({ success: false, error: reservedRequests[member].fallback }))
  }
}
