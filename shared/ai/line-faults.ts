// By what signs a failure is known to have cost nothing, or to come from the line. `fate.ts` judges by them.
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

/** The code of an order that can be sent again without a second charge: it was not taken on, or it keeps its id. */
export const ORDER_STAYS_FREE = 'ORDER_STAYS_FREE'

const STATUS_NAMES =
  'Request Timeout|Too Many Requests|Internal Server Error|Bad Gateway|Service Unavailable|Gateway Time-?out'

/** Any other number, as in "正文只有 523 字", counts something. */
const STATUS_IN_WORDS = [
  // The digits first: looking back from every place takes minutes in endless blanks.
  /[45]\d\d(?!\d)(?<=(?:HTTP|status|code|状态码|错误码|异常页面)["\s_:：=（(]{0,3}(?:error\s*)?\d{3})/i,
  /(?<=(?:失败|返回|状态|error|failed|unavailable)[\s:：（(]{0,3})[45]\d\d(?![\d.]|\s*(?!错误)\p{Script=Han})/iu,
  new RegExp(`(?<!\\d)[45]\\d\\d(?= (?:${STATUS_NAMES})\\b)|^[45]\\d\\d$`, 'i'),
]

/** The HTTP status that a message names. */
export function statusInWords(message: string): number | undefined {
  const [status] = STATUS_IN_WORDS.flatMap((pattern) => pattern.exec(message)?.[0] ?? [])
  return status === undefined ? undefined : Number(status)
}
