import type { GatewayRoute } from '../exchange'

/** Storyboard steps and the prompt assistant. */
export const storyboardFeatureRoutes: readonly GatewayRoute[] = []
