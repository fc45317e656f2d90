// A job numbers the chapters by their places in the book, a run by their headings: a text may begin at 第101章.
import { type AdaptationChapter, isVolume } from '@shared/adaptation/chapter-index'
import type { ChapterRange } from '@shared/adaptation/chapter-ranges'
import { readUnitTitle } from '@shared/text/unit-titles'
import { finiteNumber, isRecord, type UnknownRecord } from '@shared/values'

interface SourceRange {
  sourceChapterStart: number
  sourceChapterEnd: number
}

const SINGLE_NUMBERS = ['chapterNumber', 'firstAppearanceChapter', 'lastAppearanceChapter']

export function chapterPositions(chapters: readonly AdaptationChapter[]) {
  const places = chapters.map(({ number, title }, at) => ({ position: at + 1, number, title }))
  // A volume is an entry too, with a number of its own. It says nothing about the chapters beside it.
  const onlyChapters = places.filter(({ title }) => !isVolume(title))
  const entries = onlyChapters.length > 0 ? onlyChapters : places

  const numberAt = (position: number) => chapters[position - 1]?.number ?? position

  function numbersOf({ start, end }: ChapterRange): ChapterRange {
    const within = entries.filter(({ position }) => position >= start && position <= end)
    return { start: within[0]?.number ?? numberAt(start), end: within.at(-1)?.number ?? numberAt(end) }
  }

  /** The job knows no chapter beyond the last entry. */
  function positionsOf({ start, end }: ChapterRange): ChapterRange {
    const within = entries.filter(({ number }) => number >= start && number <= end)
    const [first, last] = [within[0], within.at(-1)]
    return first && last ? { start: first.position, end: last.position } : { start: 1, end: chapters.length }
  }

  function convertRange(record: UnknownRecord, convert: (range: ChapterRange) => ChapterRange): UnknownRecord {
    const start = finiteNumber(record.sourceChapterStart)
    if (start === undefined) return record
    const range = convert({ start, end: finiteNumber(record.sourceChapterEnd) ?? start })
    return { ...record, sourceChapterStart: range.start, sourceChapterEnd: range.end }
  }

  /** An event begins with its chapters: 第3章, 原书第3-5章 */
  function withMentionedNumbers(event: string): string {
    const { unit, label = '' } = readUnitTitle(event.replace(/^原书/, '')) ?? {}
    if (unit !== '章') return event
    return event.replace(
      label,
      label.replace(/\d+/g, (position) => `${numberAt(Number(position))}`),
    )
  }

  /** What a job answered, at any depth. */
  function toNumbers(value: unknown): unknown {
    if (Array.isArray(value)) return value.map(toNumbers)
    if (typeof value === 'string') return withMentionedNumbers(value)
    if (!isRecord(value)) return value
    const members = Object.entries(value).map(([key, member]) => {
      const position = SINGLE_NUMBERS.includes(key) ? finiteNumber(member) : undefined
      return [key, position ? numberAt(position) : toNumbers(member)]
    })
    return convertRange(Object.fromEntries(members), numbersOf)
  }

  return {
    positionsOf,
    toNumbers,
    /** The range alone, as a job was told of it. */
    withNumbers: (record: UnknownRecord) => convertRange(record, numbersOf),
    /** A stage or card as a job is told of it. */
    withPositions<T extends SourceRange>(item: T): T {
      const { start, end } = positionsOf({ start: item.sourceChapterStart, end: item.sourceChapterEnd })
      return { ...item, sourceChapterStart: start, sourceChapterEnd: end }
    },
  }
}
