import type { GatewayRoute } from '../exchange'

/** Speech and sound with the managed models. */
export const audioGenerationRoutes: readonly GatewayRoute[] = []
