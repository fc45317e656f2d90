import { trimmedText, type UnknownRecord } from '@shared/values'

/** The fields that an edit really gives. Those named in `keptIfBlank` are trimmed, and do not count when blank. */
export function givenFields<Fields extends object>(
  fields: Fields,
  keptIfBlank: readonly (keyof Fields & string)[],
): UnknownRecord {
  const given: UnknownRecord = Object.fromEntries(
    Object.entries(fields).filter(([, value]) => value !== undefined && value !== null),
  )
  for (const name of keptIfBlank) {
    given[name] = trimmedText(given[name])
    if (!given[name]) delete given[name]
  }
  return given
}
