import type { PlanADiagnostic } from '@shared/external-jobs/types'
import { asRecord, asText, isRecord } from '@shared/values'
import { sanitizePlanADiagnosticText } from './diagnostic-text'

interface PlanASidecarErrorDetails {
  /** The HTTP status; 0 when there was no answer. */
  status?: number
  /** "TRANSPORT_ERROR" when absent. */
  code?: string
  /** The answer was JSON. */
  parsed?: boolean
  /** False only where it is sure that nothing was sent. */
  dispatched?: boolean
  /** Set when it was recorded and told already. */
  diagnostic?: PlanADiagnostic
}

export class PlanASidecarError extends Error implements PlanASidecarErrorDetails {
  override readonly name = 'PlanASidecarError'

  constructor(
    message: string,
    readonly status: number,
    readonly code: string,
    readonly parsed: boolean,
    readonly dispatched: boolean,
    readonly diagnostic?: PlanADiagnostic,
  ) {
    super(message)
  }
}

/** Redacts the message. */
export function apiError(message: unknown, details: PlanASidecarErrorDetails = {}): PlanASidecarError {
  const { status = 0, code = 'TRANSPORT_ERROR', parsed = false, dispatched = true, diagnostic } = details
  return new PlanASidecarError(sanitizePlanADiagnosticText(message), status, code, parsed, dispatched, diagnostic)
}

export function cancelledError(message = 'External job was cancelled'): PlanASidecarError {
  return apiError(message, { code: 'CANCELLED', dispatched: false })
}

/** What a reply that failed says of it. */
export function responseMessage(body: unknown, status: number): string {
  const { message, error, detail } = asRecord(body)
  const inner = asRecord(error)
  const texts = isRecord(body) ? [message, error, detail, inner.message, inner.detail] : []
  return texts.map((text) => asText(text)).find((text) => text.trim()) ?? `HTTP ${status}`
}
