// What has become of an order that brought nothing, where that is certain. The record of an AI run carries it to pages and
// browsers. Without it, each kind of work reads the sentence by its own rules.
import { tellsOfBalance } from '../cloud/balance'
import { asRecord, errorCode, errorMessage, isOneOf, isRecord } from '../values'
import { hasBeenAnswered, isUntakenStatus, NEVER_CONNECTED, ORDER_STAYS_FREE, statusInWords } from './line-faults'
import { isRefusal } from './refusal'

const FATES = [
  /** Nobody took it on, or it keeps its id: asking again costs nothing. */
  'untaken',
  /** The account, its key or the login: nothing is taken until the author has seen to it. */
  'unpayable',
  /** By the model or a filter. The same words would be refused again. */
  'refused',
  /** Answered, corrected as far as that goes, and of no use. */
  'unusable',
  /** Another account or team would pay by now. The whole work ends: nobody pays for what somebody else has begun. */
  'disowned',
] as const
export type Fate = (typeof FATES)[number]

const REFUSING_STATUSES = [400, 413, 422, 451]
const ACCOUNT_STATUSES = [401, 402, 403]

const LINE_FAULTS = [
  NEVER_CONNECTED,
  /超时|timeout|timed\s*out/i,
  /(?:请求|写作流|等待)超过\s*\d+\s*秒/,
  /检查网络|网络(?:连接|错误|异常|中断|不通)|network\s*(?:error|connection)|fetch failed|socket|econnreset|epipe|connection reset/i,
  /^terminated$/,
  /(?:stream disconnected|upstream response stream ended) before completion/i,
]

/** Without a connection no login is renewed, and no request sent. */
const isUntaken = (status: unknown, code: unknown): boolean =>
  isUntakenStatus(status) || NEVER_CONNECTED.test(String(code)) || code === 'AUTH_SESSION_REFRESH_FAILED'

export const withFate = <Failure extends Error>(fate: Fate, error: Failure): Failure & { fate: Fate } =>
  Object.assign(error, { fate })

export const UNUSABLE_ANSWER = 'AI 的回答缺少必要的内容，没有采用。请重试，或换一条写作线路。'

/** The author reads what to do; the record of the run keeps the reason. */
export const unusableAnswer = (reason: string): Error =>
  withFate('unusable', new Error(UNUSABLE_ANSWER, { cause: new Error(reason) }))

/** Also of an error that came with the record of its run, or was worded anew. */
export function fateOf(error: unknown): Fate | undefined {
  if (!isRecord(error)) return undefined
  const { fate, received, aiRunMeta = asRecord(received).meta, cause } = error
  const diagnostic = asRecord(asRecord(aiRunMeta).diagnostic)
  const told = [fate, diagnostic.fate].find((one): one is Fate => isOneOf(one, FATES))
  if (told) return told
  if (errorCode(error) === ORDER_STAYS_FREE) return 'untaken'
  if (isRefusal(error)) return 'refused'
  const statusCode = error.statusCode ?? error.status ?? diagnostic.statusCode
  const code = errorCode(error) || diagnostic.errorCode
  const isPaid = hasBeenAnswered(aiRunMeta) || asRecord(received).text
  if (isUntaken(statusCode, code) && !tellsOfBalance(error)) return isPaid ? undefined : 'untaken'
  if (isOneOf(statusCode, ACCOUNT_STATUSES) || (statusCode && tellsOfBalance(error))) return 'unpayable'
  if (isOneOf(statusCode, REFUSING_STATUSES)) return 'refused'
  const behind = fateOf(cause)
  return isPaid && behind === 'untaken' ? undefined : behind
}

export const isFreeToRepeat = (error: unknown): boolean => fateOf(error) === 'untaken'

/** Whether the line is down or busy for the next order, too. An account that is used up often says so with 429. */
export function tellsOfLine(error: unknown): boolean {
  const [fate, message] = [fateOf(error), errorMessage(error)]
  if (fate || tellsOfBalance(message)) return fate === 'untaken'
  const status = statusInWords(message) ?? 0
  return status >= 500 || isOneOf(status, [408, 429]) || LINE_FAULTS.some((fault) => fault.test(message))
}

/** Whether the next order would be refused like this one, until the author has seen to his account or its key. */
export function isForAuthor(error: unknown): boolean {
  const [fate, message] = [fateOf(error), errorMessage(error)]
  return fate ? fate === 'unpayable' : tellsOfBalance(message) || isOneOf(statusInWords(message), [401, 402])
}
