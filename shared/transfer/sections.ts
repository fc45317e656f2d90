// Cuts a manuscript or an outline at the headings of its volumes and its units.

import type { ProjectKind } from '@shared/projects/types'
import { collapseWhitespace } from '@shared/text/plain-text'
import { normalizeLookupKey, readUnitTitle } from '@shared/text/unit-titles'
import { uniqueBy } from '@shared/values'
import {
  classifyVolumeHeading,
  extractUnitHeading,
  isContentsTitle,
  isNamedUnitHeading,
  normalizeOutlineHeadingForImport,
  POSSIBLE_HEADINGS,
  stripImportedLinePrefix,
  withoutSeparators,
} from '../text/headings'
import { separateVolumesFromUnits } from './heading-lines'
import { normalizeImportedUnitContent } from './imported-text'
import { findOuterLines, findVolumeLines, type OuterLine } from './outer-lines'

export interface TextUnit {
  title: string
  content: string
  /** As its heading reads; missing where the text names no volume before the unit. */
  volumeTitle?: string
  /** The text had no heading at all: the title is the importer's, and says nothing of which unit this is. */
  isHeadless?: true
}

/** A heading with the text under it. The first section of a text has no heading. */
export interface Section {
  /** A part of a plan holds units or notes. */
  type: 'start' | 'volume' | 'part' | 'unit'
  title: string
  /** Of the title, as it stands. */
  line: string
  text: string
}

/** Sites set it above the first chapter. */
const STORY_TITLE = /^\s*正文卷?\s*$/
const LISTED = /^\s*(?:[-+*•]|\d+[.)])\s/

interface FoundHeading {
  index: number
  isListed: boolean
  isSentence: boolean
  number?: number
  /** Of a range. */
  last?: number
  /** How many volumes begin above it. Each may count anew. */
  volume: number
}

const WIDEST_RANGE = 100
const HIGHEST_NUMBER = 100_000_000

/** 3, 4 and 5 of 第3-5章. */
function numbersOf({ number, last = number }: FoundHeading): number[] {
  if (number === undefined || last === undefined) return []
  return Array.from({ length: Math.min(last - number + 1, WIDEST_RANGE) }, (_, at) => number + at)
}

/**
 * The places of lines that only speak of another unit, such as - 第5章回收：戒指 below a heading without a list's mark, or
 * 第5章会揭晓船主是谁。 One that goes on with the numbers is a heading, and so are all that are listed where most are. Where
 * most are sentences, all are headings but one that is out of order and whose number comes again.
 */
function findMentions(headings: readonly FoundHeading[]): Set<number> {
  const areMost = (some: readonly FoundHeading[]) => some.length > headings.length / 2
  const areMostListed = areMost(headings.filter(({ isListed }) => isListed))
  const areMostSentences = headings.length > 1 && areMost(headings.filter(({ isSentence }) => isSentence))
  const isDoubtful = ({ isListed, isSentence }: FoundHeading) => isSentence || (isListed && !areMostListed)
  const placeOf = ({ volume, number = 0 }: Pick<FoundHeading, 'volume' | 'number'>) => volume * HIGHEST_NUMBER + number
  const plainPlaces = new Set(headings.filter((heading) => !isDoubtful(heading)).map(placeOf))
  const lastPlaces = new Map<number, number>()
  for (const [at, heading] of headings.entries()) {
    for (const number of numbersOf(heading)) lastPlaces.set(placeOf({ volume: heading.volume, number }), at)
  }
  const opened = new Set<number>()
  const follows = (before?: FoundHeading, next?: FoundHeading) =>
    before?.number !== undefined && next?.number === (before.last ?? before.number) + 1
  let before: FoundHeading | undefined
  const mentions = headings.filter((heading, at) => {
    // Of sentences, the first one begins a plan only when the next heading goes on from it.
    const begins = before
      ? before.volume !== heading.volume && heading.number === 1
      : !heading.isSentence || follows(heading, headings[at + 1])
    const goesOn = begins || follows(before, heading)
    const isRepeated = opened.has(placeOf(heading)) || (lastPlaces.get(placeOf(heading)) ?? at) > at
    const next = headings[at + 1]
    // A plan of milestones leaves numbers out.
    const isInOrder = (!before || placeOf(before) < placeOf(heading)) && (!next || placeOf(heading) < placeOf(next))
    const isOther =
      areMostSentences && heading.isSentence
        ? isRepeated && !goesOn && !isInOrder
        : !goesOn || (before !== undefined && plainPlaces.has(placeOf(heading)))
    const isMention = isDoubtful(heading) && isOther
    if (isMention || heading.number === undefined) return isMention
    before = heading
    opened.add(placeOf(heading))
    return false
  })
  return new Set(mentions.map(({ index }) => index))
}

/** Right above 第1章, 第1-3章 起势 opens no chapter: it is a volume where the text has no others, else it stays text. */
function withGroups(sections: readonly Section[]): Section[] {
  const hasVolumes = sections.some(({ type }) => type === 'volume')
  let above = ''
  return sections.flatMap((section, at) => {
    const text = joinTexts(above, section.text)
    above = ''
    const { number = 0, last } = readUnitTitle(section.title) ?? {}
    const next = readUnitTitle(sections[at + 1]?.title ?? '')?.number ?? 0
    const isGroup = last && section.type === 'unit' && !section.text.trim() && number <= next && next <= last
    if (!isGroup) return { ...section, text }
    const title = section.title.replace('：', ' ')
    if (!hasVolumes) return { ...section, type: 'volume', title, text }
    above = joinTexts(text.trim(), title)
    return []
  })
}

