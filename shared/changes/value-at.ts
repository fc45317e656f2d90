import { asRecord } from '@shared/values'

/** What stands at the path of a contested field. */
export function valueAt(value: unknown, path: readonly string[]): unknown {
  return path.reduce<unknown>(
    (held, name) =>
      Array.isArray(held)
        ? held.find((entry) => [asRecord(entry).id, asRecord(entry).key].includes(name))
        : asRecord(held)[name],
    value,
  )
}
