// What the host answers for subjects that are not built yet: "none" or "not available", never a success.
import type { PersistManagedSeedanceOutput } from './canvas/gateway/video/types'

export const persistManagedSeedanceOutput: PersistManagedSeedanceOutput = () =>
  Promise.reject(new Error('视频保存尚未提供'))

/** The author's own Jimeng account cannot be used yet. */
export const getJimengLocalSidecarManager = () => undefined
export const getJimengLocalGatewayHandler = () => undefined
