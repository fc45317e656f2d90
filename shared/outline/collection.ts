import { isStandIn, writtenText } from '@shared/stand-ins/texts'
import { cleanEpisodeTitleBody, extractShortDramaEpisodeNumber as unitNumberOf } from '@shared/text/episode-titles'
import type { UnitWords } from '@shared/text/unit-words'
import { trimmedText } from '@shared/values'
import { titledRange, unitNumbers } from './next-number'
import type { OutlineItem, OutlineVolume } from './types'

interface OutlineCollectionUnit {
  unitNumber: number
  title?: string
  conflict?: string
  summary?: string
}

interface OutlineCollectionInput {
  startUnit?: number
  endUnit?: number
  unitLabel?: '章' | '集'
  units: readonly OutlineCollectionUnit[]
}

const ENGLISH_CHAPTER = /^Chapter\s*\d+\s*[:：\-—]?\s*/i

function unitText(unit: OutlineCollectionUnit, label: string): string {
  const title = cleanEpisodeTitleBody(unit.title).replace(ENGLISH_CHAPTER, '') || '未命名'
  const conflict = writtenText(trimmedText(unit.conflict))
  return [
    `第${unit.unitNumber}${label}：${title}`,
    conflict && `核心冲突：${conflict}`,
    '剧情：',
    trimmedText(unit.summary),
  ]
    .filter(Boolean)
    .join('\n')
}

/** The plots of a range of chapters or episodes as one text; empty when none of them has a plot. */
export function buildOutlineCollection({ startUnit, endUnit, unitLabel, units }: OutlineCollectionInput): string {
  const start = Math.max(1, Math.round(startUnit || 1))
  const end = Math.max(start, Math.round(endUnit || start))
  const label = unitLabel === '章' ? '章' : '集'
  const kept = units
    .filter(({ unitNumber }) => Number.isFinite(unitNumber) && unitNumber >= start && unitNumber <= end)
    .filter((unit) => !isStandIn(unit.summary))
    .map((unit) => ({ ...unit, unitNumber: Math.round(unit.unitNumber) }))
    .sort((a, b) => a.unitNumber - b.unitNumber)
  if (kept.length === 0) return ''
  const head = `【第${start}-${end}${label}剧情合集】\n已收录 ${kept.length}/${end - start + 1} ${label}`
  return [head, ...kept.map((unit) => unitText(unit, label))].join('\n\n')
}

export function resolveVolumeUnitRange(volume: OutlineVolume, items: readonly OutlineItem[]) {
  const titled = titledRange(volume)
  if (titled && titled.end >= titled.start) return titled
  const numbers = unitNumbers(items)
  if (numbers.length === 0) return { start: 1, end: Math.max(1, items.length) }
  return { start: Math.min(...numbers), end: Math.max(...numbers) }
}

export function buildVolumeOutlineCollection(
  volume: OutlineVolume,
  allItems: readonly OutlineItem[],
  words: UnitWords,
): string {
  const items = allItems.filter(({ volumeId }) => volumeId === volume.id)
  const { start, end } = resolveVolumeUnitRange(volume, items)
  const units = items.map((item, index) => ({ ...item, unitNumber: unitNumberOf(item.title) ?? start + index }))
  return buildOutlineCollection({ startUnit: start, endUnit: end, unitLabel: words.counter, units })
}
