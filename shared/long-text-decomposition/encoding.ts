// The JSON forms of what a job stores. Hashes of them are kept and compared later, so they must never change.
import { isRecord } from '../values'

export const MAX_JSON_BYTES = 8 * 1024 * 1024
const MAX_DEPTH = 64

// Any other locale may fall back to the machine's language.
const KEY_ORDER = new Intl.Collator('en')

/** Depends neither on the order of members nor on absent ones. */
export function canonical(value: unknown): string {
  if (Array.isArray(value)) return `[${value.map(canonical).join(',')}]`
  if (!isRecord(value)) return JSON.stringify(value)
  const keys = Object.keys(value).filter((key) => value[key] !== undefined)
  return `{${keys
    .sort(KEY_ORDER.compare)
    .map((key) => `${JSON.stringify(key)}:${canonical(value[key])}`)
    .join(',')}}`
}

/** Counts without encoding, since texts of megabytes are measured again and again. */
export function utf8Bytes(text: string): number {
  let bytes = 0
  for (let at = 0; at < text.length; at++) {
    const point = text.codePointAt(at) ?? 0
    if (point > 0xffff) at++
    bytes += point < 0x80 ? 1 : point < 0x800 ? 2 : point <= 0xffff ? 3 : 4
  }
  return bytes
}

function isPlain(value: object): boolean {
  const prototype: unknown = Object.getPrototypeOf(value)
  return Array.isArray(value) || prototype === null || Object.getPrototypeOf(prototype) === null
}

function checkData(value: unknown, depth: number): void {
  if (depth > MAX_DEPTH) throw new Error('任务数据嵌套过深')
  if (value === null || typeof value === 'string' || typeof value === 'boolean' || Number.isFinite(value)) return
  if (typeof value !== 'object' || !isPlain(value)) throw new Error('任务数据必须是 JSON')
  const members = Array.isArray(value) ? value : Object.values(value).filter((member) => member !== undefined)
  for (const member of members) checkData(member, depth + 1)
}

/** Refuses what is too large, or would not be read back as it was. */
export function json(value: unknown, maxBytes = MAX_JSON_BYTES, label = '任务数据'): string {
  const text: string | undefined = JSON.stringify(value)
  if (text === undefined) throw new Error(`${label}必须是 JSON`)
  const bytes = utf8Bytes(text)
  if (bytes > maxBytes) {
    const sizes = `${Math.ceil(bytes / 1024)} KiB，上限 ${Math.floor(maxBytes / 1024)} KiB`
    throw new Error(`${label}过大（${sizes}）；尚未写入，已有成果保留`)
  }
  checkData(value, 0)
  return text
}
