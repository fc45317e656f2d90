// Cuts a manuscript into chapters or episodes, and an outline into its items.

import type { ProjectKind } from '@shared/projects/types'
import { collapseWhitespace } from '@shared/text/plain-text'
import { readBookExportText } from './book-text'
import { separateVolumesFromUnits, withoutRepeatedHeadingPrefix } from './heading-lines'
import {
  classifyVolumeHeading,
  extractUnitHeading,
  IMPORT_SEPARATORS,
  isPreludeHeading,
  normalizeOutlineHeadingForImport,
  POSSIBLE_HEADINGS,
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

/** A heading with the text under it. The first section of a text has no heading. */
interface Section {
  type: 'start' | 'volume' | 'unit'
  title: string
  text: string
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

function splitSections(rawText: string, kind: ProjectKind, headingOf: HeadingRule): Section[] {
  const text = separateVolumesFromUnits(rawText.replace(IMPORT_SEPARATORS, ''), kind)
  const sections: Section[] = []
  let end = text.length
  let nextHeading = -1
  // From the last to the first: a doubtful volume counts only where the next line with text is a heading.
  for (const { 0: line, index } of [...text.matchAll(POSSIBLE_HEADINGS)].reverse()) {
    const textStart = index + line.length + 1
    const isBeforeHeading = nextHeading >= 0 && !text.slice(textStart, nextHeading).trim()
    const volume = classifyVolumeHeading(line, kind)
    const isVolume = volume === 'named' || (volume === 'doubtful' && isBeforeHeading)
    const heading = headingOf(line, kind)
    const own = text.slice(textStart, end)
    if (isVolume) {
      sections.push({ type: 'volume', title: collapseWhitespace(stripImportedLinePrefix(line)), text: own })
    } else if (heading) {
      sections.push({ type: 'unit', title: heading.title, text: `${heading.inlineContent}\n${own}` })
    }
    if (isVolume || heading) end = index
    nextHeading = isVolume || (heading && !volume) ? index : -1
  }
  return [{ type: 'start', title: '', text: text.slice(0, end) }, ...sections.reverse()]
}

function buildPreludeUnits(prelude: string, kind: ProjectKind): TextUnit[] {
  const kept = prelude
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean)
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
  prelude: string
  /** None when the text has no heading. */
  units: TextUnit[]
  volumeTitles: string[]
}

function cutAtHeadings(text: string, kind: ProjectKind): CutText {
  const sections = splitSections(text, kind, extractUnitHeading)
  const firstUnit = sections.findIndex(({ type }) => type === 'unit')
  if (firstUnit < 0) return { prelude: '', units: [], volumeTitles: [] }
  const units: TextUnit[] = []
  // What stands under a volume's heading opens the next unit, or ends the last one.
  let carried = ''
  for (const { type, title, text: own } of sections.slice(firstUnit)) {
    const content = joinTexts(carried, normalizeImportedUnitContent(own))
    carried = type === 'volume' ? content : ''
    if (type === 'unit') units.push({ title, content })
  }
  const last = units.at(-1)
  if (last) last.content = joinTexts(last.content, carried)
  const prelude = sections.slice(0, firstUnit).map((section) => section.text)
  const volumeTitles = sections.filter(({ type }) => type === 'volume').map(({ title }) => title)
  return { prelude: prelude.join(''), units, volumeTitles }
}

function cutManuscript(text: string, kind: ProjectKind): CutText {
  const cut = cutAtHeadings(text, kind)
  return cut.units.length > 0 ? cut : cutAtHeadings(withoutRepeatedHeadingPrefix(text, kind), kind)
}

export interface Manuscript {
  /** None only for a blank text. */
  units: TextUnit[]
  /** Of the volumes, whose headings are in no unit. */
  volumeTitles: string[]
}

export function readManuscript(rawText: string, kind: ProjectKind): Manuscript {
  const normalized = normalizeNovelText(rawText)
  const exported = readBookExportText(normalized) ?? { chapters: [], volumeTitles: [], rest: normalized }
  const { chapters, rest } = exported
  if (!rest) return { units: chapters, volumeTitles: exported.volumeTitles }
  const cut = cutManuscript(rest, kind)
  const wholeText = {
    title: WORDS[kind].wholeText,
    content: normalizeImportedUnitContent(rest),
    isHeadless: true as const,
  }
  const units =
    cut.units.length > 0
      ? withoutRepeatedHeadings([...buildPreludeUnits(cut.prelude, kind), ...cut.units])
      : [wholeText]
  return {
    units: [...chapters, ...units],
    volumeTitles: [...new Set([...exported.volumeTitles, ...cut.volumeTitles])],
  }
}

export const parseTextUnits = (rawText: string, kind: ProjectKind): TextUnit[] => readManuscript(rawText, kind).units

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
  for (const { type, title, text: own } of sections) {
    const content = normalizeImportedUnitContent(own)
    if (type === 'volume') volumeTitle = title
    if (type === 'unit') add(title, content || title)
    introduction = type === 'unit' ? '' : joinTexts(introduction, content)
  }
  const last = units.at(-1)
  if (last) last.content = joinTexts(last.content, introduction)
  return units
}
