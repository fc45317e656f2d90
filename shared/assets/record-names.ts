import type { AssetRecord } from '@shared/assets/kinds'
import { characterFacts, distinctNames, sceneFactsIn } from '@shared/assets/namesakes'
import type { SceneFamilyRecord } from '@shared/scenes/types'

/** By id, what to call each of a project's records of one kind, so that nobody takes it for a namesake. */
export function recordNames(
  records: readonly AssetRecord[],
  { sceneFamilies }: { sceneFamilies: readonly SceneFamilyRecord[] },
): ReadonlyMap<string, string> {
  const sceneFacts = sceneFactsIn(sceneFamilies)
  const names = distinctNames(records, (record) => {
    if ('sceneImages' in record) return sceneFacts(record)
    return 'role' in record ? characterFacts(record) : [record.type]
  })
  return new Map(records.map(({ id, name }, at) => [id, names[at] ?? name]))
}
