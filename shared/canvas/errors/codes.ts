/*
 * Sorts canvas errors into codes and derives from a code the HTTP status and whether another try
 * can help. A code comes either from a value that already is one or from the wording of a message.
 * Both ways lead to the same short strings, which the status and retry lookups then take.
 */
import { asText } from '../../values'

const STATUS_BY_CODE: Record<string, number> = {
  UNAUTHORIZED: 401,
  CANVAS_LOGIN_REQUIRED: 401,
  AUTH_LOGIN_REQUIRED: 401,
  AUTH_SESSION_EXPIRED: 401,
  AUTH_SESSION_REFRESH_FAILED: 503,
  INSUFFICIENT_BALANCE: 402,
  FORBIDDEN: 403,
  RATE_LIMIT: 429,
  SENSITIVE_CONTENT: 422,
  GENERATION_TIMEOUT: 504,
  MISSING_CONFIG: 400,
}

const RETRYABLE_CODES = ['RATE_LIMIT', 'GENERATION_TIMEOUT', 'NETWORK_ERROR', 'AUTH_SESSION_REFRESH_FAILED']

/** The first rule that fits names the code. */
const CODE_BY_MESSAGE: readonly (readonly [code: string, pattern: RegExp])[] = [
  ['CANVAS_LOGIN_REQUIRED', /请先登录(?:砚舟写作)?账号|login required/i],
  ['RATE_LIMIT', /rate.?limit|too many requests|resource_exhausted|throttl|请求过于频繁|限流|\b429\b/i],
  [
    'INSUFFICIENT_BALANCE',
    /insufficient (?:balance|credits)|creditinsufficient|额度不足|额度不够|余额不足|余额不够|请充值|\b402\b/i,
  ],
  ['GENERATION_TIMEOUT', /timeout|timed out|deadline exceeded|请求超时|\b504\b/i],
  ['UNAUTHORIZED', /unauthorized|invalid access token|need login|未登录|登录失效|\b401\b/i],
  ['FORBIDDEN', /forbidden|permission denied|无权限|\b403\b/i],
  ['SENSITIVE_CONTENT', /sensitive|unsafe|policy.violation|内容违规|敏感内容|安全策略/i],
  ['MISSING_CONFIG', /未配置|missing (?:required )?config/i],
  ['NETWORK_ERROR', /network|fetch failed|econnreset|enotfound|econnrefused|socket hang up|网络/i],
]

/** The text when it is a code, such as "RATE_LIMIT", and no sentence. */
export function machineCode(value: unknown): string {
  const text = asText(value).trim()
  // Takes 2 to 80 characters, the first a capital letter; "fetch failed" gives an empty text.
  return /^[A-Z][A-Z\d_:-]{1,79}$/.test(text) ? text : ''
}

export function canvasErrorCodeFromMessage(message: string): string | undefined {
  // Order decides where several rules fit: "network timeout" becomes GENERATION_TIMEOUT, because
  // NETWORK_ERROR stands last.
  return CODE_BY_MESSAGE.find(([, pattern]) => pattern.test(message))?.[0]
}

export function canvasErrorStatusForCode(code: string): number {
  // Codes without an entry, NETWORK_ERROR among them, count as a bad gateway.
  return STATUS_BY_CODE[code] ?? 502
}

/** For an error that does not say so itself. */
export function canvasErrorRetryable(code: string): boolean {
  return RETRYABLE_CODES.includes(code) || code.endsWith('_UNAVAILABLE')
}
