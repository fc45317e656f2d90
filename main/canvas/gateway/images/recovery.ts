import type { GatewayRoute } from '../exchange'

/** Finds images again whose answer never arrived. */
export const imageRecoveryRoutes: readonly GatewayRoute[] = []
