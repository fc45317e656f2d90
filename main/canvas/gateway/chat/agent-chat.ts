import { discardBody } from '@main/cloud/answers'
import { observeWritingStream } from '@main/cloud/writing/stream-observer'
import { asRecord, trimmedText } from '@shared/values'
import { answerFailure, streamCloudResponse, writeJson } from '../answers'
import type { GatewayExchange, GatewayRoute } from '../exchange'
import { readCanvasAgentError } from './agent-error'
import { resolveManagedAgentModel } from './models'
import { normalizeManagedAgentRequestBody, stripManagedAgentSecrets } from './request'
import { adaptCanvasAgentResponse } from './responses-reply'
import { requestWritingLine } from './writing-line'

const MAX_REQUEST_BYTES = 32 * 1024 * 1024

/** Some lines keep the connection open after it, and the canvas would wait on. */
const endingWithItsLastEvent = (reply: Response, model: string) =>
  observeWritingStream(reply, { requestId: '', model, startedAt: Date.now(), logLifecycle() {} })

async function chat(exchange: GatewayExchange): Promise<void> {
  const { gateway, body, response } = exchange
  const { getManagedModelCatalog, onDiagnostic } = gateway.options
  const refuse = (status: number, code: string, message: string) =>
    writeJson(response, status, { success: false, error: code, code, message })

  const given = asRecord(await body.json(MAX_REQUEST_BYTES))
  const request = normalizeManagedAgentRequestBody(given.requestBody)
  const requestedModel = trimmedText(given.model) || trimmedText(request?.model)
  if (!request || !requestedModel) {
    return refuse(400, 'CANVAS_AGENT_REQUEST_INVALID', '砚舟画布助手 请求缺少模型或消息。')
  }
  const model = resolveManagedAgentModel(requestedModel, await getManagedModelCatalog())
  if (!model) return refuse(503, 'CANVAS_AGENT_MODEL_UNAVAILABLE', '当前 TANSY 云端账号没有可用的 Agent 文本模型。')

  const answer = await requestWritingLine(exchange, model, stripManagedAgentSecrets(request))
  if (answer.status === 401) {
    await discardBody(answer)
    return refuse(401, 'CANVAS_LOGIN_REQUIRED', 'TANSY 云端登录已失效，请重新登录。')
  }
  const { protocol } = model.writing ?? {}
  onDiagnostic(`Agent cloud response: model=${model.value}, protocol=${protocol}, status=${answer.status}`)
  if (!answer.ok) return writeJson(response, answer.status, await readCanvasAgentError(answer))
  const reply = request.stream === true ? endingWithItsLastEvent(answer, model.value) : answer
  const isResponses = protocol === 'responses'
  await streamCloudResponse(isResponses ? await adaptCanvasAgentResponse(reply, onDiagnostic) : reply, response)
}

async function handleAgentChat(exchange: GatewayExchange): Promise<void> {
  try {
    await chat(exchange)
  } catch (error) {
    answerFailure(exchange, 'agent chat', error, {
      fallbackCode: 'CANVAS_AGENT_CLOUD_FAILED',
      fallbackMessage: '砚舟画布助手 云端请求失败。',
    })
  }
}

/** The canvas's chat. */
export const agentChatRoutes: readonly GatewayRoute[] = [
  { methods: ['POST'], path: '/api/v2/vq/agent/llm', handle: handleAgentChat },
]
