// What the host answers for subjects that are not built yet: "none" or "not available", never a success.
import { reservedRequests } from '@shared/channels/reserved'
import type { TeamImages } from './assets/context'
import type { HostChannels } from './channels/types'

/** There is no canvas, and so no catalogue of its image lines. */
export const projectMediaCatalogModels = () => ({ image: [] })

/** No project belongs to a team: nothing is published, and nobody else deletes a picture or merges a scene. */
export const NO_TEAM_IMAGES: TeamImages = {
  isTeamProject: () => false,
  publishAddedImages: async () => ({}),
  readDeletedPaths: () => [],
  resolveCanonicalSceneIdentityId: (_db, _projectId, sceneId) => sceneId,
}

/** No canvas window has opened a session partition. */
export const getCanvasSession = () => undefined

export function refuseReservedRequests(channels: HostChannels): void {
  for (const member of Object.keys(reservedRequests) as (keyof typeof reservedRequests)[]) {
    channels.handle(member, () => ({ success: false, error: reservedRequests[member].fallback }))
  }
}
