// What the store checks and encodes without looking at the database.
import { randomUUID } from 'node:crypto'
import { canonical, json, MAX_JSON_BYTES, utf8Bytes } from '@shared/long-text-decomposition/encoding'
import type {
  LongTextAttemptDiagnostic,
  LongTextPage,
  LongTextScope,
  LongTextUsage,
} from '@shared/long-text-decomposition/records'
import { DIAGNOSTIC_PHASES } from '@shared/long-text-decomposition/vocabulary'
import { asList, clamp, isOneOf, nowIso, trimmedText } from '@shared/values'
import type { LongTextDiagnosticInput } from './api'
import type { AttemptRow } from './schema'

export const MAX_CONFIGURATION_BYTES = MAX_JSON_BYTES
const MAX_DIAGNOSTIC_BYTES = 2 * 1024 * 1024
const MAX_DIAGNOSTIC_INPUT_BYTES = 16 * 1024 * 1024
const USAGE_NUMBERS = ['inputTokens', 'cachedInputTokens', 'outputTokens', 'reasoningTokens', 'cost'] as const

export const newId = (prefix: string) => `${prefix}_${randomUUID()}`

export function text(value: unknown, label: string, maxLength = 512): string {
  if (typeof value !== 'string' || !value.trim() || value.length > maxLength) throw new Error(`${label}无效`)
  return value
}

/** A failure is stored whatever its message is: refusing it would leave the job running for ever. */
export function failureText(message: unknown): string {
  return trimmedText(message, 2000) || '任务执行失败'
}

export function scopeKey(scope: LongTextScope): string {
  return canonical({
    userId: text(scope?.userId, '账号'),
    sessionGeneration: text(scope.sessionGeneration, '会话版本'),
    organizationId: scope.organizationId || null,
    teamId: scope.teamId || null,
  })
}

/** The same user, organization and team, under whatever login. */
export function isSameAccount(key: string, otherKey: string): boolean {
  const accountOf = (scope: string) => canonical({ ...JSON.parse(scope), sessionGeneration: undefined })
  return accountOf(key) === accountOf(otherKey)
}

export function usageJson(usage: LongTextUsage | undefined): string | null {
  if (!usage) return null
  for (const [key, value] of Object.entries(usage)) {
    if (value === undefined) continue
    if (key === 'currency') {
      if (typeof value !== 'string' || value.length > 16) throw new Error('用量币种无效')
    } else if (!isOneOf(key, USAGE_NUMBERS)) throw new Error('用量字段无效')
    else if (!Number.isFinite(value) || value < 0) throw new Error('用量数值无效')
  }
  return json(usage, 2048)
}

const bytesOf = (value: unknown) => utf8Bytes(JSON.stringify(value))

/** Keeps as much of the model's output as fits. */
function truncated({ data, ...record }: LongTextAttemptDiagnostic): LongTextAttemptDiagnostic {
  const output = record.rawText ?? JSON.stringify(data ?? null)
  const upTo = (length: number) => ({ ...record, truncated: true, rawText: output.slice(0, length) })
  let [low, high] = [0, output.length]
  while (low < high) {
    const middle = Math.ceil((low + high) / 2)
    if (bytesOf(upTo(middle)) <= MAX_DIAGNOSTIC_BYTES - 32) low = middle
    else high = middle - 1
  }
  return upTo(low)
}

export function diagnosticJson(input: LongTextDiagnosticInput, attempt: AttemptRow): string {
  if (!isOneOf(input.phase, DIAGNOSTIC_PHASES)) throw new Error('失败诊断阶段无效')
  const whole: LongTextAttemptDiagnostic = {
    phase: input.phase,
    code: text(input.code, '诊断代码', 128),
    message: String(input.message).slice(0, 1024),
    details: asList(input.details)
      .slice(0, 8)
      .map((detail) => String(detail).slice(0, 256)),
    attemptId: attempt.id,
    jobId: attempt.job_id,
    unitId: attempt.unit_id,
    createdAt: nowIso(),
    originalBytes: 0,
    storedBytes: 0,
    truncated: false,
    rawText: typeof input.rawText === 'string' ? input.rawText : undefined,
    data: input.data,
  }
  whole.originalBytes = utf8Bytes(json(whole, MAX_DIAGNOSTIC_INPUT_BYTES))
  const fits = bytesOf({ ...whole, storedBytes: MAX_DIAGNOSTIC_BYTES }) <= MAX_DIAGNOSTIC_BYTES
  const record = fits ? whole : truncated(whole)
  // The figure is part of what it measures, and settles within three rounds.
  for (let round = 0; round < 3; round++) record.storedBytes = bytesOf(record)
  return json(record, MAX_DIAGNOSTIC_BYTES)
}

/** `read` answers up to `count` rows whose cursor lies behind `after`. */
export function page<Row extends { cursor: number }, Item>(
  { cursor, limit }: { cursor?: number; limit?: number },
  read: (after: number, count: number) => Row[],
  toItem: (row: Row) => Item,
): LongTextPage<Item> {
  const size = limit !== undefined && Number.isFinite(limit) ? clamp(Math.floor(limit), 1, 200) : 50
  const rows = read(cursor !== undefined && Number.isSafeInteger(cursor) && cursor > 0 ? cursor : 0, size + 1)
  const items = rows.slice(0, size).map(toItem)
  return rows.length > size ? { items, hasMore: true, nextCursor: rows[size - 1]?.cursor } : { items, hasMore: false }
}
