// Which chapter or outline item of a book an imported one stands for. Many novels count anew in each volume.
import { matchStableChapterImportIds } from '@shared/chapters/reimport'
import { findVolume } from '@shared/outline/find-volume'
import type { ProjectKind } from '@shared/projects/types'
import { extractNumberedUnit } from '@shared/text/unit-numbers'
import { isBareUnitNumber } from './headings'

interface Titled {
  id: string
  title: string
  volumeId: string
}

interface Book {
  entries: readonly Titled[]
  volumes: readonly { id: string; title: string }[]
}

const unbound = ({ id, title }: Titled) => ({ id, title, outlineItemId: '' })

/** The number that each entry's volume bears in its title. */
function volumeNumbers({ entries, volumes }: Book) {
  const numbers = new Map(volumes.map(({ id, title }) => [id, extractNumberedUnit(title, '卷')]))
  return new Map(entries.map(({ id, volumeId }) => [id, numbers.get(volumeId)]))
}

/** Imported id → held id: by the title within its volume, then within the whole book. */
export function matchByTitle(held: Book, imported: Book, kind: ProjectKind): Map<string, string> {
  const matches = new Map<string, string>()

  function match(candidates: readonly Titled[], arriving: readonly Titled[]) {
    const taken = new Set(matches.values())
    const free = candidates.filter(({ id }) => !taken.has(id))
    const unmatched = arriving.filter(({ id }) => !matches.has(id))
    return matchStableChapterImportIds(free.map(unbound), unmatched.map(unbound), 'novel')
  }

  for (const { id, title } of imported.volumes) {
    const twin = findVolume(held.volumes, title, kind)
    const found = match(
      held.entries.filter(({ volumeId }) => volumeId === twin?.id),
      imported.entries.filter(({ volumeId }) => volumeId === id),
    )
    for (const [importedId, heldId] of found) matches.set(importedId, heldId)
  }

  const [heldNumbers, importedNumbers] = [volumeNumbers(held), volumeNumbers(imported)]
  const bare = new Set(imported.entries.flatMap(({ id, title }) => (isBareUnitNumber(title, kind) ? id : [])))
  for (const [importedId, heldId] of match(held.entries, imported.entries)) {
    const [from, to] = [importedNumbers.get(importedId), heldNumbers.get(heldId)]
    // The third volume's 第一章 is not the first one's.
    if (!bare.has(importedId) || !from || !to || from === to) matches.set(importedId, heldId)
  }
  return matches
}
