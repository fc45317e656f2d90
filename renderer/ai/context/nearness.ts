// Of a long book a prompt takes a part only. What the work at hand speaks of belongs to it.
import { normalizeSearchValue } from '@shared/episodes/name-index'
import { createPeopleReader } from '@shared/episodes/people-in'
import type { EpisodeAssets } from '@shared/episodes/types'

/** The nearest first: what the author asks and edits, then what stands around it. */
export type WorkTexts = readonly (string | null | undefined)[]

/** By the first text that counts any, then by how many. 0 when none does. */
function nearnessOf<Text>(texts: readonly Text[], countIn: (text: Text) => number): number {
  for (const [index, text] of texts.entries()) {
    const count = countIn(text)
    if (count > 0) return texts.length - index - 1 / (count + 1)
  }
  return 0
}

/** How near a record of that name is. */
export function nearnessIn(work: WorkTexts): (name: string) => number {
  const texts = work.map((text) => normalizeSearchValue(text ?? ''))
  return (name) => {
    const called = normalizeSearchValue(name)
    return called ? nearnessOf(texts, (text) => text.split(called).length - 1) : 0
  }
}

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
