import type { GatewayRoute } from '../exchange'

/** Storyboard pictures that the chat asks for. */
export const agentImageRoutes: readonly GatewayRoute[] = []
