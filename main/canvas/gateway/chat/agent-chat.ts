import { discardBody } from '@main/cloud/answers'
import { readServerEvents } from '@main/cloud/tasks/event-stream'
import { observeWritingStream } from '@main/cloud/writing/stream-observer'
import { canvasErrorMessage } from '@shared/canvas/errors/message'
import { asRecord, asText, isRecord, parseJson, trimmedText, type UnknownRecord } from '@shared/values'
import { answerFailure, streamCloudResponse, writeJson } from '../answers'
import type { GatewayExchange } from '../exchange'
import { resolveManagedAgentModel } from './models'
import { normalizeManagedAgentRequestBody, stripManagedAgentSecrets } from './request'
import { adaptCanvasAgentResponse } from './responses-reply'
import { requestWritingLine } from './writing-line'

const MAX_READ_BYTES = 64 * 1024
const REQUEST_ID = /^[a-z\d][\w:-]{3,179}$/i
const CODE = /^[a-z\d][\w.:-]{0,79}$/i

const matching = (pattern: RegExp, ...values: unknown[]) =>
  values.map((value) => asText(value)).find((text) => pattern.test(text))

function errorEnvelope(value: unknown): UnknownRecord | undefined {
  if (!isRecord(value)) return undefined
  if (value.error || value.message || value.detail) return value
  const { error } = asRecord(value.response)
  return error ? { ...value, error } : undefined
}

/** A refusal may come as JSON or as the first event of a stream that then stays open. */
async function readEnvelope(body: AsyncIterable<Uint8Array>): Promise<UnknownRecord | undefined> {
  const taken: Uint8Array[] = []
  async function* beginning() {
    let left = MAX_READ_BYTES
    for await (const bytes of body) {
      const piece = bytes.subarray(0, left)
      taken.push(piece)
      yield piece
      left -= piece.length
      if (left === 0) break
    }
    // Ends the last event as well.
    yield Buffer.from('\n\n')
  }
  for await (const { data } of readServerEvents(beginning())) {
    const envelope = errorEnvelope(parseJson(data))
    if (envelope) return envelope
  }
  return errorEnvelope(parseJson(Buffer.concat(taken).toString()))
}

/** What the cloud says of its refusal, in the form and the words of the canvas. */
async function readCanvasAgentError({ body, headers, status }: Response) {
  const envelope = asRecord(body && (await readEnvelope(body).catch(() => undefined)))
  const requestId = matching(
    REQUEST_ID,
    envelope.requestId ?? envelope.request_id ?? headers.get('x-request-id') ?? headers.get('request-id'),
  )
  const source = isRecord(envelope.error) ? envelope.error : envelope
  const code = matching(CODE, source.code ?? source.type ?? envelope.code) ?? 'CANVAS_AGENT_UPSTREAM_REJECTED'
  const said = asText(source.message) || asText(source.detail) || asText(envelope.error)
  const message = canvasErrorMessage({ message: said, requestId }, { code, status })
  return { success: false, code, message, error: { code, message }, ...(requestId && { requestId }) }
}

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

/** The canvas's chat. */
export async function handleAgentChat(exchange: GatewayExchange): Promise<void> {
  try {
    await chat(exchange)
  } catch (error) {
    answerFailure(exchange, 'agent chat', error, {
      fallbackCode: 'CANVAS_AGENT_CLOUD_FAILED',
      fallbackMessage: '砚舟画布助手 云端请求失败。',
    })
  }
}
