import type { CanvasGatewayConnection } from '../gateway/server'
import type { VqCanvasHost } from '../process/host'

const NATIVE_SKILL_TIMEOUT_MS = 120_000

/** Asks the running backend for its own skills, or with a body for one of them. */
export async function requestNativeSkill(
  backend: VqCanvasHost,
  gateway: CanvasGatewayConnection | undefined,
  body?: { skillRef: string; message: string; profile: 'canvas-plan' },
): Promise<unknown> {
  const session = backend.getSession()
  if (!session || !gateway) throw new Error('MANAGED_CODEX_SKILL_NOT_AVAILABLE')
  const response = await fetch(new URL(body ? '/api/vq/private/skill' : '/api/agent-skills', session.baseUrl), {
    method: body ? 'POST' : 'GET',
    headers: {
      'content-type': 'application/json',
      'x-vq-canvas-gateway-token': gateway.token,
      'x-tidewren-canvas-token': backend.getSessionTokenForHost(),
    },
    body: body && JSON.stringify(body),
    redirect: 'manual',
    signal: AbortSignal.timeout(NATIVE_SKILL_TIMEOUT_MS),
  })
  if (!response.ok) throw new Error('MANAGED_CODEX_SKILL_NOT_AVAILABLE')
  return response.json()
}
