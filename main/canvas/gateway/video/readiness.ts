import type { GatewayRoute } from '../exchange'

/** Whether a finished video has reached this machine. */
export const videoReadinessRoutes: readonly GatewayRoute[] = []
