// Cuts a manuscript into chapters or episodes.

import type { ProjectKind } from '@shared/projects/types'
import {
  endsUnit,
  extractUnitHeading,
  isBareUnitNumber,
  isForewordHeading,
  isNamedUnitHeading,
  isPreludeHeading,
  stripImportedLinePrefix,
} from '../text/headings'
import { findBareHeadings, nameNumberedChapters } from './bare-headings'
import { readBookExportText } from './book-text'
import { HEADING_READINGS, withNumberedEpisodes, withoutRepeatedHeadingPrefix } from './heading-lines'
import { normalizeImportedUnitContent, normalizeNovelText } from './imported-text'
import { spreadManuscriptTables } from './outline-tables'
import { cutAtNames, headingKey, joinTexts, splitSections, type TextUnit, withoutContentsTitles } from './sections'
import { isTitlePage } from './title-page'

const WORDS = {
  novel: { wholeText: '第1章：导入正文', prelude: '序章：导入前置正文' },
  'short-drama': { wholeText: '第1集：导入正文', prelude: '第1集：导入前置正文' },
} satisfies Record<ProjectKind, unknown>

function buildPreludeUnits(prelude: string, kind: ProjectKind, fileName?: string): TextUnit[] {
  const { opening, named } = cutAtNames(prelude, kind)
  if (isTitlePage(opening, fileName)) return named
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

function cutAtHeadings(text: string, kind: ProjectKind): CutText {
  const sections = splitSections(text, kind)
  const firstUnit = sections.findIndex(({ type }) => type === 'unit')
  if (firstUnit < 0) return { prelude: '', units: [] }
  const before = sections.slice(0, firstUnit)
  const units: TextUnit[] = []
  let volumeTitle = before.findLast(({ type }) => type === 'volume')?.title
  // What stands under a volume's heading opens the next unit, or ends the last one, there with the heading.
  let carried: string[] = []
  for (const { type, title, text: own } of sections.slice(firstUnit)) {
    const { opening, named } = cutAtNames(own, kind)
    if (type === 'volume') {
      volumeTitle = title
      carried.push(title, opening)
    }
    const before = units.at(-1)
    const isEnd = type === 'unit' && !opening && before && endsUnit(title, before.title)
    if (isEnd) before.content = joinTexts(before.content, title.replace('：', ' '))
    for (const unit of type === 'unit' && !isEnd ? [{ title, content: opening }, ...named] : named) {
      units.push({ ...unit, content: joinTexts(...carried.toSpliced(-2, 1), unit.content), volumeTitle })
      carried = []
    }
  }
  const last = units.at(-1)
  if (last) last.content = joinTexts(last.content, ...carried)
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

/** A chapter that was saved alone may have its title only there: 第12章 考试.txt. Any other name counts that heads the text. */
function titleOfFile(fileName: string, kind: ProjectKind, heading = ''): string | undefined {
  const name = fileName.replace(/\.[a-z\d]{1,8}$/i, '').trim()
  if (isNamedUnitHeading(name) || (kind === 'novel' && name === heading)) return name
  return extractUnitHeading(name, kind)?.title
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
    const [heading, ...text] = content.split('\n')
    const title = chapters.length === 0 && titleOfFile(fileName, kind, heading)
    if (title) return { units: [{ title, content: title === heading ? text.join('\n').trim() : content }] }
    return { units: [...chapters, { title: WORDS[kind].wholeText, content, isHeadless: true }] }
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
