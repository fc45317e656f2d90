import type { GatewayRoute } from '../exchange'

/** Draws images with the managed models. */
export const imageGenerationRoutes: readonly GatewayRoute[] = []
