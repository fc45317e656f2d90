// Cuts a manuscript or an outline at the headings of its volumes and its units.

import type { ProjectKind } from '@shared/projects/types'
import { collapseWhitespace } from '@shared/text/plain-text'
import { normalizeLookupKey, readUnitTitle } from '@shared/text/unit-titles'
import {
  classifyVolumeHeading,
  extractUnitHeading,
  isContentsTitle,
  isNamedUnitHeading,
  normalizeOutlineHeadingForImport,
  POSSIBLE_HEADINGS,
  stripImportedLinePrefix,
  volumeReader,
  withoutSeparators,
} from '../text/headings'
import { separateVolumesFromUnits } from './heading-lines'
import { normalizeImportedUnitContent } from './imported-text'
import { dividePlan } from './outer-lines'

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
  type: 'start' | 'volume' | 'unit'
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
  unit?: string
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

/** Each volume may count anew. */
const placeOf = ({ volume, number = 0 }: Pick<FoundHeading, 'volume' | 'number'>) => volume * HIGHEST_NUMBER + number

/**
 * The places of lines that only speak of another unit, such as - 第5章回收：戒指 below a heading without a list's mark, or
 * 第5章会揭晓船主是谁。 One that goes on with the numbers is a heading, and so are all that are listed where most are. Where
 * most are sentences, all are headings but one that is out of order and whose number comes again.
 */
