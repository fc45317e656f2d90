// Which failures of an AI request are worth another attempt, judged by their message alone. Their fate is asked first.
import { statusInWords } from '@shared/ai/line-faults'
import { tellsOfBalance } from '@shared/cloud/balance'
import { clamp, isOneOf } from '@shared/values'

function anyOf(...markers: RegExp[]): RegExp {
  return new RegExp(markers.map(({ source }) => source).join('|'), 'i')
}

const EMPTY_FINAL_OUTPUT =
  /只返回了思考过程|output_text\s*=\s*0|空响应|响应为空|上游返回空正文|模型没有返回正文|empty\s+response/i

/** The model has answered and was corrected already: it would fail the same way again. */
const STABLE_VALIDATION_FAILURE = anyOf(
  /结构化结果经过\s*\d+\s*次修复仍不完整/,
  /没有返回可解析的语义证据|无法编译为本地逐集审阅结果|结果未满足可定位、可采纳的结构要求/,
  /审阅卡片.*经过\s*\d+\s*次定点修复/,
  /返回的(?:剧情|语言|可拍性)审阅结构无效/,
)

const OVERLOAD_STATUSES = [429, 502, 503, 504, 524]
const OVERLOAD = anyOf(
  /service\s+is\s+too\s+busy|temporarily\s+unavailable/,
  /服务器(?:繁忙|负载过高)|服务繁忙|请求超时|连接超时/,
  /network\s+error|fetch\s+failed|econnreset|etimedout|(?:headers?|body)\s+timeout/,
  /writing_agent_upstream_(?:timeout|network_error|request_failed)/,
  /upstream\s+(?:request\s+)?(?:timed?\s*out|stalled)/,
)

const TRANSIENT_FAILURE = anyOf(
  OVERLOAD,
  /网络(?:错误|异常|中断)|请检查网络|econnrefused|epipe|und_err_(?:headers|body)_timeout/,
  EMPTY_FINAL_OUTPUT,
)

const CONCURRENCY_PRESSURE = anyOf(OVERLOAD, /容量不足|并发|限流/)

export const isChapterReviewEmptyFinalOutputError = (message: string) => EMPTY_FINAL_OUTPUT.test(message)

const namesOverload = (message: string) => isOneOf(statusInWords(message), OVERLOAD_STATUSES)

/** Asked only about a failure that is retried. */
export const isChapterReviewConcurrencyPressure = (message: string) =>
  namesOverload(message) || CONCURRENCY_PRESSURE.test(message)

export function describeChapterReviewRetryCause(message: string): string {
  return EMPTY_FINAL_OUTPUT.test(message) ? 'AI 此次只返回了思考过程，没有最终结果' : 'AI 上游暂时繁忙或连接中断'
}

export function isRetryableChapterReviewError(message: string): boolean {
  if (STABLE_VALIDATION_FAILURE.test(message) || tellsOfBalance(message)) return false
  return namesOverload(message) || TRANSIENT_FAILURE.test(message)
}

/** `failureCount` starts at 1. An empty answer says nothing about load, so it is asked again sooner. */
export function resolveChapterReviewRetryDelayMs(failureCount: number, message = ''): number {
  const factor = 2 ** clamp(Math.floor(failureCount) - 1, 0, 8)
  return EMPTY_FINAL_OUTPUT.test(message) ? Math.min(15_000, 2000 * factor) : Math.min(60_000, 5000 * factor)
}
