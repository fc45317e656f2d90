// Cuts a manuscript into chapters or episodes, and an outline into its items.

import { withoutHeading } from '@shared/chapters/heading'
import type { OutlineItem } from '@shared/outline/types'
import type { ProjectKind } from '@shared/projects/types'
import { cleanEpisodeTitleBody } from '@shared/text/episode-titles'
import { collapseWhitespace } from '@shared/text/plain-text'
import { findUnitRange, normalizeLookupKey, readUnitTitle } from '@shared/text/unit-titles'
import { uniqueBy } from '@shared/values'
import {
  classifyVolumeHeading,
  endsUnit,
  extractUnitHeading,
  isBareUnitNumber,
  isContentsTitle,
  isForewordHeading,
  isNamedUnitHeading,
  isPreludeHeading,
  normalizeOutlineHeadingForImport,
  POSSIBLE_HEADINGS,
  SENTENCE_MARK,
  stripImportedLinePrefix,
  type UnitHeading,
  withoutSeparators,
} from '../text/headings'
import { findBareHeadings, nameNumberedChapters } from './bare-headings'
import { readBookExportText } from './book-text'
import {
  HEADING_READINGS,
  separateVolumesFromUnits,
  withNumberedEpisodes,
  withoutRepeatedHeadingPrefix,
} from './heading-lines'
import { normalizeImportedUnitContent, normalizeNovelText } from './imported-text'
import { areCountedAlike, findOuterLines, findVolumeLines, type OuterLine, splitOuterLine } from './outer-lines'
import { nameListedPlots } from './outline-lists'
import { spreadManuscriptTables, spreadOutlineTables, spreadRangeTables, spreadTabbedRows } from './outline-tables'
import { isTitlePage } from './title-page'

export interface TextUnit {
  title: string
  content: string
  /** As its heading reads; missing where the text names no volume before the unit. */
  volumeTitle?: string
  /** The text had no heading at all: the title is the importer's, and says nothing of which unit this is. */
  isHeadless?: true
}

export interface OutlineUnit extends TextUnit {
  conflict: string
  volumeTitle: string
}