/** Sites print 第1章 开学 and right below it 第一章. They are one heading, with the name of either. */
function withoutDoubleHeadings(sections: readonly Section[]): Section[] {
  const kept: Section[] = []
  for (const section of sections) {
    const before = kept.at(-1)
    const [one, other] = [before?.title, section.title].map((title = '') => readUnitTitle(title))
    const isSame = one && other && one.number === other.number && one.unit === other.unit && one.last === other.last
    // The upper one may have more to say: 开学（求月票）
    const isDouble =
      before?.type === 'unit' &&
      section.type === 'unit' &&
      isSame &&
      !withoutSeparators(before.text).trim() &&
      (one.name.startsWith(other.name) || other.name.startsWith(one.name))
    if (isDouble) kept.pop()
    kept.push(isDouble && !other.name ? { ...section, title: before.title } : section)
  }
  return kept
}

export function splitSections(rawText: string, kind: ProjectKind, isPlan = false): Section[] {
  const headingOf = isPlan ? normalizeOutlineHeadingForImport : extractUnitHeading
  const text = separateVolumesFromUnits(rawText, kind)
  const possible = [...text.matchAll(POSSIBLE_HEADINGS)].map(({ 0: line, index }) => ({ line, index }))
  const withOuter = (outer: readonly OuterLine[]) =>
    uniqueBy([...outer, ...possible], ({ index }) => index).sort((a, b) => a.index - b.index)
  const volumes = isPlan ? [] : findVolumeLines(text, kind)
  const lines = withOuter(volumes)
  let volume = 0
  const headings = lines.flatMap(({ line, index }, at) => {
    if (volumes.some((one) => one.index === index)) {
      volume++
      return []
    }
    const { title, isSentence = false } = headingOf(line, kind) ?? {}
    if (title) {
      const { number, last } = readUnitTitle(title) ?? {}
      return [{ index, isListed: LISTED.test(line), isSentence, number, last, volume }]
    }
    const name = classifyVolumeHeading(line, kind)
    const isRightAbove = () => !text.slice(index + line.length, lines[at + 1]?.index).trim()
    if (name === 'named' || (name && isRightAbove())) volume++
    return []
  })
  const mentions = findMentions(headings)
  const units = headings.filter(({ index }) => !mentions.has(index))
  const outer = new Map((isPlan ? findOuterLines(text, units) : volumes).map((found) => [found.index, found]))
  const sections: Section[] = []
  let end = text.length
  let nextHeading = -1
  // From the last to the first: a doubtful volume counts only where the next line with text is a heading.
  for (const { line, index } of withOuter([...outer.values()]).reverse()) {
    const textStart = index + line.length + 1
    const isBeforeHeading = () => nextHeading >= 0 && !withoutSeparators(text.slice(textStart, nextHeading)).trim()
    const volume = isContentsTitle(line) ? undefined : classifyVolumeHeading(line, kind)
    const isVolume = volume === 'named' || (volume === 'doubtful' && isBeforeHeading()) || outer.has(index)
    const heading = mentions.has(index) ? undefined : headingOf(line, kind)
    const own = text.slice(textStart, end)
    if (isVolume) {
      const title = collapseWhitespace(stripImportedLinePrefix(line))
      const isPart = volume !== 'named' && outer.get(index)?.isGroup === false
      sections.push({ type: isPart ? 'part' : 'volume', title, line, text: own })
    } else if (heading) {
      sections.push({ type: 'unit', title: heading.title, line, text: `${heading.inlineContent}\n${own}` })
    }
    if (isVolume || heading) end = index
    nextHeading = isVolume || (heading && !volume) ? index : -1
  }
  const found = withoutDoubleHeadings([
    { type: 'start', title: '', line: '', text: text.slice(0, end) },
    ...sections.reverse(),
  ])
  return isPlan ? found : withGroups(found)
}

/** What stands before the first chapter that has a name in place of a number, and these chapters. */
export function cutAtNames(text: string, kind: ProjectKind): { opening: string; named: TextUnit[] } {
  const parts = [{ title: '', lines: [] as string[] }]
  for (const line of text.split('\n')) {
    if (kind === 'novel' && isNamedUnitHeading(line)) parts.push({ title: stripImportedLinePrefix(line), lines: [] })
    else parts.at(-1)?.lines.push(line)
  }
  const [opening, ...named] = parts.map(({ title, lines }) => ({
    title,
    content: normalizeImportedUnitContent(lines.join('\n')),
  }))
  return { opening: opening?.content ?? '', named }
}

/** Without the leader and page number that a table of contents adds. 第一章 is 第1章. */
export const headingKey = (title: string) => normalizeLookupKey(title.replace(/(?<![\s.·…])[\s.·…]+\d{1,5}$/, ''))

export const joinTexts = (...texts: string[]) => texts.filter(Boolean).join('\n')

export const withoutContentsTitles = (text: string) =>
  text
    .split('\n')
    .filter((line) => !isContentsTitle(line) && !STORY_TITLE.test(line))
    .join('\n')
