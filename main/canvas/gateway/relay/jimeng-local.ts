import type { GatewayRoute } from '../exchange'

/** What the author's own Jimeng session does. */
export const jimengLocalRoutes: readonly GatewayRoute[] = []
