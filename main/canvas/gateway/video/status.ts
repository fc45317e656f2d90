import type { GatewayRoute } from '../exchange'

/** The state of submitted tasks, singly and warmed in one batch. */
export const videoStatusRoutes: readonly GatewayRoute[] = []
