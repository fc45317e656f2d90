// How the volumes of a file join those of a project.

import type { OutlineVolume } from '@shared/outline/types'
import { createOutlineVolume } from '@shared/outline/volumes'
import { normalizeVolumeWordTarget } from '@shared/outline/word-targets'
import type { ProjectKind } from '@shared/projects/types'
import { isPlaceholderVolumeSummary, isStarterVolume, normalizeShortDramaVolumeTitle } from '@shared/stand-ins/outline'
import { isStandIn } from '@shared/stand-ins/texts'
import { normalizeLookupKey } from '@shared/text/unit-titles'
import { volumeNameOf } from '../text/headings'
import type { ImportedVolume } from './types'

function newVolume({ title, wordTarget, summary }: ImportedVolume, position: number, kind: ProjectKind) {
  return createOutlineVolume({
    title: kind === 'short-drama' ? normalizeShortDramaVolumeTitle(title, position) : title,
    wordTarget: normalizeVolumeWordTarget(wordTarget, kind),
    summary,
  })
}

/** Only what the author has left as it came gives way. A new work's premise stands in its first volume, and stays above. */
function fillVolume(held: OutlineVolume, { title, wordTarget, summary }: OutlineVolume, isFirstPlan?: boolean) {
  const isStarter = isStarterVolume(held)
  const joined = (isStarter || isFirstPlan) && !isStandIn(summary) ? `${held.summary}\n${summary}` : held.summary
  return {
    ...held,
    ...(isStarter && { title, wordTarget }),
    summary: isPlaceholderVolumeSummary(held.summary) ? summary : joined,
  }
}

interface ReusableVolumes {
  reusable: readonly OutlineVolume[]
  /** The id of the volume that may be used in spite of its title. */
  homeOf(volume: ImportedVolume, position: number): string | undefined
  /** A manuscript may have named the volume that holds the premise. */
  isFirstPlan?: boolean
}

/** Uses the volume of the same title, or its home. `ids` leads from the imported to the final id. */
export function placeVolumes(
  held: readonly OutlineVolume[],
  imported: readonly ImportedVolume[],
  kind: ProjectKind,
  { reusable, homeOf, isFirstPlan }: ReusableVolumes,
) {
  const volumes = [...held]
  const ids = new Map<string, string>()
  for (const [position, volume] of imported.entries()) {
    const keys = [volume.title, volumeNameOf(volume.title, kind)].map(normalizeLookupKey)
    const free = reusable.filter(({ id }) => ![...ids.values()].includes(id))
    const match =
      free.find(({ title }) => title.trim() && keys.includes(normalizeLookupKey(title))) ??
      free.find(({ id }) => id === homeOf(volume, position))
    const index = match ? volumes.indexOf(match) : volumes.length
    // A manuscript says nothing of how long its volumes are to be, nor a mere list of episodes of those behind them.
    const told = kind === 'short-drama' && imported.length === 1 ? match : volume
    const fresh = newVolume({ ...volume, wordTarget: told?.wordTarget || (match ?? volume).wordTarget }, index, kind)
    volumes[index] = match ? fillVolume(match, fresh, isFirstPlan) : fresh
    ids.set(volume.id, (match ?? fresh).id)
  }
  return { volumes, ids }
}
