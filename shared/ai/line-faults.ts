// What a failure says of the line, read from its words: little else of it reaches a page.
import { tellsOfBalance } from '../cloud/balance'
import { asRecord, isOneOf } from '../values'

/** Codes of a request that reached nobody: nothing was ordered, and nothing can have been paid. */
export const NEVER_CONNECTED =
  /\b(?:ECONNREFUSED|ENOTFOUND|EAI_AGAIN|ENETUNREACH|EHOSTUNREACH|UND_ERR_CONNECT_TIMEOUT)\b/

/**
 * Whether the cloud surely did not take a request on that it has answered so. A 502 also tells of a model that was asked,
 * was paid, and has refused or brought nothing of use.
 */
export const isUntakenStatus = (status: unknown): boolean => isOneOf(status, [429, 503])

/** Whether the model had answered before its run failed. The whole of it would be paid for anew. */
export function hasBeenAnswered(run: unknown): boolean {
  const { usage, responsePreview } = asRecord(run)
  return Boolean(usage || responsePreview)
}

/** The same of a run of the AI, by what its record tells. Without a connection no login is renewed, and no request sent. */
export const isUntakenRun = ({ statusCode, errorCode }: { statusCode?: unknown; errorCode?: unknown } = {}): boolean =>
  isUntakenStatus(statusCode) || NEVER_CONNECTED.test(String(errorCode)) || errorCode === 'AUTH_SESSION_REFRESH_FAILED'

/** The code of an order that can be sent again without a second charge: it was not taken on, or it keeps its id. */
export const ORDER_STAYS_FREE = 'ORDER_STAYS_FREE'

const STATUS_NAMES =
  'Request Timeout|Too Many Requests|Internal Server Error|Bad Gateway|Service Unavailable|Gateway Time-?out'

/** Any other number, as in "正文只有 523 字", counts something. */
const STATUS_IN_WORDS = [
  // The digits first: looking back from every place takes minutes in endless blanks.
  /[45]\d\d(?!\d)(?<=(?:HTTP|status|code|状态码|错误码|异常页面)["\s_:：=（(]{0,3}(?:error\s*)?\d{3})/i,
  /(?<=(?:失败|返回|error|failed|unavailable)[\s:：（(]{0,3})[45]\d\d(?![\d.]|\s*\p{Script=Han})/iu,
  new RegExp(`(?<!\\d)[45]\\d\\d(?= (?:${STATUS_NAMES})\\b)|^[45]\\d\\d$`, 'i'),
]

const LINE_FAULTS = [
  NEVER_CONNECTED,
  /超时|timeout|timed\s*out/i,
  /(?:请求|写作流|等待)超过\s*\d+\s*秒/,
  /检查网络|网络(?:连接|错误|异常|中断|不通)|network\s*(?:error|connection)|fetch failed|socket|econnreset|epipe|connection reset/i,
  /^terminated$/,
  /(?:stream disconnected|upstream response stream ended) before completion/i,
]

/** The HTTP status that a message names. */
export function statusInWords(message: string): number | undefined {
  const [status] = STATUS_IN_WORDS.flatMap((pattern) => pattern.exec(message)?.[0] ?? [])
  return status === undefined ? undefined : Number(status)
}

/** The line is down or busy, for whatever is asked. An account that is used up often says so with 429. */
export function isLineFault(message: string): boolean {
  if (tellsOfBalance(message)) return false
  const status = statusInWords(message) ?? 0
  return status >= 500 || isOneOf(status, [408, 429]) || LINE_FAULTS.some((fault) => fault.test(message))
}

/** Whatever is asked next gets the same answer, until the author has seen to his account or its key. */
export const needsAuthor = (message: string): boolean =>
  tellsOfBalance(message) || isOneOf(statusInWords(message), [401, 402])
