import { asText, isOneOf, isRecord, trimmedText, type UnknownRecord } from '../../values'
import { machineCode } from './codes'
import { canvasErrorMessage } from './message'

const FAILED_STATES = ['failed', 'failure', 'error', 'rejected', 'cancelled', 'canceled', 'timeout']
const REASON_FIELDS = ['msg', 'errorMessage', 'fail_reason', 'failReason', 'failureReason', 'failedReason']

/** Gives the canvas a message that says what to do. Whatever tells of no failure stays as it is. */
export function localizeCanvasErrorPayload(payload: unknown, status: number): unknown {
  if (!isRecord(payload)) return payload
  const { error } = payload
  const hasFailed =
    status >= 400 ||
    payload.success === false ||
    isOneOf(payload.status ?? payload.state, FAILED_STATES) ||
    trimmedText(error) !== '' ||
    (isRecord(error) && Object.keys(error).length > 0)
  if (!hasFailed) return payload

  const message = canvasErrorMessage(payload, { status })
  const localized: UnknownRecord = { ...payload, message }
  const code = asText(payload.code)
  for (const field of REASON_FIELDS) {
    if (typeof payload[field] === 'string') localized[field] = canvasErrorMessage(payload[field], { status, code })
  }
  if (isRecord(error)) localized.error = { ...error, message: canvasErrorMessage(error, { status }) }
  if (typeof error === 'string' && !machineCode(error)) localized.error = message
  return localized
}
