import type { PlanADiagnostic } from '@shared/external-jobs/types'
import { notBuilt } from './not-built'

export interface PlanASidecarErrorDetails {
  /** The HTTP status; 0 when there was no answer. */
  status?: number
  /** "TRANSPORT_ERROR" when absent. */
  code?: string
  /** The answer was JSON. */
  parsed?: boolean
  /** False only where it is sure that nothing was sent. */
  dispatched?: boolean
}

export class PlanASidecarError extends Error implements Required<PlanASidecarErrorDetails> {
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
export const apiError: (message: unknown, details?: PlanASidecarErrorDetails) => PlanASidecarError = notBuilt

/** What a reply that failed says of it. */
export const responseMessage: (body: unknown, status: number) => string = notBuilt
