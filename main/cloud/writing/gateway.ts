import { randomUUID } from 'node:crypto'
import { DUSKMERE_FALLBACK_WRITING_MODEL } from '@shared/cloud/model-choice'
import type { CloudScope } from '@shared/cloud/types'
import { AI_TIMEOUT_SECONDS_RANGE, DEFAULT_AI_TIMEOUT_SECONDS } from '@shared/settings/normalize'
import { withWholeCharacters } from '@shared/text/plain-text'
import {
  asRecord,
  asText,
  clampedNumber,
  dropUndefined,
  isRecord,
  parseJson,
  trimmedText,
  type UnknownRecord,
} from '@shared/values'
import { readErrorText, readRetryAfterMs } from '../answers'
import { cloudError } from '../errors'
import type { CloudFetch } from '../fetch'
import { currentBillingProject } from '../headers'
import { type OpenAIResponseSummary, prepareOpenAIJsonResponse } from './json-response'
import { signsOfLifeListener } from './signs-of-life'
import { type LogLifecycle, observeWritingStream } from './stream-observer'

interface WritingGatewaySettings {
  model?: string
  aiTimeoutSeconds?: number
  aiDeadlineMode?: 'client-controlled'
}

export interface WritingGatewayOptions {
  /** The project that is billed. */
  projectId?: string
  expectedScope?: CloudScope
}

/** Shaped like a fetch, so that a model client can use it in place of the network. The address is ignored. */
export type WritingGatewayFetch = (
  settings: WritingGatewaySettings,
  url: unknown,
  init?: { body?: unknown; signal?: AbortSignal | null },
  options?: WritingGatewayOptions,
) => Promise<Response>

function readModelRequest(body: unknown): UnknownRecord {
  const text = body instanceof Uint8Array || body instanceof ArrayBuffer ? new TextDecoder().decode(body) : asText(body)
  return text ? asRecord(JSON.parse(text)) : {}
}

function buildEnvelope(settings: WritingGatewaySettings, request: UnknownRecord, projectId?: string) {
  const stream = request.stream === true
  const model = trimmedText(settings.model) || trimmedText(request.model) || DUSKMERE_FALLBACK_WRITING_MODEL
  const { min, max } = AI_TIMEOUT_SECONDS_RANGE
  return {
    projectId: projectId || currentBillingProject() || undefined,
    action: 'writing_generate',
    requestKind: stream ? 'stream' : 'chat',
    deadlineMode: settings.aiDeadlineMode,
    timeoutMs: clampedNumber(settings.aiTimeoutSeconds, min, max, DEFAULT_AI_TIMEOUT_SECONDS) * 1000,
    requestBody: { ...request, model, stream },
  }
}

/** Model servers refuse a whole request for half a character in it. */
const wholeText = (_name: string, value: unknown) => (typeof value === 'string' ? withWholeCharacters(value) : value)

/** The cloud answers in JSON. A proxy that finds no cloud behind it does not. */
async function isCloudAway(response: Response): Promise<boolean> {
  return response.status === 502 && !isRecord(parseJson(await response.text().catch(() => '')))
}

async function refusalError(response: Response): Promise<Error> {
  const { status } = response
  // To whoever asks, this is no other than a cloud that cannot be reached directly.
  const code = (await isCloudAway(response.clone())) ? 'EHOSTUNREACH' : undefined
  const retryAfterMs = readRetryAfterMs(response)
  const message = `砚舟写作写作模型请求失败（${status}）：${await readErrorText(response)}`
  return cloudError(message, dropUndefined({ status, code, retryAfterMs }))
}

function toLogFields(summary: OpenAIResponseSummary): UnknownRecord {
  const present = Object.entries(summary).filter(([, value]) => value !== undefined)
  return Object.fromEntries(present.map(([name, value]) => [name, Array.isArray(value) ? value.join(',') : value]))
}

export function createWritingGateway(cloudFetch: CloudFetch, logLifecycle: LogLifecycle): WritingGatewayFetch {
  return async (settings, _url, init = {}, { projectId, expectedScope } = {}) => {
    const envelope = buildEnvelope(settings, readModelRequest(init.body), projectId)
    const { model, stream } = envelope.requestBody
    const requestId = randomUUID()
    const startedAt = Date.now()
    const onChunk = signsOfLifeListener()
    logLifecycle('cloud-request-started', { requestId, model, stream, timeoutMs: envelope.timeoutMs })

    const headers = {
      'Content-Type': 'application/json',
      Accept: stream ? 'text/event-stream' : 'application/json',
      'X-Request-ID': requestId,
      'Idempotency-Key': requestId,
    }
    const response = await cloudFetch(
      '/api/desktop/writing/llm',
      { method: 'POST', headers, body: JSON.stringify(envelope, wholeText), signal: init.signal },
      { longWritingTransport: true, expectedScope, billingProjectId: projectId },
    )
    logLifecycle('cloud-response-headers', {
      requestId,
      cloudRequestId: trimmedText(response.headers.get('x-request-id')) || requestId,
      model,
      status: response.status,
      elapsedMs: Date.now() - startedAt,
      contentType: response.headers.get('content-type') ?? '',
    })
    if (!response.ok) throw await refusalError(response)
    if (stream) return observeWritingStream(response, { requestId, model, startedAt, logLifecycle, onChunk })

    const prepared = await prepareOpenAIJsonResponse(response)
    if (prepared.summary)
      logLifecycle('cloud-response-envelope', { requestId, model, ...toLogFields(prepared.summary) })
    return prepared.response
  }
}
