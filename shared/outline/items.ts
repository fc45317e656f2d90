import {
  asText,
  choice,
  idText,
  inStoredOrder,
  recordList,
  scalarText,
  storedId,
  withUnknownMembers,
} from '@shared/values'
import { OUTLINE_ITEM_STATUSES, type OutlineItem, type OutlineItemStatus } from './types'
import type { InVolume } from './volumes'

export type VolumePlacement = 'first' | 'last' | 'up' | 'down'

export const OUTLINE_ITEM_STATUS_LABELS: Record<OutlineItemStatus, string> = {
  idea: '点子',
  planned: '已规划',
  drafting: '写作中',
  done: '已完成',
}

export function normalizeOutlineItemStatus(status: unknown): OutlineItemStatus {
  return choice(status, OUTLINE_ITEM_STATUSES, 'planned')
}

/** The items in their stored order, numbered from 0. */
export function normalizeOutlineItems(value: unknown): OutlineItem[] {
  return inStoredOrder(recordList(value)).map((item, sortOrder) =>
    withUnknownMembers(item, {
      id: storedId(item.id, 'outline'),
      volumeId: idText(item.volumeId),
      title: asText(item.title),
      wordTarget: scalarText(item.wordTarget),
      conflict: asText(item.conflict),
      summary: asText(item.summary),
      status: normalizeOutlineItemStatus(item.status),
      sortOrder,
    }),
  )
}

/** Inserts after the last entry of the same volume, or at the end when the volume has none. */
export function insertIntoVolumeSection<T extends InVolume>(entries: readonly T[], entry: T): T[] {
  const last = entries.findLastIndex((other) => other.volumeId === entry.volumeId)
  return entries.toSpliced(last < 0 ? entries.length : last + 1, 0, entry)
}

/** The entries volume by volume, as they are listed: the book is exported, and continued by the AI, in this order. */
export function inVolumeOrder<T extends InVolume>(entries: readonly T[], volumes: readonly { id: string }[]): T[] {
  const places = new Map(volumes.map(({ id }, place) => [id, place]))
  const placeOf = ({ volumeId }: T) => places.get(volumeId) ?? places.size
  return entries.toSorted((a, b) => placeOf(a) - placeOf(b))
}

/** Moves an entry among those of its volume; other volumes keep their places. The same list when nothing moves. */
export function moveItemWithinVolume<T extends InVolume & { id: string }>(
  entries: T[],
  id: string,
  placement: VolumePlacement,
): T[] {
  const moved = entries.find((entry) => entry.id === id)
  if (!moved) return entries
  const section = entries.filter((entry) => entry.volumeId === moved.volumeId)
  const from = section.indexOf(moved)
  const to = { first: 0, last: section.length - 1, up: from - 1, down: from + 1 }[placement]
  if (to === from || to < 0 || to >= section.length) return entries
  const reordered = section.toSpliced(from, 1).toSpliced(to, 0, moved)
  return entries.map((entry) => (entry.volumeId === moved.volumeId ? reordered.shift()! : entry))
}
