import type { AppStore } from '@renderer/store'
import { titledRange, unitNumberOf, unitNumbers } from '@shared/outline/next-number'
import type { OutlineVolume } from '@shared/outline/types'

type Book = Pick<AppStore, 'chapters' | 'outlineItems' | 'outlineVolumes'>

/** The volume that has the number, else the one that begins last before it, or the first. 第11-20集 begins with the 11th. */
export function volumeOfNumber({ chapters, outlineItems, outlineVolumes }: Book, number: number) {
  const taken = [...outlineItems, ...chapters].find((unit) => unitNumberOf(unit.title) === number)?.volumeId
  const startOf = (volume: OutlineVolume) =>
    Math.min(
      titledRange(volume)?.start ?? Number.POSITIVE_INFINITY,
      ...unitNumbers([...chapters, ...outlineItems].filter(({ volumeId }) => volumeId === volume.id)),
    )
  const begun = outlineVolumes
    .map((volume) => ({ volume, start: startOf(volume) }))
    .filter(({ start }) => Number.isFinite(start))
    .sort((a, b) => a.start - b.start)
  const last = begun.findLast(({ start }) => start <= number) ?? begun[0]
  return outlineVolumes.find(({ id }) => id === taken) ?? last?.volume
}
