import { audioGenerationRoutes } from './audio/generation'
import { agentChatRoutes } from './chat/agent-chat'
import { agentImageRoutes } from './chat/agent-image'
import type { GatewayRoute } from './exchange'
import { imageDeliveryRoutes } from './images/deliveries'
import { imageGenerationRoutes } from './images/generation'
import { imageOutputRoutes } from './images/outputs'
import { imageRecoveryRoutes } from './images/recovery'
import { modelCatalogRoutes } from './model-catalog/route'
import { planRoutes } from './planner/plan'
import { canvasSkillRoutes } from './planner/skills'
import { plannerStatusRoutes } from './planner/status'
import { projectReferenceRoutes } from './project/references'
import { savePathRoutes } from './project/save-path'
import { jimengLocalRoutes } from './relay/jimeng-local'
import { mediaProxyRoutes } from './relay/media-proxy'
import { passThroughRoutes } from './relay/pass-through'
import { storyboardFeatureRoutes } from './storyboard/features'
import { videoPlaybackRoutes } from './video/playback'
import { videoReadinessRoutes } from './video/readiness'
import { videoRecoveryRoutes } from './video/recovery'
import { videoStatusRoutes } from './video/status'
import { videoSubmissionRoutes } from './video/submission'

/** An admitted request is offered to these in order, until one answers it. The last takes whatever is left. */
export const GATEWAY_ROUTES: readonly GatewayRoute[] = [
  ...videoReadinessRoutes,
  ...imageRecoveryRoutes,
  ...imageOutputRoutes,
  ...imageDeliveryRoutes,
  ...videoPlaybackRoutes,
  ...savePathRoutes,
  ...modelCatalogRoutes,
  ...mediaProxyRoutes,
  ...agentChatRoutes,
  ...storyboardFeatureRoutes,
  ...agentImageRoutes,
  ...plannerStatusRoutes,
  ...canvasSkillRoutes,
  ...planRoutes,
  ...projectReferenceRoutes,
  ...imageGenerationRoutes,
  ...audioGenerationRoutes,
  ...videoSubmissionRoutes,
  ...videoStatusRoutes,
  ...videoRecoveryRoutes,
  ...jimengLocalRoutes,
  ...passThroughRoutes,
]
