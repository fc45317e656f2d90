import { isRecord, isSameValue } from '@shared/values'
import { namedEntries } from './fields'
import type { Change } from './types'

function narrowed({ base, own }: Change<unknown>, field?: string): Change<unknown> | undefined {
  if (isSameValue(base, own)) return undefined
  if (isRecord(base) && isRecord(own)) {
    const parts = Object.keys({ ...base, ...own }).flatMap((name) => {
      const part = narrowed({ base: base[name], own: own[name] }, name)
      return part ? [[name, part] as const] : []
    })
    const side = (of: 'base' | 'own') => Object.fromEntries(parts.map(([name, part]) => [name, part[of]]))
    return { base: side('base'), own: side('own') }
  }
  const [before, after] = [namedEntries(field, base), namedEntries(field, own)]
  if (!before || !after) return { base, own }
  const changed = (entries: Map<string, unknown>) =>
    [...entries].filter(([name]) => !isSameValue(before.get(name), after.get(name))).map(([, entry]) => entry)
  return { base: changed(before), own: changed(after) }
}

/**
 * The change without all that it leaves as it was, so that it can be put aside. It is good for `applyChange` only. Nothing
 * when it changes nothing.
 */
export function narrowedChange<T extends object>(change: Change<T>): Change<T> | undefined {
  // Every field that is left stands in the same place as before.
  return narrowed(change) as Change<T> | undefined
}
