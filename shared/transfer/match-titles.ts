// Which chapter or outline item of a book an imported one stands for. Many novels count anew in each volume.

import { matchStableChapterImportIds, uniquePairs } from '@shared/chapters/reimport'
import { findVolume } from '@shared/outline/find-volume'
import type { ProjectKind } from '@shared/projects/types'
import { extractNumberedUnit } from '@shared/text/unit-numbers'
import { normalizeLookupKey } from '@shared/text/unit-titles'
import { isBareUnitNumber, normalizeOutlineHeadingForImport, readStage, unitNameOf } from '../text/headings'
import { isHeadlessOutlineTitle, isUnnamedOutlineVolume } from './outline-units'

interface Titled {
  id: string
  title: string
  volumeId: string
}

interface Book {
  entries: readonly Titled[]
  volumes: readonly { id: string; title: string }[]
}

type Planned = Titled & { summary: string }
type Plan = Record<'outlineItems', readonly Planned[]> & Record<'outlineVolumes', Book['volumes']>

const titleKey = ({ title }: { title: string }) => normalizeLookupKey(title)

/** Imported id → held id, of volumes with the same title. */
export const matchVolumes = (held: Book['volumes'], imported: Book['volumes']) =>
  new Map(uniquePairs(imported, held, titleKey, titleKey).map(([volume, twin]) => [volume.id, twin.id]))

/** The numbers that the volumes bear in their titles: 第二卷潮落, 第二部, 下卷. */
const volumeNumbers = ({ volumes }: Book) =>
  new Map(volumes.map(({ id, title }) => [id, extractNumberedUnit(title, '卷') ?? readStage(title)?.number]))

/** Imported id → held id: by the title within its volume, then within the whole book. */
export function matchByTitle(held: Book, imported: Book, kind: ProjectKind): Map<string, string> {
  const matches = new Map<string, string>()

  function match(candidates: readonly Titled[], arriving: readonly Titled[]) {
    const taken = new Set(matches.values())
    const free = candidates.filter(({ id }) => !taken.has(id))
    const unmatched = arriving.filter(({ id }) => !matches.has(id))
    return uniquePairs(unmatched, free, titleKey, titleKey)
  }

  for (const { id, title } of imported.volumes) {
    const twin = findVolume(held.volumes, title, kind)
    const found = match(
      held.entries.filter(({ volumeId }) => volumeId === twin?.id),
      imported.entries.filter(({ volumeId }) => volumeId === id),
    )
    for (const [entry, twin] of found) matches.set(entry.id, twin.id)
  }

  const [heldNumbers, importedNumbers] = [volumeNumbers(held), volumeNumbers(imported)]
  for (const [entry, twin] of match(held.entries, imported.entries)) {
    const [from, to] = [importedNumbers.get(entry.volumeId), heldNumbers.get(twin.volumeId)]
    // The third volume's 第一章 is not the first one's.
    if (!isBareUnitNumber(entry.title, kind) || !from || !to || from === to) matches.set(entry.id, twin.id)
  }
  return matches
}

/**
 * The same for a plan, which is numbered anew when something was inserted: what is left matches by a name that stands
 * once in the volume on both sides, or else in all volumes of which the file tells. A chapter's text may not: 第30章 重逢
 * would replace 第3章 重逢.
 */
export function matchPlan(plan: Plan, file: Plan, kind: ProjectKind): Map<string, string> {
  // Older imports took the whole line for the title: 第1章：夜航：林晚回到渡口。
  const titleOf = (title: string) => normalizeOutlineHeadingForImport(title, kind)?.title ?? title
  const read = ({ outlineItems, outlineVolumes: volumes }: Plan): Book => {
    const headed = outlineItems.filter(({ title }) => !isHeadlessOutlineTitle(title, kind))
    return { entries: headed.map((entry) => ({ ...entry, title: titleOf(entry.title) })), volumes }
  }
  const [held, imported] = [read(plan), read(file)]
  if (kind === 'short-drama') return matchStableChapterImportIds(held.entries, imported.entries, kind)
  const matches = matchByTitle(held, imported, kind)
  const nameOf = ({ title }: Titled) => normalizeLookupKey(unitNameOf(title, kind))
  function matchNames(arriving: readonly Titled[], isHome: (entry: Titled) => boolean) {
    const taken = new Set(matches.values())
    const homes = new Set(held.entries.filter(isHome).map(({ volumeId }) => volumeId))
    const candidates = held.entries.filter(({ volumeId }) => homes.has(volumeId))
    for (const [entry, match] of uniquePairs(arriving, candidates, nameOf, nameOf))
      if (!taken.has(match.id) && !matches.has(entry.id)) matches.set(entry.id, match.id)
  }
  for (const { id, title } of imported.volumes) {
    const arriving = imported.entries.filter(({ volumeId }) => volumeId === id)
    const known = new Set(arriving.map((entry) => matches.get(entry.id)))
    const twin = findVolume(held.volumes, title, kind)
    // The author may have renamed the volume; a file may name none at all.
    matchNames(arriving, ({ id: heldId, volumeId }) =>
      twin ? volumeId === twin.id : isUnnamedOutlineVolume(title, kind) || known.has(heldId),
    )
  }
  const [told, volumes] = [new Set(matches.values()), matchVolumes(held.volumes, imported.volumes)]
  const retold = new Set(imported.entries.map(({ volumeId }) => volumes.get(volumeId)))
  matchNames(imported.entries, ({ id, volumeId }) => told.has(id) || retold.has(volumeId))
  // A plot that both tell word for word has got another name.
  const taken = new Set(matches.values())
  const plotOf = ({ id, title, summary }: Planned) =>
    taken.has(id) || matches.has(id) || summary === title ? '' : summary.trim()
  for (const [item, twin] of uniquePairs(file.outlineItems, plan.outlineItems, plotOf, plotOf))
    matches.set(item.id, twin.id)
  return matches
}
