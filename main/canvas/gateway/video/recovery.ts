import type { GatewayRoute } from '../exchange'

/** Finds tasks again whose submission was never answered. */
export const videoRecoveryRoutes: readonly GatewayRoute[] = []
