import type { GatewayRoute } from '../exchange'

/** The planner and its skills. */
export const plannerRoutes: readonly GatewayRoute[] = []
