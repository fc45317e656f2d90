import { submitAudio } from './audio/generation'
import { handleAgentChat } from './chat/agent-chat'
import { handleAgentImage } from './chat/agent-image'
import type { GatewayRoute } from './exchange'
import { handleManagedCloudImageOutput, handleManagedImageDelivered } from './images/deliveries'
import { submitImage } from './images/generation'
import { handleManagedImageOutput } from './images/outputs'
import { handleManagedImageRecovery } from './images/recovery'
import { answerModelCatalog } from './model-catalog/route'
import {
  MANAGED_CLOUD_IMAGE_OUTPUT_ROUTE,
  MANAGED_IMAGE_OUTPUT_ROUTE,
  MANAGED_PROMPT_ASSISTANT_ROUTE,
  MANAGED_SEEDANCE_OUTPUT_ROUTE,
  MANAGED_SEEDANCE_VIDEO_SUBMIT_ROUTE,
  MANAGED_STORYBOARD_ROUTE,
} from './paths'
import { handlePlan } from './planner/plan'
import { answerInstructions, answerSkills } from './planner/skills'
import { answerPlannerStatus } from './planner/status'
import {
  listManagedAssets,
  readStoryboardContext,
  resolveCloudReference,
  resolveLocalReference,
} from './project/references'
import { selectSavePath } from './project/save-path'
import { forwardToJimengLocal } from './relay/jimeng-local'
import { handleManagedMediaProxy } from './relay/media-proxy'
import { passThrough } from './relay/pass-through'
import { handleManagedTidewrenFeature } from './storyboard/features'
import { playVideo } from './video/playback'
import { tellReadiness } from './video/readiness'
import { findVideoTask, listVideoTasks } from './video/recovery'
import { answerVideoStatus, warmStatus } from './video/status'
import { submitVideo } from './video/submission'

/** An admitted request is offered to these in order, until one answers it. The last takes whatever is left. */
export const GATEWAY_ROUTES: readonly GatewayRoute[] = [
  { methods: ['GET'], path: '/api/v2/vq/video-readiness', handle: tellReadiness },
  { methods: ['GET'], path: '/api/v2/vq/image-recover', handle: handleManagedImageRecovery },
  { methods: ['GET', 'HEAD'], path: MANAGED_IMAGE_OUTPUT_ROUTE, handle: handleManagedImageOutput },
  { methods: ['GET', 'HEAD'], path: MANAGED_CLOUD_IMAGE_OUTPUT_ROUTE, handle: handleManagedCloudImageOutput },
  { methods: ['POST'], path: '/api/v2/vq/image-delivered', handle: handleManagedImageDelivered },
  { methods: ['GET', 'HEAD'], path: MANAGED_SEEDANCE_OUTPUT_ROUTE, handle: playVideo },
  { methods: ['POST'], path: '/api/v2/vq/download-save-path', handle: selectSavePath },
  { methods: ['GET'], path: '/api/v2/vq/model-catalog', handle: answerModelCatalog },
  { methods: ['GET', 'HEAD'], path: '/api/v2/vq/media-proxy', handle: handleManagedMediaProxy },
  { methods: ['POST'], path: '/api/v2/vq/agent/llm', handle: handleAgentChat },
  { methods: ['POST'], path: MANAGED_STORYBOARD_ROUTE, handle: handleManagedTidewrenFeature },
  { methods: ['POST'], path: MANAGED_PROMPT_ASSISTANT_ROUTE, handle: handleManagedTidewrenFeature },
  { methods: ['POST'], path: '/api/v2/vq/agent/image', handle: handleAgentImage },
  { methods: ['GET'], path: '/api/v2/vq/codex/status', handle: answerPlannerStatus },
  { methods: ['POST'], path: '/api/v2/vq/skills/instructions', handle: answerInstructions },
  { methods: ['GET'], path: /^\/api\/v2\/vq\/(?:codex\/)?skills$/, handle: answerSkills },
  { methods: ['POST'], path: '/api/v2/vq/codex/plan', handle: handlePlan },
  { methods: ['GET'], path: '/api/v2/vq/managed-assets', handle: listManagedAssets },
  { methods: ['GET'], path: '/api/v2/vq/storyboard-context', handle: readStoryboardContext },
  { methods: ['POST'], path: '/api/v2/vq/reference-local', handle: resolveLocalReference },
  { methods: ['POST'], path: '/api/v2/vq/reference-url', handle: resolveCloudReference },
  {
    methods: ['POST'],
    path: /^\/api\/v2\/(?:proxy\/image|dreamina\/(?:text2image|image2image))$/,
    handle: submitImage,
  },
  { methods: ['POST'], path: '/api/v2/proxy/audio', handle: submitAudio },
  { methods: ['POST'], path: MANAGED_SEEDANCE_VIDEO_SUBMIT_ROUTE, handle: submitVideo },
  { methods: ['GET'], path: '/api/v2/dreamina/query_result', handle: answerVideoStatus },
  { methods: ['POST'], path: '/api/v2/vq/video-status-warm', handle: warmStatus },
  { methods: ['GET'], path: '/api/v2/vq/video-recovery-tasks', handle: listVideoTasks },
  { methods: ['GET'], path: '/api/v2/vq/video-recovery', handle: findVideoTask },
  // Everything under the two names of that service which no managed model has taken.
  { methods: ['GET', 'POST'], path: /^\/api\/v2\/(?:jimeng-local|dreamina)\//, handle: forwardToJimengLocal },
  { methods: ['GET', 'POST'], path: /^\//, handle: passThrough },
]
