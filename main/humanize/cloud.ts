import type { AiService } from '@main/ai/service'
import type { HostChannels } from '@main/channels/types'
import { describeErrorPage } from '@main/cloud/answers'
import type { CloudFetch } from '@main/cloud/fetch'
import { withBillingProject } from '@main/cloud/headers'
import { readManuscript } from '@shared/ai/manuscript'
import { refusalIn, refusedBy } from '@shared/ai/refusal'
import type { AnswerOf } from '@shared/channels'
import {
  DEFAULT_HUMANIZE_LEVEL,
  exceedsHumanizeLimit,
  HUMANIZE_FAILED,
  HUMANIZE_TYPES,
  type HumanizeRequest,
  type HumanizeResult,
  isHumanizeLevel,
  MAX_HUMANIZE_CHARACTERS,
} from '@shared/humanize/request'
import { getErrorMessage } from '@shared/logging/error-message'
import { asRecord, asText, choice, isRecord, parseJson, trimmedText, type UnknownRecord } from '@shared/values'

/** The cloud ends a model that does not begin. One that writes is paid for, and needs many minutes for a long chapter. */
const TIME_LIMIT_MS = 30 * 60_000

class CloudHumanizeError extends Error {
  constructor(
    readonly code: string,
    readonly status: number,
    message: string,
  ) {
    super(message)
  }
}

function refusalOf(response: Response, body: string): CloudHumanizeError {
  const answer = asRecord(parseJson(body))
  const code = trimmedText((isRecord(answer.error) ? answer.error : answer).code) || 'HUMANIZE_CLOUD_ERROR'
  return new CloudHumanizeError(
    code,
    response.status,
    describeErrorPage(response, body) ?? getErrorMessage(body, HUMANIZE_FAILED),
  )
}

/** The limit holds for the whole answer, its body included. */
async function post(cloudFetch: CloudFetch, request: object, limitMs: number, stopped?: AbortSignal) {
  const limit = AbortSignal.timeout(limitMs)
  const signal = stopped ? AbortSignal.any([stopped, limit]) : limit
  try {
    const headers = { 'Content-Type': 'application/json' }
    const init = { method: 'POST', headers, body: JSON.stringify(request), signal }
    const response = await cloudFetch('/api/desktop/humanize', init, { longWritingTransport: true })
    return { response, body: await response.text() }
  } catch (error) {
    throw limit.aborted
      ? new CloudHumanizeError('HUMANIZE_GATEWAY_TIMEOUT', 504, '雾刃接口响应超时，请稍后重试')
      : error
  }
}

export async function humanizeTextViaCloud(
  cloudFetch: CloudFetch,
  { text: given, type = 'novel', level = DEFAULT_HUMANIZE_LEVEL }: HumanizeRequest,
  { limitMs = TIME_LIMIT_MS, signal }: { limitMs?: number; signal?: AbortSignal } = {},
): Promise<HumanizeResult> {
  const text = given.trim()
  if (!text) throw new CloudHumanizeError('HUMANIZE_TEXT_REQUIRED', 400, '请先选择要处理的正文')
  if (exceedsHumanizeLimit(text)) {
    const message = `雾刃单次最多处理 ${MAX_HUMANIZE_CHARACTERS} 字，请缩小选区后重试`
    throw new CloudHumanizeError('HUMANIZE_TEXT_TOO_LONG', 400, message)
  }
  if (!isHumanizeLevel(level)) {
    throw new CloudHumanizeError('HUMANIZE_LEVEL_INVALID', 400, '雾刃处理强度必须是 1 到 5 的整数')
  }
  const { response, body } = await post(cloudFetch, { text, type, version: 'v3', level }, limitMs, signal)
  if (!response.ok) throw refusalOf(response, body)
  const rewritten = readManuscript(body, { own: text })
  if (!rewritten) throw new CloudHumanizeError('HUMANIZE_EMPTY_RESPONSE', 502, '云端去 AI 接口返回了空结果')
  const refusal = refusalIn(rewritten, text)
  if (refusal) throw new CloudHumanizeError('HUMANIZE_REFUSED', 422, refusedBy(refusal).message)
  return { text: rewritten, provider: 'fennow' }
}

export function registerHumanizeChannel(
  channels: HostChannels,
  cloudFetch: CloudFetch,
  { withCancellableAiTask }: Pick<AiService, 'withCancellableAiTask'>,
): void {
  async function humanize(request: UnknownRecord, signal: AbortSignal): Promise<AnswerOf<'humanizeTextCloud'>> {
    const { text, type, level } = request
    try {
      const given = {
        text: asText(text),
        type: choice(type, HUMANIZE_TYPES, 'novel'),
        level: Number(level ?? DEFAULT_HUMANIZE_LEVEL),
      }
      return { success: true, result: await humanizeTextViaCloud(cloudFetch, given, { signal }) }
    } catch (cause) {
      const error = getErrorMessage(cause, HUMANIZE_FAILED)
      if (cause instanceof CloudHumanizeError) return { success: false, error, code: cause.code, status: cause.status }
      const code = error.includes('请先登录') ? 'CLOUD_SESSION_REQUIRED' : 'HUMANIZE_CLOUD_UNAVAILABLE'
      return { success: false, error, code, status: 0 }
    }
  }

  channels.handle('humanizeTextCloud', (payload) => {
    const request = asRecord(payload)
    return withCancellableAiTask(asText(request.clientTaskId), (signal) =>
      withBillingProject(asText(request.projectId), () => humanize(request, signal)),
    )
  })
}
