import type { GatewayRoute } from '../exchange'

/** Remote media by address, read safely. */
export const mediaProxyRoutes: readonly GatewayRoute[] = []
