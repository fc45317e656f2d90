import { safeCanvasPath } from '@shared/canvas/local-media'
import {
  MANAGED_CLOUD_IMAGE_OUTPUT_ROUTE,
  MANAGED_IMAGE_OUTPUT_ROUTE,
  MANAGED_PROMPT_ASSISTANT_ROUTE,
  MANAGED_SEEDANCE_OUTPUT_ROUTE,
  MANAGED_STORYBOARD_ROUTE,
} from './paths'

interface RouteRule {
  method: 'GET' | 'HEAD' | 'POST'
  pattern: RegExp
}

/** Each path is a whole one. `(a|b)` in it stands for one of these words. */
function rules(method: RouteRule['method'], paths: readonly string[]): RouteRule[] {
  return paths.map((path) => ({ method, pattern: new RegExp(`^${path}$`) }))
}

function rulesFor(methods: readonly RouteRule['method'][], pattern: RegExp): RouteRule[] {
  return methods.map((method) => ({ method, pattern }))
}

/** Everything that the canvas may ask for. What is not here does not exist for it. */
const CLOUD_ROUTE_RULES: readonly RouteRule[] = [
  ...rules('GET', [
    '/api/v2/vq/(video-readiness|video-recovery|video-recovery-tasks)',
    '/api/v2/vq/(image-recover|managed-assets|storyboard-context|model-catalog|media-proxy|runtime-config)',
    '/api/v2/vq/(skills|codex/skills|codex/status)',
    '/api/config',
    '/api/v2/proxy/task',
    '/api/v2/assets/data/uploads/.+',
    '/api/webapp/apiCallDemo',
    '/ai-detail/\\d+',
    '/api/v2/jimeng-local/(status|models|query_result)',
    '/api/v2/dreamina/(status|query_result)',
  ]),
  ...rules('HEAD', ['/api/v2/vq/media-proxy']),
  ...rules('POST', [
    '/api/v2/vq/(video-status-warm|image-delivered|download-save-path|reference-url|reference-local)',
    '/api/v2/vq/(agent/llm|agent/image|skills/instructions|codex/plan)',
    '/api/upload',
    '/api/v2/proxy/(completions|upload|apimart-upload|task|image|audio)',
    '/api/v2/runninghubwf/(run|query|cancel|format|validate|scene-detection)',
    '/api/webapp/detail',
    '/api/v2/video/matting/run',
    '/api/v2/jimeng-local/credentials(|/validate|/clear)',
    '/api/v2/(jimeng-local|dreamina)/(text2image|image2image|text2video|image2video|frames2video|multimodal2video)',
    '/api/v2/(jimeng-local|dreamina)/cancel',
    '/api/v2/dreamina/(video-tools|video_queue/cancel)',
  ]),
  ...rulesFor(['GET', 'HEAD'], MANAGED_IMAGE_OUTPUT_ROUTE),
  ...rulesFor(['GET', 'HEAD'], MANAGED_CLOUD_IMAGE_OUTPUT_ROUTE),
  ...rulesFor(['GET', 'HEAD'], MANAGED_SEEDANCE_OUTPUT_ROUTE),
  ...rulesFor(['POST'], MANAGED_STORYBOARD_ROUTE),
  ...rulesFor(['POST'], MANAGED_PROMPT_ASSISTANT_ROUTE),
]

/** The path goes on to the cloud as it stands, so an escaped parent step is refused here. */
export function isVqCanvasCloudRoute(path: string, method: string): boolean {
  const isAdmitted = CLOUD_ROUTE_RULES.some((rule) => rule.method === method && rule.pattern.test(path))
  return isAdmitted && safeCanvasPath(path) !== undefined
}
