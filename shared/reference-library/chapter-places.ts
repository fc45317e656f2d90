// Where the chapters of a reference novel begin, in its text as it stands.

import { UNIT_NUMBER_TOKEN_PATTERN as NUMBER, parseUnitNumberToken } from '@shared/text/unit-numbers'
import { HEADING_READINGS, separateVolumesFromUnits, withNamesFromBelow } from '@shared/transfer/heading-lines'
import {
  classifyVolumeHeading,
  extractUnitHeading,
  POSSIBLE_HEADINGS,
  withoutSeparators,
} from '@shared/transfer/headings'

export interface ChapterPlace {
  /** The line of its heading. */
  title: string
  number: number | undefined
  start: number
  /** Where the blank lines above it begin. */
  gapStart: number
}

type Line = 'text' | 'blank' | 'volume' | { number: string; hasText: boolean }

const UNIT_NUMBER = new RegExp(`^第(${NUMBER})`)

function readLine(line: string, isBeforeHeading: boolean): Line {
  if (!withoutSeparators(line).trim()) return 'blank'
  if (!line.match(POSSIBLE_HEADINGS)) return 'text'
  const [own = '', unit] = separateVolumesFromUnits(line, 'novel').split('\n')
  const volume = unit === undefined && classifyVolumeHeading(line, 'novel')
  if (volume === 'named' || (volume && isBeforeHeading)) return 'volume'
  const heading = extractUnitHeading(unit ?? own, 'novel')
  if (!heading) return 'text'
  return { number: UNIT_NUMBER.exec(heading.title)?.[1] ?? '', hasText: !!heading.inlineContent }
}

function readLines(text: string): Line[] {
  const lines: Line[] = []
  let isBeforeHeading = false
  for (const line of text.split('\n').reverse()) {
    const read = readLine(line, isBeforeHeading)
    if (read !== 'blank') isBeforeHeading = read !== 'text'
    lines.push(read)
  }
  return lines.reverse()
}

/**
 * A heading with nothing under it opens no chapter: it stands in a table of contents, or is repeated on the next line.
 * Like that of a volume, it goes with the chapter that follows.
 */
function placesIn(text: string, lines: readonly Line[]): ChapterPlace[] {
  const titles = withNamesFromBelow(text).split('\n')
  const places: ChapterPlace[] = []
  let opening: Pick<ChapterPlace, 'start' | 'gapStart'> | undefined
  let heading: Pick<ChapterPlace, 'title' | 'number'> | undefined
  let start = 0
  let gapStart = 0
  for (const [at, line] of text.split('\n').entries()) {
    const read = lines[at] ?? 'text'
    const isHeading = read === 'volume' || typeof read === 'object'
    if (isHeading) opening ??= { start, gapStart }
    if (typeof read === 'object')
      heading = { title: titles[at]?.trim() || line.trim(), number: parseUnitNumberToken(read.number) }
    if (opening && heading && (read === 'text' || (typeof read === 'object' && read.hasText))) {
      places.push({ ...heading, ...opening })
      opening = heading = undefined
    }
    start += line.length + 1
    if (line.trim()) gapStart = start
  }
  return places
}

/** None for a text without at least two. */
export function findChapterPlaces(text: string): ChapterPlace[] {
  for (const read of HEADING_READINGS) {
    const places = placesIn(text, readLines(read(text)))
    if (places.length > 1) return places
  }
  return []
}
