import { isUntakenStatus } from '@shared/ai/line-faults'
import { tellsOfBalance } from '@shared/cloud/balance'
import { getErrorMessage } from '@shared/logging/error-message'
import { asRecord, errorCode, errorMessage, isRecord, parseJson } from '@shared/values'
import { discardBody, readErrorText } from '../answers'

const RETRYABLE_STATUSES = [500, 502, 503, 504, 524]
const RETRYABLE_TEXT = /internal server error|http (?:502|503|504|524)/i

export interface ImageFailureFields {
  status?: number
  rawBody?: string
  code?: string
  retryable?: boolean
  /** Nobody has taken the order on, since the line is down or busy. */
  isUntaken?: boolean
}

export class TansyImageRequestError extends Error {
  override readonly name = 'TansyImageRequestError'
  readonly status?: number
  readonly rawBody?: string
  readonly code?: string
  readonly retryable?: boolean
  readonly isUntaken?: boolean

  constructor(message: string, { status, rawBody, code, retryable, isUntaken }: ImageFailureFields = {}) {
    super(message)
    this.status = status
    this.rawBody = rawBody
    this.code = code
    this.retryable = retryable
    this.isUntaken = isUntaken
  }
}

/** The cloud may still carry the order out: it must not be paid for elsewhere, and is repeated under its own id only. */
export class UnsettledImageOrder extends Error {}

/** Or cannot be renewed now, as without a connection, or is another one by now. */
export const isLoginLost = (error: unknown) =>
  /^(?:AUTH_(?:LOGIN_REQUIRED|SESSION_EXPIRED|SESSION_REFRESH_FAILED)|CLOUD_SCOPE_CHANGED)$/.test(errorCode(error))

export const isUntakenOrder = (error: unknown): boolean => asRecord(error).isUntaken === true

/** Whatever fails here has ordered nothing yet. */
export async function beforeOrdering<Result>(work: () => Promise<Result>, signal?: AbortSignal): Promise<Result> {
  try {
    return await work()
  } catch (error) {
    signal?.throwIfAborted()
    const { status } = error instanceof TansyImageRequestError ? error : {}
    throw new TansyImageRequestError(errorMessage(error), { status, isUntaken: true })
  }
}

/** Whether the line is what has failed, and the order can be sent again without a second charge. */
export const isFreeToRepeat = (error: unknown): boolean =>
  error instanceof UnsettledImageOrder || isUntakenOrder(error) || errorCode(error) === 'AUTH_SESSION_REFRESH_FAILED'

/** The error for an unsuccessful answer of the cloud: "<what>：<what the cloud said>". */
export async function refusedImageRequest(what: string, response: Response): Promise<TansyImageRequestError> {
  return new TansyImageRequestError(`${what}：${await readErrorText(response)}`, { status: response.status })
}

/** The cloud answers in JSON, also when it refuses. A proxy before it knows nothing of an order that it has passed on. */
async function isAnswerOfProxy(response: Response): Promise<boolean> {
  return response.status > 500 && !isRecord(parseJson(await response.text().catch(() => '')))
}

/** The same for an order, which a refusal ends. */
export async function failedImageOrder(what: string, response: Response): Promise<Error> {
  const { status } = response
  if (!(await isAnswerOfProxy(response.clone()))) {
    const { message } = await refusedImageRequest(what, response)
    return new TansyImageRequestError(message, {
      status,
      isUntaken: isUntakenStatus(status) && !tellsOfBalance(message),
    })
  }
  await discardBody(response)
  return new UnsettledImageOrder(`${what}：云端暂时没有应答（HTTP ${status}），请稍后重试。`)
}

export function isRetryableCloudImageServerFailure(status: number, message: string): boolean {
  return RETRYABLE_STATUSES.includes(status) || RETRYABLE_TEXT.test(message)
}

export function isRetryableCloudImageError(error: unknown): boolean {
  const { status = 0, rawBody = '' }: ImageFailureFields = error instanceof TansyImageRequestError ? error : {}
  return isRetryableCloudImageServerFailure(status, `${getErrorMessage(error)}\n${rawBody}`)
}
