// Arithmetic on ranges of chapters. Both ends are included.
import { recordList } from '../values'

export interface ChapterRange {
  start: number
  end: number
}

const wholeChapter = (value: number) => Math.max(1, Math.floor(value))

/** In order, with overlapping and neighbouring ranges in one. What is no range is dropped. */
export function mergeChapterRanges(ranges: readonly Partial<ChapterRange>[]): ChapterRange[] {
  const sorted = recordList(ranges)
    .flatMap(({ start, end }) =>
      typeof start === 'number' && typeof end === 'number' && Number.isFinite(start + end) && end >= start
        ? { start: wholeChapter(start), end: wholeChapter(end) }
        : [],
    )
    .sort((a, b) => a.start - b.start || a.end - b.end)
  const merged: ChapterRange[] = []
  for (const { start, end } of sorted) {
    const last = merged.at(-1)
    if (last && start <= last.end + 1) merged.splice(-1, 1, { start: last.start, end: Math.max(last.end, end) })
    else merged.push({ start, end })
  }
  return merged
}

/** The parts of `start` to `end` that no covered range touches. */
export function missingChapterRanges(
  start: number,
  end: number,
  covered: readonly Partial<ChapterRange>[],
): ChapterRange[] {
  const gaps: ChapterRange[] = []
  let next = start
  for (const range of mergeChapterRanges(covered)) {
    if (range.start > end) break
    if (range.start > next) gaps.push({ start: next, end: range.start - 1 })
    next = Math.max(next, range.end + 1)
  }
  if (next <= end) gaps.push({ start: next, end })
  return gaps
}
