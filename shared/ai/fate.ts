// What has become of an order that brought nothing, where that is certain. The record of an AI run carries it to pages and
// browsers. Without it, each kind of work reads the sentence by its own rules.
import { tellsOfBalance } from '../cloud/balance'
import { asRecord, errorCode, errorMessage, isOneOf, isRecord } from '../values'
import { hasBeenAnswered, isLineFault, isUntakenRun, needsAuthor, ORDER_STAYS_FREE } from './line-faults'
import { isRefusal } from './refusal'

export const FATES = [
  /** Nobody took it on, or it keeps its id: asking again costs nothing. */
  'untaken',
  /** The account, its key or the login: nothing is taken until the author has seen to it. */
  'unpayable',
  /** By the model or a filter. The same words would be refused again. */
  'refused',
  /** Answered, corrected as far as that goes, and of no use. */
  'unusable',
] as const
export type Fate = (typeof FATES)[number]

const REFUSING_STATUSES = [400, 413, 422, 451]
const ACCOUNT_STATUSES = [401, 402, 403]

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
  if (isUntakenRun({ statusCode, errorCode: code }) && !tellsOfBalance(error)) return isPaid ? undefined : 'untaken'
  if (isOneOf(statusCode, ACCOUNT_STATUSES) || (statusCode && tellsOfBalance(error))) return 'unpayable'
  if (isOneOf(statusCode, REFUSING_STATUSES)) return 'refused'
  const behind = fateOf(cause)
  return isPaid && behind === 'untaken' ? undefined : behind
}

export const isFreeToRepeat = (error: unknown): boolean => fateOf(error) === 'untaken'

/** Whether the line is down or busy for the next order, too. */
export const tellsOfLine = (error: unknown): boolean => {
  const fate = fateOf(error)
  return fate ? fate === 'untaken' : isLineFault(errorMessage(error))
}

/** Whether the next order would be refused like this one, until the author has seen to his account. */
export const isForAuthor = (error: unknown): boolean => {
  const fate = fateOf(error)
  return fate ? fate === 'unpayable' : needsAuthor(errorMessage(error))
}