/** A heading with the text under it. The first section of a text has no heading. */
interface Section {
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

type HeadingRule = (line: string, kind: ProjectKind) => UnitHeading | undefined

const WORDS = {
  novel: {
    wholeText: '第1章：导入正文',
    prelude: '序章：导入前置正文',
    wholeOutline: '第1章：导入大纲',
    outlineVolume: '导入章节大纲',
    conflict: '待补充核心冲突',
  },
  'short-drama': {
    wholeText: '第1集：导入正文',
    prelude: '第1集：导入前置正文',
    wholeOutline: '第1集：导入集纲',
    outlineVolume: '导入分集集纲',
    conflict: '待补充本集主事件',
  },
} satisfies Record<ProjectKind, unknown>

const CONFLICT_LINE =
  /^[【[]?(?:(?:本[章集])?(?:(?:核心|主要)?冲突|主事件)|主线事件|conflict)(?:[】\]]\s*[：:]?|\s*[：:])\s*(.+)$/i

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

function splitSections(rawText: string, kind: ProjectKind, headingOf: HeadingRule, isPlan = false): Section[] {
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
function cutAtNames(text: string, kind: ProjectKind): { opening: string; named: TextUnit[] } {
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

function buildPreludeUnits(prelude: string, kind: ProjectKind, fileName?: string): TextUnit[] {
  const { opening, named } = cutAtNames(prelude, kind)
  if (named.length === 0 && isTitlePage(opening, fileName)) return []
  const kept = opening.split('\n')
  const start = /^#\s/.test(kept[0] ?? '') && !isPreludeHeading(kept[0] ?? '') ? 1 : 0
  const first = kept.slice(start).find(Boolean)
  // A Markdown file's title alone makes no chapter.
  if (!first) return named
  const unit = isPreludeHeading(first)
    ? { title: stripImportedLinePrefix(first), content: kept.toSpliced(kept.indexOf(first), 1).join('\n').trim() }
    : { title: WORDS[kind].prelude, content: opening }
  return [unit, ...named]
}

/** Without the leader and page number that a table of contents adds. 第一章 is 第1章. */
const headingKey = (title: string) => normalizeLookupKey(title.replace(/(?<![\s.·…])[\s.·…]+\d{1,5}$/, ''))

/** The whole title, and its number alone. */
const keysOf = ({ title }: TextUnit) => [headingKey(title), headingKey(title.split('：', 1)[0] ?? '')]
const isWritten = ({ content }: TextUnit) => content !== ''

/** A heading without a body goes only where it stands again, as in a table of contents. */
function withoutRepeatedHeadings(units: readonly TextUnit[]): TextUnit[] {
  const standing = new Set(units.filter(isWritten).flatMap(keysOf))
  return units
    .toReversed()
    .filter((unit) => {
      const isRepeated = !unit.content && standing.has(headingKey(unit.title))
      standing.add(headingKey(unit.title))
      return !isRepeated
    })
    .reverse()
}

const joinTexts = (...texts: string[]) => texts.filter(Boolean).join('\n')

interface CutText {
  /** What stands before the first heading. */
  prelude: string
  /** None when the text has no heading. */
  units: TextUnit[]
  /** The lines that were taken for headings, where they are numbers without 第: 001 开学 */
  bareHeadings?: string[]
}

/**
 * A typed table of contents ends where its first entry stands again. What follows its last entry belongs to none of its
 * chapters and opens the book. Chapters that only the table names are still to be written.
 */
function withoutContents(cut: CutText, kind: ProjectKind): CutText {
  const { opening, named } = cutAtNames(cut.prelude, kind)
  const hasPrelude = named.some(isWritten)
  const entries = hasPrelude ? cut.units : [...named, ...cut.units]
  const [first] = entries
  const firstKeys = first ? keysOf(first) : []
  const end = entries.findIndex(
    ({ title, volumeTitle }, index) =>
      index > 1 &&
      firstKeys.includes(headingKey(title)) &&
      // Every volume has a 第一章.
      (!isBareUnitNumber(title, kind) || volumeTitle === first?.volumeTitle),
  )
  if (end < 0) return cut
  const standing = new Set(entries.slice(end).map(({ title }) => headingKey(title)))
  const isUnwritten = (entry: TextUnit) => !keysOf(entry).some((key) => standing.has(key))
  const isForeword = (unit?: TextUnit) => unit && isWritten(unit) && isNamedUnitHeading(unit.title) && isUnwritten(unit)
  const start = isForeword(entries[end - 1]) ? end - 1 : end
  const contents = entries.slice(0, start)
  const unwritten = contents.filter(isUnwritten).map((unit) => ({ ...unit, content: '' }))
  const isContents = contents.length - unwritten.length > 1 && !contents.slice(0, -1).some(isWritten)
  if (!isContents) return cut
  return {
    prelude: joinTexts(hasPrelude ? cut.prelude : opening, contents.at(-1)?.content ?? ''),
    units: [...entries.slice(start), ...unwritten],
  }
}

/** Behind a chapter's text, 序 stands above a poem or a letter, unless it opens a volume. */
function withoutInnerForewords(units: readonly TextUnit[]): TextUnit[] {
  const kept: TextUnit[] = []
  for (const unit of units) {
    const before = kept.at(-1)
    const isInside =
      isForewordHeading(unit.title) &&
      before?.volumeTitle === unit.volumeTitle &&
      kept.some((other) => isWritten(other) && !isNamedUnitHeading(other.title))
    if (before && isInside) before.content = joinTexts(before.content, unit.title, unit.content)
    else kept.push(unit)
  }
  return kept
}

const withoutContentsTitles = (text: string) =>
  text
    .split('\n')
    .filter((line) => !isContentsTitle(line) && !STORY_TITLE.test(line))
    .join('\n')

function cutAtHeadings(text: string, kind: ProjectKind): CutText {
  const sections = splitSections(text, kind, extractUnitHeading)
  const firstUnit = sections.findIndex(({ type }) => type === 'unit')
  if (firstUnit < 0) return { prelude: '', units: [] }
  const before = sections.slice(0, firstUnit)
  const units: TextUnit[] = []
  let volumeTitle = before.findLast(({ type }) => type === 'volume')?.title
  // What stands under a volume's heading opens the next unit, or ends the last one.
  let carried = ''
  for (const { type, title, text: own } of sections.slice(firstUnit)) {
    const { opening, named } = cutAtNames(own, kind)
    if (type === 'volume') {
      volumeTitle = title
      carried = joinTexts(carried, opening)
    }
    const before = units.at(-1)
    const isEnd = type === 'unit' && !opening && before && endsUnit(title, before.title)
    if (isEnd) before.content = joinTexts(before.content, title.replace('：', ' '))
    for (const unit of type === 'unit' && !isEnd ? [{ title, content: opening }, ...named] : named) {
      units.push({ ...unit, content: joinTexts(carried, unit.content), volumeTitle })
      carried = ''
    }
  }
  const last = units.at(-1)
  if (last) last.content = joinTexts(last.content, carried)
  const prelude = withoutContentsTitles(before.map((section) => section.text).join(''))
  const cut = withoutContents({ prelude, units }, kind)
  return { ...cut, units: withoutInnerForewords(cut.units) }
}

const EPISODE_READINGS: typeof HEADING_READINGS = [
  (text) => text,
  (text) => withNumberedEpisodes(text, 'short-drama'),
  (text) => withoutRepeatedHeadingPrefix(withNumberedEpisodes(text, 'short-drama'), 'short-drama'),
]

function cutManuscript(rawText: string, kind: ProjectKind): CutText {
  const text = spreadManuscriptTables(rawText)
  for (const read of kind === 'novel' ? HEADING_READINGS : EPISODE_READINGS) {
    const cut = cutAtHeadings(read(text), kind)
    if (cut.units.length === 0) continue
    if (read === nameNumberedChapters) cut.bareHeadings = findBareHeadings(text).map(({ line }) => line.trim())
    return cut
  }
  return cutAtHeadings(spreadManuscriptTables(text, true), kind)
}

/** A chapter that was saved alone may have its title only there: 第12章 考试.txt */
function titleOfFile(fileName: string, kind: ProjectKind): string | undefined {
  const name = fileName.replace(/\.[a-z\d]{1,8}$/i, '').trim()
  return isNamedUnitHeading(name) ? name : extractUnitHeading(name, kind)?.title
}

/** No unit only for a blank text. */
export function readManuscript(
  rawText: string,
  kind: ProjectKind,
  fileName = '',
): { units: TextUnit[]; bareHeadings?: string[] | undefined } {
  const normalized = normalizeNovelText(rawText)
  const { chapters, rest } = readBookExportText(normalized) ?? { chapters: [], rest: normalized }
  if (!rest) return { units: chapters }
  const { prelude, units, bareHeadings } = cutManuscript(rest, kind)
  if (units.length === 0) {
    const content = normalizeImportedUnitContent(rest)
    const title = chapters.length === 0 && titleOfFile(fileName, kind)
    const whole: TextUnit = title ? { title, content } : { title: WORDS[kind].wholeText, content, isHeadless: true }
    return { units: [...chapters, whole] }
  }
  const volumeTitle = units[0]?.volumeTitle
  const preludes = buildPreludeUnits(prelude, kind, fileName).map((unit) => ({ ...unit, volumeTitle }))
  return { units: [...chapters, ...withoutRepeatedHeadings([...preludes, ...units])], bareHeadings }
}

export const parseTextUnits = (...manuscript: Parameters<typeof readManuscript>): TextUnit[] =>
  readManuscript(...manuscript).units

/** The units that have a heading of their own, and what stands before the first of them. None without any heading. */
export function parseHeadedUnits(rawText: string, kind: ProjectKind): { preface: string; units: TextUnit[] } {
  const text = normalizeNovelText(rawText)
  if (readBookExportText(text)) return { preface: '', units: parseTextUnits(text, kind) }
  const { prelude, units } = cutManuscript(text, kind)
  return { preface: normalizeImportedUnitContent(prelude), units: withoutRepeatedHeadings(units) }
}

/** The conflict that a text names as such. */
export function findLabelledConflict(content: string): string | undefined {
  return content
    .split('\n')
    .map((line) => CONFLICT_LINE.exec(stripImportedLinePrefix(line))?.[1])
    .find(Boolean)
}

/** Whether the outline's file names no volume. */
export const isUnnamedOutlineVolume = (title: string, kind: ProjectKind) => title === WORDS[kind].outlineVolume

export const isHeadlessOutlineTitle = (title: string, kind: ProjectKind) => title === WORDS[kind].wholeOutline

const firstSentence = (text: string) => collapseWhitespace(text).split(SENTENCE_MARK, 1)[0]!.trim().slice(0, 90)
const withoutMarks = (text: string) => text.split('\n').map(stripImportedLinePrefix).join('\n')

export function extractOutlineConflict(content: string, kind: ProjectKind): string {
  const labelled = findLabelledConflict(content)
  if (labelled) return labelled
  // A pasted outline keeps the line with the episode's number.
  const plain = withoutMarks(content)
  return firstSentence(withoutHeading(plain).trim() || cleanEpisodeTitleBody(plain)) || WORDS[kind].conflict
}

/** The conflict of an item under a new plot: one that was only read out of the old plot is read anew. */
export function conflictUnder(summary: string, held: Pick<OutlineItem, 'conflict' | 'summary'>, kind: ProjectKind) {
  // Earlier versions read the number and the marks of lists, too.
  const read = [extractOutlineConflict(held.summary, kind), firstSentence(held.summary)]
  const isRead = read.includes(held.conflict) || read.includes(withoutMarks(held.conflict))
  return isRead ? extractOutlineConflict(summary, kind) : held.conflict
}

/** Chapter 3 and 003 归航 head plots. 一、 and 1 head the parts of a proposal. */
function nameNumberedPlots(text: string, kind: ProjectKind): string {
  const [first] = kind === 'novel' ? findBareHeadings(text) : []
  return first && /^[\s#]*(?:chapter|0)/i.test(first.line) ? nameNumberedChapters(text) : text
}

interface OutlineVolumeText {
  title: string
  introduction: string
}

export interface Outline {
  /** What stands above the first of several volumes, and holds in all. */
  preface: string
  /** In their order, also those without a unit, which are still to be planned. */
  volumes: OutlineVolumeText[]
  units: OutlineUnit[]
}

/** 第3-5集：同居 among single episodes is told with the first of them. */
function withFirstNumber(title: string): string {
  const { number, last, unit = '', name } = readUnitTitle(title) ?? {}
  const range = `第${number}-${last}${unit}`
  return last ? `第${number}${unit}：${name ? `${name}（${range}）` : range}` : title
}

/** Ranges without 第, as in 1-5集：退婚 */
const BARE_RANGE = /^([^\S\n]*(?:#+[^\S\n]+)?(?:\*\*)?[【[]?)(?=\d+\s*[-–—~～至到]+\s*\d+\s*[章集回][：:\s】\]])/gm

interface Block extends OutlineVolumeText {
  type: Section['type']
  line: string
  units: TextUnit[]
}

/** The unit of which a list of high points tells again, such as 第4集：全场起立 below 四、付费点. */
function findTold(blocks: readonly Block[], title: string, kind: ProjectKind): TextUnit | undefined {
  const block = blocks.at(-1)
  const { number, last } = readUnitTitle(title) ?? {}
  if (!block || !number) return undefined
  // A volume that begins with another number than 1 goes on with the others.
  const goesOn = block.type === 'part' || (readUnitTitle(block.units[0]?.title ?? title)?.number ?? 1) > 1
  const before = goesOn ? blocks.flatMap(({ units }) => units) : block.units
  const told = before.findLast((unit) => {
    const other = readUnitTitle(unit.title)
    return other?.number === number && other.last === last
  })
  // Of two that follow each other both may be meant, and many novels begin anew.
  return block.type === 'part' || (kind === 'short-drama' && told !== before.at(-1)) ? told : undefined
}

/** Each line of such a list is told of the unit that it names, else of the one before. */
function tellAgain(blocks: readonly Block[], first: TextUnit, text: string, kind: ProjectKind): void {
  let unit = first
  for (const line of text.split('\n')) {
    unit = findTold(blocks, stripImportedLinePrefix(line), kind) ?? unit
    unit.content = joinTexts(unit.content, line)
  }
}

function readBlocks(sections: readonly Section[], kind: ProjectKind): Block[] {
  const blocks: Block[] = []
  const lastSingle = sections.findLastIndex(({ type, title }) => type === 'unit' && !readUnitTitle(title)?.last)
  for (const [at, { type, title, line, text }] of sections.entries()) {
    // What stands above the first unit, such as 前言, is no chapter.
    const isStart = type === 'start'
    const { opening, named } = isStart
      ? { opening: normalizeImportedUnitContent(text), named: [] }
      : cutAtNames(text, kind)
    const isPlanned = type === 'unit' && kind === 'short-drama' && at > lastSingle
    const block = blocks.at(-1)
    if (!block || type !== 'unit' || isPlanned) {
      const name = isStart ? WORDS[kind].outlineVolume : title.replace('：', isPlanned ? ' ' : '：')
      blocks.push({ type: isPlanned ? 'volume' : type, title: name, line, introduction: opening, units: named })
      continue
    }
    const told = findTold(blocks, title, kind)
    const { label = '', rest = '', name = '' } = readUnitTitle(stripImportedLinePrefix(line)) ?? {}
    // 第4集：全场起立 tells of it, while 第4集的戒指 is a sentence.
    const opens = rest.startsWith(name) ? label : ''
    if (told) tellAgain(blocks, told, opens + joinTexts(opening.includes(name) ? '' : name, opening), kind)
    else block.units.push({ title: kind === 'short-drama' ? withFirstNumber(title) : title, content: opening })
    block.units.push(...named)
  }
  return blocks
}

/** What holds no unit is told of the volume before it, or of the one that follows, unless it is a volume without a plan. */
function toVolumes(blocks: readonly Block[]): { preface: string; volumes: Block[] } {
  const areVolumes = blocks.filter(({ type, units }) => type === 'part' && units.length > 0).length > 1
  const volumes: Block[] = []
  let preface = ''
  let above = ''
  for (const [at, block] of blocks.entries()) {
    const { type, line, introduction, units } = block
    const { title, plot } = splitOuterLine(block.title)
    const next = blocks.slice(at + 1).find((one) => one.type === 'volume')
    const isPlanned = type === 'volume' && (!next || areCountedAlike(title, next.title))
    const isVolume = units.length > 0 ? type !== 'part' || areVolumes : isPlanned
    const told = joinTexts(isVolume ? plot : line.trim(), introduction)
    const same = volumes.find((one) => one.title === title)
    const held = isVolume ? same : volumes.at(-1)
    if (held) {
      held.introduction = joinTexts(held.introduction, above, told)
      held.units.push(...units)
    } else if (isVolume || units.length > 0) {
      if (volumes.length === 0) [preface, above] = [above, '']
      volumes.push({
        ...block,
        title: isVolume ? title : (blocks[0]?.title ?? ''),
        introduction: joinTexts(above, told),
      })
    } else {
      above = joinTexts(above, told)
      continue
    }
    above = ''
  }
  const [first] = volumes
  // A single line is the file's title.
  if (!first || (volumes.length > 1 && preface.includes('\n'))) return { preface, volumes }
  first.introduction = joinTexts(preface, first.introduction)
  return { preface: '', volumes }
}

/** Without the entries above the first plot that head one further down, as in a table of contents. */
function withoutEntries(text: string, kind: ProjectKind): string {
  const lines = text.split('\n')
  const keys = lines.map((line) => headingKey(line.trim()))
  const lastPlaces = new Map(keys.map((key, at) => [key, at]))
  const standsAgain = (at: number) => keys[at] !== '' && (lastPlaces.get(keys[at] ?? '') ?? 0) > at
  const isEntry = (at: number) => standsAgain(at) && (!lines[at + 1]?.trim() || standsAgain(at + 1))
  const headings = lines.flatMap((line, at) => (extractUnitHeading(line, kind) ? at : []))
  const end = headings.findIndex((at) => !isEntry(at))
  const last = end > 1 ? (headings[end - 1] ?? -1) : -1
  return lines.filter((_, at) => at > last || !standsAgain(at)).join('\n')
}

/** 1. 退婚 in a stage of twenty episodes is one of its beats. */
function fillsRange({ volumes, units }: Outline): boolean {
  const planned = volumes.flatMap(({ title }) => {
    const { start, end } = findUnitRange(title) ?? {}
    return start && end ? { size: end - start + 1, title } : []
  })
  const isFull = ({ size, title }: (typeof planned)[number]) =>
    units.filter(({ volumeTitle }) => volumeTitle === title).length >= size
  return planned.length === 0 || planned.some(isFull)
}

/** No volume only for a blank text. */
export function readOutline(rawText: string, kind: ProjectKind): Outline {
  const read = spreadTabbedRows(normalizeNovelText(rawText), kind).replace(BARE_RANGE, '$1第')
  const text = withoutEntries(withoutContentsTitles(read), kind).trim()
  if (!text) return { preface: '', volumes: [], units: [] }
  const sections = splitSections(text, kind, normalizeOutlineHeadingForImport, true)
  const hasUnits = sections.some(({ type }) => type === 'unit')
  if (!hasUnits) {
    const others = [
      spreadOutlineTables,
      withNumberedEpisodes,
      withoutRepeatedHeadingPrefix,
      nameListedPlots,
      nameNumberedPlots,
      spreadRangeTables,
    ]
    for (const nameUnits of others) {
      const named = nameUnits(text, kind)
      const read = named === text ? undefined : readOutline(named, kind)
      if (read && (nameUnits !== nameListedPlots || fillsRange(read))) return read
    }
  }
  // Volumes alone are still to be planned.
  if (!hasUnits && sections.filter(({ type }) => type === 'volume').length < 2) {
    const volumeTitle = WORDS[kind].outlineVolume
    const unit = { title: WORDS[kind].wholeOutline, content: text, conflict: extractOutlineConflict(text, kind) }
    return { preface: '', volumes: [{ title: volumeTitle, introduction: '' }], units: [{ ...unit, volumeTitle }] }
  }
  const { preface, volumes } = toVolumes(readBlocks(sections, kind))
  const units = volumes.flatMap(({ title: volumeTitle, units }) =>
    units.map(({ title, content }) => {
      const plot = content || title
      return { title, content: plot, conflict: extractOutlineConflict(plot, kind), volumeTitle }
    }),
  )
  return { preface, volumes: volumes.map(({ title, introduction }) => ({ title, introduction })), units }
}

export const parseOutlineUnits = (...outline: Parameters<typeof readOutline>): OutlineUnit[] =>
  readOutline(...outline).units
