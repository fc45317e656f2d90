// Cuts a manuscript into chapters or episodes, and an outline into its items.
import type { ProjectKind } from '@shared/projects/types'
import { collapseWhitespace } from '@shared/text/plain-text'
import { readBookExportText } from './book-text'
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
}

export interface OutlineUnit extends TextUnit {
  conflict: string
  volumeTitle: string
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
function findLinesBeforeHeadings(lines: readonly string[], kind: ProjectKind): boolean[] {
  let headingFollows = false
  const marks = lines.toReversed().map((line) => {
    const mark = headingFollows
    if (!line.trim()) return mark
    const volume = classifyVolumeHeading(line, kind)
    headingFollows = volume === 'markdown' ? mark : volume === 'named' || !!extractUnitHeading(line, kind)
    return mark
  })
  return marks.reverse()
}

function splitSections(text: string, kind: ProjectKind, headingOf: HeadingRule): Section[] {
  const lines = text.split('\n').map((line) => (IMPORT_SEPARATOR_PATTERN.test(line) ? '' : line))
  const beforeHeading = findLinesBeforeHeadings(lines, kind)
  let open: Section = { type: 'start', title: '', lines: [] }
  const sections = [open]
  let hasUnit = false
  for (const [index, line] of lines.entries()) {
    const volume = classifyVolumeHeading(line, kind)
    const heading = headingOf(line, kind)
    if (volume === 'named' || (volume && (!hasUnit || beforeHeading[index]))) {
      open = { type: 'volume', title: collapseWhitespace(stripImportedLinePrefix(line)), lines: [] }
    } else if (heading) {
      open = { type: 'unit', title: heading.title, lines: [heading.inlineContent] }
      hasUnit = true
    } else {
      open.lines.push(line)
      continue
    }
    sections.push(open)
  }
  return sections
}

function buildPreludeUnit(lines: readonly string[], kind: ProjectKind): TextUnit {
  const kept = lines.map((line) => line.trim()).filter((line) => line && !/^#\s/.test(line))
  const [first = '', ...others] = kept
  return isPreludeHeading(first)
    ? { title: stripImportedLinePrefix(first), content: others.join('\n') }
    : { title: WORDS[kind].prelude, content: kept.join('\n') }
}

const joinTexts = (...texts: string[]) => texts.filter(Boolean).join('\n')

function cutAtHeadings(text: string, kind: ProjectKind): TextUnit[] {
  const sections = splitSections(text, kind, extractUnitHeading)
  const firstUnit = sections.findIndex(({ type }) => type === 'unit')
  if (firstUnit < 0) return []
  const preludeLines = sections.slice(0, firstUnit).flatMap(({ lines }) => lines)
  const units = [buildPreludeUnit(preludeLines, kind)]
  // What stands under a volume's heading opens the next unit, or ends the last one.
  let carried = ''
  for (const { type, title, lines } of sections.slice(firstUnit)) {
    const content = joinTexts(carried, normalizeImportedUnitContent(lines))
    carried = type === 'volume' ? content : ''
    if (type === 'unit') units.push({ title, content })
  }
  const last = units.at(-1)
  if (last) last.content = joinTexts(last.content, carried)
  return units.filter(({ content }) => content)
}

/** No unit only for a blank text. */
export function parseTextUnits(rawText: string, kind: ProjectKind): TextUnit[] {
  const normalized = normalizeNovelText(rawText)
  const { chapters, rest } = readBookExportText(normalized) ?? { chapters: [], rest: normalized }
  if (!rest) return chapters
  const units = cutAtHeadings(rest, kind)
  if (units.length > 0) return [...chapters, ...units]
  return [...chapters, { title: WORDS[kind].wholeText, content: normalizeImportedUnitContent(rest.split('\n')) }]
}

export function extractOutlineConflict(content: string, kind: ProjectKind): string {
  for (const line of content.split('\n')) {
    const labelled = CONFLICT_LINE.exec(line.trim())?.[1]
    if (labelled) return labelled
  }
  const [firstSentence = ''] = collapseWhitespace(content).split(SENTENCE_MARK, 1)
  return firstSentence.trim().slice(0, 90) || WORDS[kind].conflict
}

/** No unit only for a blank text. */
export function parseOutlineUnits(rawText: string, kind: ProjectKind): OutlineUnit[] {
  const text = normalizeNovelText(rawText)
  if (!text) return []
  const unitOf = (title: string, content: string, volumeTitle: string): OutlineUnit => ({
    title,
    content,
    conflict: extractOutlineConflict(content, kind),
    volumeTitle,
  })
  const units: OutlineUnit[] = []
  let volumeTitle = WORDS[kind].outlineVolume
  for (const { type, title, lines } of splitSections(text, kind, normalizeOutlineHeadingForImport)) {
    if (type === 'volume') volumeTitle = title
    if (type === 'unit') units.push(unitOf(title, normalizeImportedUnitContent(lines) || title, volumeTitle))
  }
  return units.length > 0 ? units : [unitOf(WORDS[kind].wholeOutline, text, WORDS[kind].outlineVolume)]
}
