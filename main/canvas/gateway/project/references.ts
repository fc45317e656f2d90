import type { GatewayRoute } from '../exchange'

/** The project's own assets. */
export const projectReferenceRoutes: readonly GatewayRoute[] = []
