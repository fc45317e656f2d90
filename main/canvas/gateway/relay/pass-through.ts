import type { GatewayRoute } from '../exchange'

/** Everything else that was admitted goes to the cloud. */
export const passThroughRoutes: readonly GatewayRoute[] = []
