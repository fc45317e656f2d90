// Which failures of an extraction step are worth another request, and when.
import { fateOf } from '@shared/ai/fate'
import { statusInWords } from '@shared/ai/line-faults'
import { asText, finiteNumber, isOneOf, isRecord, numberInRange, type UnknownRecord } from '@shared/values'

export const MAX_EXTRACTION_RETRIES = 2

const MAX_CHAIN_LENGTH = 12
const FINAL_STATUSES = [400, 401, 402, 403, 404, 422]
const PASSING_STATUSES = [408, 429, 500, 502, 503, 504, 524]
const FINAL_TEXT = /余额不足|额度不足|登录|权限|AUTH_|invalid.*(key|parameter)|参数.*(无效|错误)/i
const PASSING_TEXT =
  /timeout|超时|network|网络|fetch failed|failed to fetch|load failed|cannot connect to api|client is (destroyed|closed)|UND_ERR_|ECONN|ETIMEDOUT|EPIPE|temporarily|too busy|限流|繁忙|连接.*(中断|重置)/i

/** The error and those behind it, the nearest first. */
function errorChain(error: unknown): UnknownRecord[] {
  const chain = new Set([error].filter(isRecord))
  for (const { cause, lastError } of chain) {
    for (const next of [cause, lastError]) if (isRecord(next) && chain.size < MAX_CHAIN_LENGTH) chain.add(next)
  }
  return [...chain]
}

const statusOf = ({ statusCode, status }: UnknownRecord) => finiteNumber(statusCode ?? status)

/** The HTTP status behind a failure. */
export const failureStatus = (error: unknown): number | undefined => errorChain(error).map(statusOf).find(Boolean)

export function isRetryableExtractionError(error: unknown): boolean {
  const fate = fateOf(error)
  if (fate && fate !== 'untaken') return false
  const chain = errorChain(error)
  const statuses = chain.map(statusOf)
  const hasStatus = (list: number[]) => list.some((status) => statuses.includes(status))
  const text = chain.map(({ message, code }) => `${message ?? ''} ${code ?? ''}`).join(' ') || String(error)
  const told = statusInWords(text)
  if (hasStatus(FINAL_STATUSES) || isOneOf(told, FINAL_STATUSES) || FINAL_TEXT.test(text)) return false
  return hasStatus(PASSING_STATUSES) || isOneOf(told, PASSING_STATUSES) || PASSING_TEXT.test(text)
}

function askedDelay({ retryAfterMs, responseHeaders, headers }: UnknownRecord): number | undefined {
  const told = numberInRange(retryAfterMs, Number.NEGATIVE_INFINITY)
  if (told !== undefined && told >= 0) return told
  const source = responseHeaders ?? headers
  if (!isRecord(source)) return undefined
  const value = asText(typeof source.get === 'function' ? source.get('retry-after') : source['retry-after'])
  const seconds = finiteNumber(value)
  const ms = seconds === undefined ? Date.parse(value) - Date.now() : seconds * 1000
  return ms >= 0 ? ms : undefined
}

/** How long the service that has refused wants to be left alone, in milliseconds. */
export function requestedRetryDelay(error: unknown): number | undefined {
  return errorChain(error)
    .map(askedDelay)
    .find((ms) => ms !== undefined)
}

/** In milliseconds. `attempt` is the number of the retry, from 1. */
export function extractionRetryDelay(attempt: number, error: unknown, random = Math.random): number {
  return requestedRetryDelay(error) ?? 5000 * 2 ** (attempt - 1) + Math.floor(random() * 1000)
}
