import type { GatewayRoute } from '../exchange'

/** Orders videos. What is no managed model goes on to the local Jimeng service. */
export const videoSubmissionRoutes: readonly GatewayRoute[] = []
