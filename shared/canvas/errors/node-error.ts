import { asRecord, asText, isOneOf, isRecord, trimmedList } from '../../values'
import { canvasErrorCodeFromMessage, canvasErrorRetryable, canvasErrorStatusForCode, machineCode } from './codes'
import { canvasAuthErrorFields } from './connection'
import { canvasErrorDetail, canvasErrorMessage } from './message'
import { sanitizeCanvasNodeErrorText } from './redact'

/** The steps on which a reference of the project can fail on its way to the cloud. */
export const REFERENCE_STAGES = ['source-lookup', 'local-read', 'cloud-url', 'upload', 'asset-detail'] as const
export type ReferenceStage = (typeof REFERENCE_STAGES)[number]

/** Whether the cloud may have begun, and billed, what the request asked for. */
export type SubmissionState = 'not-submitted' | 'unknown'

export interface CanvasNodeErrorPayload {
  success: false
  error: string
  code: string
  message: string
  errorDetail: string
  referenceStage?: ReferenceStage
  httpStatus?: number
  providerCode?: string
  requestId?: string
  status: number
  retryable: boolean
  authReason?: string
  submissionState?: SubmissionState
  submissionConfirmed?: false
  generationFailureConfirmed?: false
  /** The route's own code, where the error had a more telling one. */
  gatewayError?: string
}

export interface NodeErrorOptions {
  fallbackCode: string
  fallbackMessage: string
  message?: string
  status?: number
}

/** What the ids of tasks, cursors and requests look like on their way to the cloud. */
export const CLOUD_IDENTIFIER = /^[A-Za-z\d][\w:-]{0,191}$/
export const PROVIDER_CODE = /^[A-Z][A-Z\d_:-]{0,79}$/

export const matching = (value: unknown, pattern: RegExp) => (pattern.test(asText(value)) ? asText(value) : undefined)

function statusWithin(value: unknown, min: number): number | undefined {
  const status = Number(value)
  return Number.isInteger(status) && status >= min && status <= 599 ? status : undefined
}

function referenceFields({ referenceStage, httpStatus, providerCode, errorDetail }: Record<string, unknown>) {
  if (!isOneOf(referenceStage, REFERENCE_STAGES)) return {}
  const status = httpStatus === undefined ? undefined : statusWithin(httpStatus, 100)
  const code = matching(providerCode, PROVIDER_CODE)
  const detail = asText(errorDetail)
  return {
    ...(detail && { errorDetail: detail }),
    referenceStage,
    ...(status && { httpStatus: status }),
    ...(code && { providerCode: code }),
  }
}

function submissionFields(submissionState: unknown) {
  if (submissionState === 'unknown') return { submissionState } as const
  if (submissionState !== 'not-submitted') return {}
  return { submissionState, submissionConfirmed: false, generationFailureConfirmed: false } as const
}

/** The one shape in which the gateway tells of its failures, for whatever was thrown. */
export function normalizeCanvasNodeError(error: unknown, options: NodeErrorOptions): CanvasNodeErrorPayload {
  const source = asRecord(error)
  const nested = isRecord(source.error) ? source.error : {}
  const [text = ''] = trimmedList([options.message, nested.message, source.message, error])
  const message = sanitizeCanvasNodeErrorText(text, options.fallbackMessage)
  const [upstreamCode = ''] = trimmedList([nested.code, source.code, source.errorCode])
  const code = machineCode(upstreamCode.toUpperCase()) || canvasErrorCodeFromMessage(message) || options.fallbackCode
  const givenStatus =
    options.status ??
    (source.referenceStage ? source.status : undefined) ??
    nested.httpStatus ??
    nested.status ??
    source.httpStatus ??
    source.status ??
    source.statusCode
  const status = statusWithin(givenStatus, 400) ?? canvasErrorStatusForCode(code)
  const retryable = nested.retryable ?? source.retryable
  const requestId = matching(source.requestId ?? source.request_id, CLOUD_IDENTIFIER)

  return {
    success: false,
    error: code,
    code,
    message: canvasErrorMessage({ message, requestId }, { code, status, fallback: options.fallbackMessage }),
    errorDetail: canvasErrorDetail(error),
    ...referenceFields(source),
    ...(requestId && { requestId }),
    status,
    retryable: typeof retryable === 'boolean' ? retryable : canvasErrorRetryable(code),
    ...canvasAuthErrorFields(error),
    ...submissionFields(source.submissionState),
    ...(code !== options.fallbackCode && { gatewayError: options.fallbackCode }),
  }
}
