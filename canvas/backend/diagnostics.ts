import { sanitizeLog, withoutSecret } from '@shared/logging/redact'
import { errorMessage, nowIso } from '@shared/values'

const KEPT_ERRORS = 50

interface DiagnosticEntry {
  at: string
  /** What was being done. */
  during: string
  message: string
}

/** The last failures, without the tokens that open this backend and the gateway. */
export class Diagnostics {
  readonly #secrets: readonly string[]
  errors: readonly DiagnosticEntry[] = []

  constructor(secrets: readonly string[]) {
    this.#secrets = secrets
  }

  record(during: string, error: unknown): void {
    const text = this.#secrets.reduce((rest, secret) => withoutSecret(rest, secret), errorMessage(error, '未知错误'))
    const entry = { at: nowIso(), during, message: sanitizeLog(text, 1000) }
    this.errors = [entry, ...this.errors].slice(0, KEPT_ERRORS)
  }
}
