import type { GatewayRoute } from '../exchange'

/** The canvas's chat. */
export const agentChatRoutes: readonly GatewayRoute[] = []
