import { asText, cutText, parseJson, trimmedText, type UnknownRecord } from '../values'
import { sanitizeLog } from './redact'

const MAX_DEPTH = 5
const MAX_MESSAGE_LENGTH = 2000
const SAYS_ONLY_THAT_IT_FAILED = /failed|error|异常|失败|请求/i
const TELLING_MEMBERS = [
  'error',
  'detail',
  'reason',
  'title',
  'description',
  'responseBody',
  'rawBody',
  'body',
  'data',
  'cause',
]

type Read = (value: unknown) => string

/**
 * One readable, redacted sentence for any failure: an error, a provider's JSON body, a nested cause, a bare status.
 * For an error of the studio's own, `errorMessage` is enough.
 */
export function getErrorMessage(error: unknown, fallback = '未知错误'): string {
  const message = visit(error, 0, new Set()) || fallback
  return cutText(sanitizeLog(message, Number.POSITIVE_INFINITY), MAX_MESSAGE_LENGTH, '…')
}

function visit(value: unknown, depth: number, seen: Set<object>): string {
  if (depth > MAX_DEPTH) return ''
  const read: Read = (member) => visit(member, depth + 1, seen)
  if (typeof value === 'string') {
    const parsed = /^\s*[{[]/.test(value) ? parseJson(value) : undefined
    return parsed === undefined ? value.trim() : read(parsed)
  }
  if (typeof value === 'number' || typeof value === 'boolean') return String(value)
  if (!hasMembers(value) || seen.has(value)) return ''
  seen.add(value)

  const nested = read(value.responseBody ?? value.rawBody ?? value.data)
  if (value instanceof Error) return withDetail(value.message.trim(), nested) || read(value.cause)
  return withDetail(read(value.message), nested) || nested || firstTellingMember(value, read) || statusOrCode(value)
}

function hasMembers(value: unknown): value is UnknownRecord {
  return typeof value === 'object' && value !== null
}

function withDetail(message: string, detail: string): string {
  return detail && SAYS_ONLY_THAT_IT_FAILED.test(message) && !message.includes(detail)
    ? `${message}：${detail}`
    : message
}

function firstTellingMember(record: UnknownRecord, read: Read): string {
  for (const member of TELLING_MEMBERS) {
    const text = read(record[member])
    if (text) return text
  }
  return ''
}

function statusOrCode(record: UnknownRecord): string {
  const status = record.statusCode ?? record.httpStatus ?? record.status
  if (typeof status === 'number' || trimmedText(status))
    return `HTTP ${status} ${trimmedText(record.statusText)}`.trim()
  return asText(record.code ?? record.errorCode).trim()
}
