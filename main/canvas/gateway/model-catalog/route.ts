import type { GatewayRoute } from '../exchange'

/** The models that the canvas may offer. */
export const modelCatalogRoutes: readonly GatewayRoute[] = []
