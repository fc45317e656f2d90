import type { UnknownRecord } from '@shared/values'

/** The fields that an edit really gives, their texts trimmed. Those named in `keptIfBlank` do not count when blank. */
export function givenFields<Fields extends object>(
  fields: Fields,
  keptIfBlank: readonly (keyof Fields & string)[],
): UnknownRecord {
  const given: UnknownRecord = {}
  for (const [name, value] of Object.entries(fields)) {
    if (value !== undefined && value !== null) given[name] = typeof value === 'string' ? value.trim() : value
  }
  for (const name of keptIfBlank) if (!given[name]) delete given[name]
  return given
}
