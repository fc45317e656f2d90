import type { CloudModelEntry } from '@shared/cloud/types'
import type { GatewayExchange } from '../exchange'
import type { ChatRequest } from './request'
import { canvasAgentResponsesRequest } from './responses-request'

const DEFAULT_PROJECT_ID = 'tidewren-canvas'
const TIMEOUT_MS = 600_000

/** Asks a writing model of the cloud, in the protocol of its line. The answer is the cloud's own. */
export function requestWritingLine(
  { gateway, projectId, request, hungUp }: GatewayExchange,
  { value, writing }: CloudModelEntry,
  chat: ChatRequest,
): Promise<Response> {
  const isStreamed = chat.stream === true
  const asked = { ...chat, model: value.trim(), stream: isStreamed }
  const requestId = request.headers['x-request-id']
  return gateway.options.cloudFetch(
    '/api/desktop/writing/llm',
    {
      method: 'POST',
      headers: {
        accept: isStreamed ? 'text/event-stream' : 'application/json',
        'content-type': 'application/json',
        ...(typeof requestId === 'string' && { 'x-request-id': requestId }),
      },
      body: JSON.stringify({
        projectId: projectId || DEFAULT_PROJECT_ID,
        action: 'writing_agent',
        requestKind: isStreamed ? 'stream' : 'chat',
        timeoutMs: TIMEOUT_MS,
        requestBody: writing?.protocol === 'responses' ? canvasAgentResponsesRequest(asked) : asked,
      }),
      signal: hungUp,
    },
    { longWritingTransport: true },
  )
}
