import type { GatewayRoute } from '../exchange'

/** Images that lie in the cloud, and the report that they have been kept. */
export const imageDeliveryRoutes: readonly GatewayRoute[] = []
