import type { SceneLocationRecord } from '@shared/scenes/types'
import { cutText, groupBy } from '@shared/values'

const MAX_FACT_LENGTH = 16

export const characterFacts = ({ role, assetCode }: { role?: string; assetCode?: string }) => [role, assetCode]

export function sceneFactsIn(families: readonly { id: string; name: string }[]) {
  const familyNames = new Map(families.map(({ id, name }) => [id, name]))
  return ({ familyId, assetState }: Pick<SceneLocationRecord, 'familyId' | 'assetState'>) => [
    familyNames.get(familyId),
    assetState.stateLabel,
  ]
}

/** The names of the records in their order. Those that share one are told apart by what `factsOf` says of them. */
export function distinctNames<Named extends { name: string }>(
  records: readonly Named[],
  factsOf: (record: Named) => readonly (string | undefined)[],
): string[] {
  const bearers = groupBy(records, ({ name }) => name.trim())
  return records.map((record) => {
    const isShared = (bearers.get(record.name.trim())?.length ?? 0) > 1
    const facts = isShared ? factsOf(record).flatMap((fact) => fact?.trim() || []) : []
    const note = facts.map((fact) => cutText(fact, MAX_FACT_LENGTH, '…')).join(' · ')
    return note ? `${record.name}（${note}）` : record.name
  })
}
