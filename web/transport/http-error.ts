import type { UnknownRecord } from '@shared/values'
import { SESSION_CHANGED } from '@shared/web-edition/session-changed'

interface HttpErrorFields {
  status?: number
  code?: string
  /** The parsed answer, or the cause of a network failure. */
  details?: unknown
}

/** Every failure of a request in the browser. `status` is 0 when no answer reached the page. */
export class VqWebHttpError extends Error {
  override readonly name = 'VqWebHttpError'
  readonly status: number
  readonly code: string
  readonly details?: unknown
  readonly upgradeRequired?: boolean
  readonly unauthorized?: boolean

  constructor(message: string, { status = 0, code = 'TRANSPORT_ERROR', details }: HttpErrorFields = {}) {
    super(message)
    this.status = status
    this.code = code
    if (details !== undefined) this.details = details
    if (status === 426) this.upgradeRequired = true
    if (status === 401) this.unauthorized = true
  }
}

export type WebResult =
  | { ok: true; status: number; data?: unknown }
  /** `data` is what a refusal carried. */
  | { ok: false; status: number; error: VqWebHttpError; data?: unknown }

export function failedResult(error: VqWebHttpError, data?: unknown): WebResult & { ok: false } {
  return { ok: false, status: error.status, error, ...(data !== undefined && { data }) }
}

export const sessionChangedError = () => new VqWebHttpError('Web workspace session changed', { code: SESSION_CHANGED })

/** The first of the records' texts that says something. */
export function refusalText(...texts: (UnknownRecord[string] | undefined)[]): string | undefined {
  return texts.find((text): text is string => typeof text === 'string' && text.trim() !== '')
}
