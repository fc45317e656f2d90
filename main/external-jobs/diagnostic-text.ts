import type { PlanAInputMetadata, PlanAProcessOutcome } from '@shared/external-jobs/types'
import { REDACTED } from '@shared/logging/redact'
import { asRecord, isOneOf, isRecord } from '@shared/values'
import { MAX_DIAGNOSTIC_TEXT } from './limits'

const SIGNATURE = '(?:signature|sig|x-[a-z\\d-]{0,64}signature)'
const CREDENTIAL =
  '\\b(?:sessionid|sid_guard|sid_tt|authorization|bearer|api[_-]?key|access[_-]?token|refresh[_-]?token|' +
  'client[_-]?secret|password|secret|token|sign|x-cos-security-token|q-signature)\\b'
const EQUALS = `["']?[ \\t]*[:=][ \\t]*(?:["'][ \\t]*)?`
/** What is redacted already stays as it is, so that a text may come through here twice. */
const VALUE = `(?!\\[REDACTED\\])[^\\s"'&,;)}\\]]+`

/** Group 1 of every rule is what stays; the rest of the match is the secret. The order matters. */
const RULES = [
  new RegExp(`([?&]${SIGNATURE}=)[^&#\\s"']+`, 'gi'),
  new RegExp(`("${SIGNATURE}"\\s*:\\s*")(?:\\\\.|[^"\\\\])+`, 'gi'),
  new RegExp(`^([ \\t]*${SIGNATURE}:).+`, 'gim'),
  new RegExp(`(\\b${SIGNATURE}\\b${EQUALS})${VALUE}`, 'gi'),
  new RegExp(`(${CREDENTIAL}${EQUALS}(?:bearer|basic)[ \\t]+)${VALUE}`, 'gi'),
  new RegExp(`(${CREDENTIAL}${EQUALS})${VALUE}`, 'gi'),
  /(\bcookie["']?\s*[:=]).+/gi,
  new RegExp(`(\\bbearer\\s+)${VALUE}`, 'gi'),
  /(\bsid_(?:guard|tt)=)[^;\s]+/gi,
  /(\b(?:x-cos-security-token|q-signature)=)[^&\s]+/gi,
]

/**
 * What external jobs say of themselves goes to a page of the web and into their journal. Unlike in a log, every
 * signature of a request counts as a secret there.
 */
export function sanitizePlanADiagnosticText(value: unknown, maxLength = MAX_DIAGNOSTIC_TEXT): string {
  const text = value instanceof Error ? value.message : String(value ?? '')
  return RULES.reduce((result, rule) => result.replace(rule, `$1${REDACTED}`), text).slice(0, Math.max(0, maxLength))
}

const redacted = (value: unknown, maxLength: number) =>
  typeof value === 'string' ? sanitizePlanADiagnosticText(value, maxLength) : undefined

const countOf = (value: unknown) =>
  typeof value === 'number' && Number.isFinite(value) && value >= 0 ? value : undefined

/** What diagnostics keep of one of a job's inputs. */
export function makeInputMetadata(value: unknown, index: number): PlanAInputMetadata {
  const source = asRecord(value)
  return {
    index,
    status: isOneOf(source.status, ['missing', 'failed']) ? source.status : 'resolved',
    inputId: redacted(source.inputId, 256),
    role: redacted(source.role, 256),
    mediaId: redacted(source.mediaId, 256),
    mimeType: redacted(source.mimeType, 256),
    byteSize: countOf(source.byteSize),
    sha256: redacted(source.sha256, 128),
    error: redacted(source.error, 500),
  }
}

/** What diagnostics keep of how a program has ended; also read from the error that it ended with. */
export function normalizeProcessOutcome(value: unknown): PlanAProcessOutcome {
  if (!isRecord(value)) return {}
  const { exitCode, signal, timedOut, durationMs, errorCode } = value
  return {
    exitCode: typeof exitCode === 'number' || exitCode === null ? exitCode : undefined,
    signal: redacted(signal, 120),
    timedOut: typeof timedOut === 'boolean' ? timedOut : undefined,
    durationMs: countOf(durationMs),
    errorCode: redacted(errorCode, 120),
  }
}
