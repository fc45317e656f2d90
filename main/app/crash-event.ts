// What may be said about a crash: no message of an error, no directory and nothing that the user wrote.
import { sanitizeLog } from '@shared/logging/redact'
import { asRecord, asText, isOneOf, nowIso } from '@shared/values'

const CRASH_EVENTS = [
  'render-process-gone',
  'window-unresponsive',
  'window-responsive',
  'canvas-close-forced',
  'renderer-error',
  'renderer-unhandled-rejection',
  'host-uncaught-exception',
  'host-unhandled-rejection',
  'browser-process-gone',
  'quit-cleanup-timeout',
] as const

const ALLOWED_DETAILS = ['page-flush-timeout', 'forced-exit'] as const
const TOKEN_FIELDS = ['windowKind', 'reason', 'processType', 'serviceName'] as const

type UncheckedField = (typeof TOKEN_FIELDS)[number] | 'exitCode' | 'error' | 'errorName' | 'errorCode' | 'detail'
export type CrashEventInput = { event: (typeof CRASH_EVENTS)[number] } & { [Field in UncheckedField]?: unknown }

export interface CrashMetadata {
  timestamp?: string
  appVersion?: string
  platform?: string
  arch?: string
  processId?: number
  memoryUsage?: Pick<NodeJS.MemoryUsage, 'rss' | 'heapUsed' | 'heapTotal' | 'external'>
}

const matching = (pattern: RegExp) => (value: unknown) =>
  typeof value === 'string' && pattern.test(value) ? value : undefined
const safeToken = matching(/^[A-Za-z0-9][\w.:-]{0,79}$/)
const plainName = matching(/^[A-Za-z][A-Za-z0-9]{0,39}$/)
const functionName = matching(/^[A-Za-z_$][\w$.<>]{0,63}$/)
const mebibytes = (bytes: number) => Math.round(bytes / 1048576)

/** The record of one event; absent fields are `undefined`, which JSON leaves out. */
export function sanitizeAppCrashEvent(input: CrashEventInput, metadata: CrashMetadata = {}) {
  if (!isOneOf(input.event, CRASH_EVENTS)) return undefined
  const { rss, heapUsed, heapTotal, external } = metadata.memoryUsage ?? process.memoryUsage()
  const fromError = errorFields(input.error)
  return {
    timestamp: metadata.timestamp ?? nowIso(),
    event: input.event,
    appVersion: sanitizeLog(metadata.appVersion ?? 'unknown', 40),
    platform: sanitizeLog(metadata.platform ?? process.platform, 20),
    arch: sanitizeLog(metadata.arch ?? process.arch, 20),
    processId: metadata.processId ?? process.pid,
    memoryMb: {
      rss: mebibytes(rss),
      heapUsed: mebibytes(heapUsed),
      heapTotal: mebibytes(heapTotal),
      external: mebibytes(external),
    },
    ...Object.fromEntries(TOKEN_FIELDS.map((field) => [field, safeToken(input[field])])),
    exitCode: Number.isInteger(input.exitCode) ? input.exitCode : undefined,
    errorName: plainName(input.errorName) ?? fromError.errorName,
    errorCode: safeToken(input.errorCode) ?? fromError.errorCode,
    detail: isOneOf(input.detail, ALLOWED_DETAILS) ? input.detail : fromError.detail,
  }
}

export function errorFields(error: unknown): { errorName?: string; errorCode?: string; detail?: string } {
  const { name, code, stack, message } = asRecord(error)
  // A message can run over several lines, and any of them could look like a frame.
  const frames = asText(stack).split('\n').slice(asText(message).split('\n').length)
  return { errorName: plainName(name), errorCode: safeToken(code), detail: frames.map(frameText).find(Boolean) }
}

function frameText(line: string): string {
  const named = /^\s*at (.+?) \((.+):\d+:\d+\)\s*$/.exec(line)
  const path = named?.[2] ?? /^\s*at (.+):\d+:\d+\s*$/.exec(line)?.[1] ?? ''
  return sanitizeLog([functionName(named?.[1]), path.split(/[/\\]/).at(-1)].filter(Boolean).join(' '), 100)
}
