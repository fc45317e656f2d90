import type { GatewayRoute } from '../exchange'

/** Single images that the gateway holds. */
export const imageOutputRoutes: readonly GatewayRoute[] = []
