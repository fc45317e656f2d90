// What the host answers for subjects that are not built yet: "none" or "not available", never a success.
import type { CanvasModelCatalog } from '@shared/canvas/catalog/types'
import type { PersistManagedSeedanceOutput } from './canvas/gateway/video/types'
import type { CloudClient } from './cloud/client'

/** The canvas has the writing models of the account, and none that make media. */
export const createCanvasModelReader =
  (cloud: Pick<CloudClient, 'fetchDuskmereUserModels'>) => async (): Promise<CanvasModelCatalog> => ({
    ...(await cloud.fetchDuskmereUserModels()),
    image: [],
    video: [],
    audio: [],
    mediaTools: {},
  })

export const persistManagedSeedanceOutput: PersistManagedSeedanceOutput = () =>
  Promise.reject(new Error('视频保存尚未提供'))

/** The author's own Jimeng account cannot be used yet. */
export const getJimengLocalSidecarManager = () => undefined
export const getJimengLocalGatewayHandler = () => undefined
