import { groupBy } from '@shared/values'

/** The options of a select, in the order of their labels. */
export const labelledOptions = <Value extends string>(labels: Readonly<Record<Value, string>>) =>
  Object.entries<string>(labels).map(([value, label]) => ({ value, label }))

interface NamedRecord {
  id: string
  name: string
  role?: string
  assetCode?: string
}

/** The options of a select that offers records. `factsOf` tells those apart that share a name. */
export function namedOptions<Named extends NamedRecord>(
  records: readonly Named[],
  factsOf: (record: Named) => readonly (string | undefined)[] = ({ role, assetCode }) => [role, assetCode],
) {
  const bearers = groupBy(records, ({ name }) => name.trim())
  return records.map((record) => {
    const { id, name } = record
    const isShared = (bearers.get(name.trim())?.length ?? 0) > 1
    const facts = isShared ? factsOf(record).filter(Boolean).join(' · ') : ''
    return { value: id, label: facts ? `${name}（${facts}）` : name }
  })
}
