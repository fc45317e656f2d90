import { buildVolumeOutlineCollection } from '@shared/outline/collection'
import { countUnnumbered, titledRange, unitNumbers } from '@shared/outline/next-number'
import type { OutlineItem, OutlineVolume } from '@shared/outline/types'
import { textFingerprint } from '@shared/text/fingerprint'
import { unitWordsOf } from '@shared/text/unit-words'
import { uniqueId } from '@shared/values'
import type { FusionEpisodeGroup, FusionWorkspaceState } from './types'
import { fusionWords } from './words'

const WORDS_PER_CHAPTER = 3000

type EpisodeRange = Pick<FusionEpisodeGroup, 'startEpisode' | 'endEpisode'>

const idPrefixOf = ({ startEpisode, endEpisode }: EpisodeRange) => `fusion-volume-${startEpisode}-${endEpisode}`

/** What the id of such a volume says of its group. Its copies in other projects must say it too. */
export const groupVolumePrefix = (id: string): string | undefined => /^fusion-volume-\d+-\d+(?=-)/.exec(id)?.[0]

const titleOf = ({ startEpisode, endEpisode }: EpisodeRange, unit: string) => `第${startEpisode}-${endEpisode}${unit}`

/** The volume of the project's outline that stands for a group, also after its author renamed it. */
export function findGroupVolume(
  volumes: readonly OutlineVolume[],
  group: EpisodeRange,
  unit: string,
): OutlineVolume | undefined {
  return (
    volumes.find(({ id }) => id.startsWith(`${idPrefixOf(group)}-`)) ??
    volumes.find(({ title }) => title.trim() === titleOf(group, unit))
  )
}

/** Whether its summary is a collection of plots that nobody has changed since it was written. */
export const isCollection = ({ summary }: OutlineVolume, board: FusionWorkspaceState | null | undefined): boolean =>
  !!board?.groups.some(({ writtenCollection }) => writtenCollection === textFingerprint(summary))

interface Plan {
  outlineItems: readonly OutlineItem[]
  fusionWorkspace?: FusionWorkspaceState | null
}

/** How many units are planned in a volume that has all it was to have, or more. 第1-10集 has ten, whatever else it says. */
export function countWhenPlanned(volume: OutlineVolume, items: readonly OutlineItem[]): number | undefined {
  const own = items.filter(({ volumeId }) => volumeId === volume.id)
  const count = unitNumbers(own).length + countUnnumbered(own)
  const range = titledRange(volume)
  const planned = range ? range.end - range.start + 1 : /^(?:约\s*)?(\d+)\s*[集章]$/.exec(volume.wordTarget)?.[1]
  return planned && count >= Number(planned) ? count : undefined
}

/** As a request tells it: its units are counted, and a collection of plots says what the plan says now. */
export function toldVolume(held: OutlineVolume, { outlineItems, fusionWorkspace: board }: Plan): OutlineVolume {
  const count = countWhenPlanned(held, outlineItems)
  const volume = count ? { ...held, wordTarget: held.wordTarget.replace(/\d+/, String(count)) } : held
  if (!isCollection(volume, board)) return volume
  return { ...volume, summary: buildVolumeOutlineCollection(volume, outlineItems, unitWordsOf(board?.projectKind)) }
}

/** The board after such a collection was written into a volume. */
export const withCollection = (board: FusionWorkspaceState, volume: OutlineVolume, summary: string) => ({
  ...board,
  groups: board.groups.map((group) =>
    findGroupVolume([volume], group, fusionWords(board.projectKind).unit)
      ? { ...group, writtenCollection: textFingerprint(summary) }
      : group,
  ),
})

/** The outline that a new fusion project starts with: one volume per group of its board. */
export function createFusionOutlineVolumes({ projectKind, groups }: FusionWorkspaceState): OutlineVolume[] {
  const isNovel = projectKind === 'novel'
  return groups.map((group) => {
    const unitCount = group.endEpisode - group.startEpisode + 1
    return {
      id: uniqueId(idPrefixOf(group)),
      title: titleOf(group, fusionWords(projectKind).unit),
      wordTarget: isNovel ? String(unitCount * WORDS_PER_CHAPTER) : `${unitCount}集`,
      summary: `等待融合画布生成并确认本阶段${isNovel ? '章节大纲' : '集纲'}。`,
      workflowDocuments: [],
    }
  })
}