function findMentions(headings: readonly FoundHeading[]): Set<number> {
  const areMost = (some: readonly FoundHeading[]) => some.length > headings.length / 2
  // 第1-10集 may stand above a list.
  const areMostListed =
    headings.filter(({ isListed }) => isListed).length > headings.filter(({ last }) => !last).length / 2
  const areMostSentences = headings.length > 1 && areMost(headings.filter(({ isSentence }) => isSentence))
  const isDoubtful = ({ isListed, isSentence }: FoundHeading) => isSentence || (isListed && !areMostListed)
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
      ? before.volume !== heading.volume && heading.number === 1 && !heading.isListed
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

/**
 * Right above 第1章, 第1-3章 起势 opens no chapter: it is a volume where the text has no others, else it stays text. So is 第一集
 * where none has a text of its own.
 */
function withGroups(sections: readonly Section[]): Section[] {
  const hasVolumes = sections.some(({ type }) => type === 'volume')
  const told = new Set(sections.flatMap(({ title, text }) => (text.trim() && readUnitTitle(title)?.unit) || []))
  let above = ''
  return sections.flatMap((section, at) => {
    const text = joinTexts(above, section.text)
    above = ''
    const [own, next] = [section, sections[at + 1]].map((one) => readUnitTitle(one?.title ?? ''))
    const isOuter = !hasVolumes && own && next && own.unit !== next.unit && !told.has(own.unit)
    const isGroup = own?.last && next ? own.number <= next.number && next.number <= own.last : isOuter
    if (section.type !== 'unit' || !isGroup || section.text.trim()) return { ...section, text }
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

const linesOf = (text: string, pattern: RegExp) =>
  [...text.matchAll(pattern)].map(({ 0: line, index }) => ({ line, index }))

function findHeadings(text: string, kind: ProjectKind, headingOf: typeof extractUnitHeading): FoundHeading[] {
  const lines = linesOf(text, POSSIBLE_HEADINGS)
  let volume = 0
  const headings = lines.flatMap(({ line, index }, at) => {
    const { title, isSentence = false } = headingOf(line, kind) ?? {}
    if (title) {
      const { unit, number, last } = readUnitTitle(title) ?? {}
      return [{ index, isListed: LISTED.test(line), isSentence, unit, number, last, volume }]
    }
    const name = classifyVolumeHeading(line, kind)
    const isRightAbove = () => !text.slice(index + line.length, lines[at + 1]?.index).trim()
    if (name === 'named' || (name && isRightAbove())) volume++
    return []
  })
  const mentions = findMentions(headings)
  return headings.filter(({ index }) => !mentions.has(index))
}

export function splitSections(rawText: string, kind: ProjectKind): Section[] {
  const text = separateVolumesFromUnits(rawText, kind)
  const headings = new Set(findHeadings(text, kind, extractUnitHeading).map(({ index }) => index))
  const readVolume = volumeReader(text, kind)
  const sections: Section[] = []
  let end = text.length
  let nextHeading = -1
  // From the last to the first: a doubtful volume counts only where the next line with text is a heading.
  for (const { line, index } of linesOf(text, POSSIBLE_HEADINGS).reverse()) {
    const textStart = index + line.length + 1
    const isBeforeHeading = () => nextHeading >= 0 && !withoutSeparators(text.slice(textStart, nextHeading)).trim()
    const volume = isContentsTitle(line) ? undefined : readVolume(line)
    const isVolume = volume === 'named' || (volume === 'doubtful' && isBeforeHeading())
    const heading = headings.has(index) ? extractUnitHeading(line, kind) : undefined
    const own = text.slice(textStart, end)
    if (isVolume) {
      sections.push({ type: 'volume', title: collapseWhitespace(stripImportedLinePrefix(line)), line, text: own })
    } else if (heading) {
      sections.push({ type: 'unit', title: heading.title, line, text: `${heading.inlineContent}\n${own}` })
    }
    if (isVolume || heading) end = index
    nextHeading = heading && !volume ? index : -1
  }
  return withGroups(
    withoutDoubleHeadings([{ type: 'start', title: '', line: '', text: text.slice(0, end) }, ...sections.reverse()]),
  )
}

/** A range such as 第1-2集：退婚 opens no unit where one of its episodes is told alone. */
function withoutCovered(headings: readonly FoundHeading[]): FoundHeading[] {
  const single = new Set(headings.flatMap((heading) => (heading.last ? [] : placeOf(heading))))
  return headings.filter(
    (heading) => !heading.last || !numbersOf(heading).some((number) => single.has(placeOf({ ...heading, number }))),
  )
}

/** The same for a plan. Its notes stand behind the last unit. */
export function splitPlan(rawText: string, kind: ProjectKind): { sections: Section[]; notes: string } {
  const text = separateVolumesFromUnits(rawText, kind)
  const found = withoutCovered(findHeadings(text, kind, normalizeOutlineHeadingForImport))
  // 第一节 may stand in each chapter.
  const kinds = [...new Set(found.map(({ unit }) => unit))]
  const numbers = new Map(
    found.map(({ index, unit, number = 0 }) => [index, number + kinds.indexOf(unit) * HIGHEST_NUMBER]),
  )
  const lines = linesOf(text, /^.*$/gm)
  const { units, volumes, end } = dividePlan(
    lines.map(({ line }) => line),
    lines.map(({ index }) => numbers.get(index)),
    kind,
  )
  const places = [...units.flatMap(({ at, others }) => [at, ...others]), ...volumes, end].sort((a, b) => a - b)
  const linesFrom = (start: number, next = places.find((at) => at >= start)) =>
    lines.slice(start, next).map(({ line }) => line)
  const headingAt = (at: number) => normalizeOutlineHeadingForImport(lines[at]?.line ?? '', kind)
  const sections = [...units, ...volumes.map((at) => ({ at, others: undefined }))]
    .sort((a, b) => a.at - b.at)
    .map(({ at, others }): Section => {
      const line = lines[at]?.line ?? ''
      if (!others) {
        const title = collapseWhitespace(stripImportedLinePrefix(line))
        return { type: 'volume', title, line, text: linesFrom(at + 1).join('\n') }
      }
      const { title = '' } = headingAt(at) ?? {}
      const parts = [at, ...others]
        .sort((a, b) => a - b)
        .flatMap((part) => {
          const heading = headingAt(part)
          const { name = '' } = readUnitTitle(heading?.title ?? '') ?? {}
          const told = heading?.inlineContent || (title.includes(name) ? '' : name)
          return told ? [told, ...linesFrom(part + 1)] : linesFrom(part + 1)
        })
      return { type: 'unit', title, line, text: parts.join('\n') }
    })
  const start: Section = { type: 'start', title: '', line: '', text: linesFrom(0).join('\n') }
  return { sections: withoutDoubleHeadings([start, ...sections]), notes: linesFrom(end, lines.length).join('\n') }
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
