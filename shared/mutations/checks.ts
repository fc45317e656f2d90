import { MAX_IDENTIFIER_LENGTH } from '@shared/images/associations'
import { parseIsoTime, type UnknownRecord } from '@shared/values'

export function looseText(value: unknown): string {
  return String(value ?? '').trim()
}

export function isBoundedText(text: string, maxLength: number): boolean {
  return text.length > 0 && text.length <= maxLength && !text.includes('\0')
}

export function safeIdentifier(value: unknown, field: string): string {
  const text = looseText(value)
  if (!isBoundedText(text, MAX_IDENTIFIER_LENGTH)) throw new Error(`${field} 无效`)
  return text
}

export function dateTime(value: unknown, refusal: string): string {
  const time = parseIsoTime(looseText(value))
  if (!time) throw new Error(refusal)
  return time
}

export function revisionNumber(value: unknown, refusal: string): number {
  const revision = Number(value)
  if (!Number.isSafeInteger(revision) || revision < 0) throw new Error(refusal)
  return revision
}

export function firstUnknownKey(record: UnknownRecord, allowed: readonly string[]): string | undefined {
  return Object.keys(record).find((key) => !allowed.includes(key))
}
