import type { AppStore } from '@renderer/store'
import { titledRange, unitNumbers } from '@shared/outline/next-number'
import type { OutlineVolume } from '@shared/outline/types'

type Book = Pick<AppStore, 'chapters' | 'outlineItems' | 'outlineVolumes'>

/** The volume that begins last before the unit with the number, else the first. 第11-20集 begins with the 11th. */
export function volumeOfNumber({ chapters, outlineItems, outlineVolumes }: Book, number: number) {
  const startOf = (volume: OutlineVolume) =>
    Math.min(
      titledRange(volume)?.start ?? Number.POSITIVE_INFINITY,
      ...unitNumbers([...chapters, ...outlineItems].filter(({ volumeId }) => volumeId === volume.id)),
    )
  const begun = outlineVolumes
    .map((volume) => ({ volume, start: startOf(volume) }))
    .filter(({ start }) => Number.isFinite(start))
    .sort((a, b) => a.start - b.start)
  return (begun.findLast(({ start }) => start <= number) ?? begun[0])?.volume
}
