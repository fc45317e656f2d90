import { nearnessOf, type WorkTexts } from '@shared/ai/nearness'
import { createPeopleReader } from '@shared/episodes/people-in'
import type { EpisodeAssets } from '@shared/episodes/types'

/** How near somebody of the cast is, by id. The texts may call him by an alias or by his given name. */
export function nearnessOfPeople(work: WorkTexts, cast: EpisodeAssets['characters']): (id: string) => number {
  const read = createPeopleReader(cast)
  const named = work.map((text) => {
    const counts = new Map<string, number>()
    for (const id of read(text ?? '')) counts.set(id, (counts.get(id) ?? 0) + 1)
    return counts
  })
  return (id) => nearnessOf(named, (counts) => counts.get(id) ?? 0)
}
