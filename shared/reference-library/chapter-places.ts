// Where the chapters of a reference novel begin, in its text as it stands.

import {
  extractUnitHeading,
  isForewordHeading,
  isNamedUnitHeading,
  POSSIBLE_HEADINGS,
  volumeReader,
  withoutSeparators,
} from '@shared/text/headings'
import { readUnitTitle } from '@shared/text/unit-titles'
import { HEADING_READINGS, separateVolumesFromUnits, withNamesFromBelow } from '@shared/transfer/heading-lines'

interface ChapterPlace {
  /** The line of its heading. */
  title: string
  number: number | undefined
  start: number
  /** Where the blank lines above it begin. */
  gapStart: number
}

type Line = 'text' | 'blank' | 'volume' | 'name' | { number: number | undefined; hasText: boolean }

function readLine(line: string, isBeforeHeading: boolean, readVolume: ReturnType<typeof volumeReader>): Line {
  if (!withoutSeparators(line).trim()) return 'blank'
  if (isNamedUnitHeading(line)) return 'name'
  if (!line.match(POSSIBLE_HEADINGS)) return 'text'
  const [own = '', unit] = separateVolumesFromUnits(line, 'novel').split('\n')
  const volume = unit === undefined && readVolume(line)
  if (volume === 'named' || (volume && isBeforeHeading)) return 'volume'
  const heading = extractUnitHeading(unit ?? own, 'novel')
  if (!heading) return 'text'
  return { number: readUnitTitle(heading.title)?.number || undefined, hasText: !!heading.inlineContent }
}

function readLines(text: string): Line[] {
  const lines: Line[] = []
  const readVolume = volumeReader(text, 'novel')
  let isBeforeHeading = false
  for (const line of text.split('\n').reverse()) {
    const read = readLine(line, isBeforeHeading, readVolume)
    if (read !== 'blank') isBeforeHeading = read !== 'text'
    lines.push(read)
  }
  return lines.reverse()
}

/**
 * A heading with nothing under it opens no chapter: it stands in a table of contents, or is repeated on the next line.
 * Like that of a volume, it goes with the chapter that follows. So does 楔子 at the head of the book: plots and jobs count
 * the chapters by their places, and 第1章 is the first.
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
    const isNumbered = typeof read === 'object'
    const isPrologue = read === 'name' && places.length === 0
    const isNamed = read === 'name' && !isPrologue && (!isForewordHeading(line) || (opening && !heading))
    // What stood above it was a table of contents.
    if (isPrologue) heading = undefined
    if (read === 'volume' || isNumbered || isNamed) opening ??= { start, gapStart }
    if (isNumbered || isNamed) {
      const number = isNumbered ? read.number : undefined
      // Of two headings for one chapter, the lower one may be no more than its number.
      const hasTitle = number && heading?.number === number && readUnitTitle(line)?.name === ''
      heading = { title: (hasTitle && heading?.title) || titles[at]?.trim() || line.trim(), number }
    }
    const isText = isNumbered ? read.hasText : read === 'text' || (read === 'name' && !isNamed)
    if (opening && heading && isText) {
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
