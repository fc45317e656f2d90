// Cuts a manuscript into chapters or episodes, and an outline into its items.

import type { ProjectKind } from '@shared/projects/types'
import { collapseWhitespace } from '@shared/text/plain-text'
import { readBookExportText } from './book-text'
import { separateVolumeFromUnit, withoutRepeatedHeadingPrefix } from './heading-lines'
import {
  classifyVolumeHeading,
  extractUnitHeading,
  IMPORT_SEPARATOR_PATTERN,
  isPreludeHeading,
  normalizeOutlineHeadingForImport,
  SENTENCE_MARK,
  stripImportedLinePrefix,
  type UnitHeading,
} from './headings'
import { normalizeImportedUnitContent, normalizeNovelText } from './imported-text'

export interface TextUnit {
  title: string
  content: string
  /** The text had no heading at all: the title is the importer's, and says nothing of which unit this is. */
  isHeadless?: true
}

export interface OutlineUnit extends TextUnit {
  conflict: string
  volumeTitle: string
  /** What stands between the unit before, or the volume's heading, and this unit's heading. */
  introduction: string
}

/** A heading with the lines under it. The first section of a text has no heading. */
interface Section {
  type: 'start' | 'volume' | 'unit'
  title: string
  lines: string[]
}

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

const CONFLICT_LINE = /^(?:核心冲突|冲突|本集主事件|主事件|本章主事件|主线事件|conflict)\s*[：:]\s*(.+)$/i

/** For each line, whether the next line with text opens a unit or a volume. */
function findLinesBeforeHeadings(lines: readonly string[], kind: ProjectKind, headingOf: HeadingRule): boolean[] {
  let headingFollows = false
  const marks = lines.toReversed().map((line) => {
    const mark = headingFollows
    if (!line.trim()) return mark
    const volume = classifyVolumeHeading(line, kind)
    headingFollows = volume === 'doubtful' ? mark : volume === 'named' || !!headingOf(line, kind)
    return mark
  })
  return marks.reverse()
}

function splitSections(text: string, kind: ProjectKind, headingOf: HeadingRule): Section[] {
  const lines = text
    .split('\n')
    .flatMap((line) => (IMPORT_SEPARATOR_PATTERN.test(line) ? '' : separateVolumeFromUnit(line, kind)))
  const beforeHeading = findLinesBeforeHeadings(lines, kind, headingOf)
  let open: Section = { type: 'start', title: '', lines: [] }
  const sections = [open]
  for (const [index, line] of lines.entries()) {
    const volume = classifyVolumeHeading(line, kind)
    const heading = headingOf(line, kind)
    if (volume === 'named' || (volume && beforeHeading[index])) {
      open = { type: 'volume', title: collapseWhitespace(stripImportedLinePrefix(line)), lines: [] }
    } else if (heading) {
      open = { type: 'unit', title: heading.title, lines: [heading.inlineContent] }
    } else {
      open.lines.push(line)
      continue
    }
    sections.push(open)
  }
  return sections
}

function buildPreludeUnits(lines: readonly string[], kind: ProjectKind): TextUnit[] {
  const kept = lines.map((line) => line.trim()).filter(Boolean)
  const start = /^#\s/.test(kept[0] ?? '') && !isPreludeHeading(kept[0] ?? '') ? 1 : 0
  const first = kept[start]
  // A Markdown file's title alone makes no chapter.
  if (!first) return []
  return isPreludeHeading(first)
    ? [{ title: stripImportedLinePrefix(first), content: kept.toSpliced(start, 1).join('\n') }]
    : [{ title: WORDS[kind].prelude, content: kept.join('\n') }]
}

/** Without the leader and page number that a table of contents adds. */
const headingKey = (title: string) => title.replace(/[\s.·…]+\d{1,5}$/, '').replace(/[\s：]/g, '')

/** A heading without a body goes only where it stands again, as in a table of contents. */
function withoutRepeatedHeadings(units: readonly TextUnit[]): TextUnit[] {
  const keysOf = ({ title }: TextUnit) => [headingKey(title), title.split('：', 1)[0] ?? '']
  const standing = new Set(units.filter(({ content }) => content).flatMap(keysOf))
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
  prelude: string[]
  /** None when the text has no heading. */
  units: TextUnit[]
}

function cutAtHeadings(text: string, kind: ProjectKind): CutText {
  const sections = splitSections(text, kind, extractUnitHeading)
  const firstUnit = sections.findIndex(({ type }) => type === 'unit')
  if (firstUnit < 0) return { prelude: [], units: [] }
  const units: TextUnit[] = []
  // What stands under a volume's heading opens the next unit, or ends the last one.
  let carried = ''
  for (const { type, title, lines } of sections.slice(firstUnit)) {
    const content = joinTexts(carried, normalizeImportedUnitContent(lines))
    carried = type === 'volume' ? content : ''
    if (type === 'unit') units.push({ title, content })
  }
  const last = units.at(-1)
  if (last) last.content = joinTexts(last.content, carried)
  return { prelude: sections.slice(0, firstUnit).flatMap(({ lines }) => lines), units }
}

function cutManuscript(text: string, kind: ProjectKind): CutText {
  const cut = cutAtHeadings(text, kind)
  return cut.units.length > 0 ? cut : cutAtHeadings(withoutRepeatedHeadingPrefix(text, kind), kind)
}

/** No unit only for a blank text. */
export function parseTextUnits(rawText: string, kind: ProjectKind): TextUnit[] {
  const normalized = normalizeNovelText(rawText)
  const { chapters, rest } = readBookExportText(normalized) ?? { chapters: [], rest: normalized }
  if (!rest) return chapters
  const { prelude, units } = cutManuscript(rest, kind)
  if (units.length > 0) {
    return [...chapters, ...withoutRepeatedHeadings([...buildPreludeUnits(prelude, kind), ...units])]
  }
  const content = normalizeImportedUnitContent(rest.split('\n'))
  return [...chapters, { title: WORDS[kind].wholeText, content, isHeadless: true }]
}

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
    .map((line) => CONFLICT_LINE.exec(line.trim())?.[1])
    .find(Boolean)
}

export const isHeadlessOutlineTitle = (title: string, kind: ProjectKind) => title === WORDS[kind].wholeOutline

export function extractOutlineConflict(content: string, kind: ProjectKind): string {
  const labelled = findLabelledConflict(content)
  if (labelled) return labelled
  const [firstSentence = ''] = collapseWhitespace(content).split(SENTENCE_MARK, 1)
  return firstSentence.trim().slice(0, 90) || WORDS[kind].conflict
}

/** No unit only for a blank text. */
export function parseOutlineUnits(rawText: string, kind: ProjectKind): OutlineUnit[] {
  const text = normalizeNovelText(rawText)
  if (!text) return []
  const units: OutlineUnit[] = []
  let volumeTitle = WORDS[kind].outlineVolume
  let introduction = ''
  const add = (title: string, content: string) =>
    units.push({ title, content, conflict: extractOutlineConflict(content, kind), volumeTitle, introduction })

  const sections = splitSections(text, kind, normalizeOutlineHeadingForImport)
  if (!sections.some(({ type }) => type === 'unit')) {
    add(WORDS[kind].wholeOutline, text)
    return units
  }
  for (const { type, title, lines } of sections) {
    const content = normalizeImportedUnitContent(lines)
    if (type === 'volume') volumeTitle = title
    if (type === 'unit') add(title, content || title)
    introduction = type === 'unit' ? '' : joinTexts(introduction, content)
  }
  const last = units.at(-1)
  if (last) last.content = joinTexts(last.content, introduction)
  return units
}
