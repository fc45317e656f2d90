import { isRecord } from './read'

/** JSON in which the order of an object's keys makes no difference, nor does a trip through JSON. */
export function stableStringify(value: unknown): string {
  if (Array.isArray(value)) return `[${value.map(stableStringify).join(',')}]`
  if (!isRecord(value)) return JSON.stringify(value) ?? 'null'
  const members = Object.keys(value)
    .filter((key) => value[key] !== undefined)
    .sort()
  return `{${members.map((key) => `${JSON.stringify(key)}:${stableStringify(value[key])}`).join(',')}}`
}
