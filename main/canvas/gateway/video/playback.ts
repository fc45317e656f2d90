import type { GatewayRoute } from '../exchange'

/** The videos, from the cloud until they lie on disk. */
export const videoPlaybackRoutes: readonly GatewayRoute[] = []
