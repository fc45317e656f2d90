import type { GatewayRoute } from '../exchange'

/** Where the author wants a download to go. */
export const savePathRoutes: readonly GatewayRoute[] = []
