import { asRecord, isRecord, isSameValue } from '@shared/values'

/** The entries by id (workflow documents have a key instead), or nothing for any other value. */
function indexOf(list: unknown): Map<string, unknown> | undefined {
  if (!Array.isArray(list)) return undefined
  const index = new Map<string, unknown>()
  for (const entry of list) {
    const { id, key } = asRecord(entry)
    const name = id ?? key
    if (typeof name !== 'string' || index.has(name)) return undefined
    index.set(name, entry)
  }
  return index
}

const membersOf = (value: unknown) => (isRecord(value) ? new Map(Object.entries(value)) : undefined)

function rebaseEntries(base: Map<string, unknown>, own: Map<string, unknown>, remote: Map<string, unknown>) {
  const hasOwnOrder = !isSameValue([...own.keys()], [...base.keys()])
  const names = new Set(hasOwnOrder ? [...own.keys(), ...remote.keys()] : [...remote.keys(), ...own.keys()])
  const isRemoved = (name: string) => base.get(name) !== undefined && !(own.has(name) && remote.has(name))
  return [...names]
    .filter((name) => !isRemoved(name))
    .map((name) => [name, rebaseValue(base.get(name), own.get(name), remote.get(name))] as const)
}

function rebaseValue(base: unknown, own: unknown, remote: unknown): unknown {
  if (isSameValue(own, base)) return remote
  const entriesOf = Array.isArray(own) ? indexOf : membersOf
  const [before, mine, theirs] = [base, own, remote].map(entriesOf)
  if (!before || !mine || !theirs) return own
  const entries = rebaseEntries(before, mine, theirs)
  return Array.isArray(own) ? entries.map(([, entry]) => entry) : Object.fromEntries(entries)
}

/**
 * `remote` with the changes that lead from `base` to `own`, record by record and field by field.
 * Where both changed one value, `own` holds; what either of them removed is gone.
 */
export function rebase<T>(base: T, own: T, remote: T): T {
  // Every part of the result stands in the same place in `own` or in `remote`.
  return rebaseValue(base, own, remote) as T
}
