import { characterFacts, distinctNames } from '@shared/assets/namesakes'

/** The options of a select, in the order of their labels. */
export const labelledOptions = <Value extends string>(labels: Readonly<Record<Value, string>>) =>
  Object.entries<string>(labels).map(([value, label]) => ({ value, label }))

/** The options of a select that offers records. */
export function namedOptions<Named extends { id: string; name: string; role?: string; assetCode?: string }>(
  records: readonly Named[],
  factsOf: (record: Named) => readonly (string | undefined)[] = characterFacts,
) {
  const names = distinctNames(records, factsOf)
  return records.map(({ id, name }, at) => ({ value: id, label: names[at] ?? name }))
}
