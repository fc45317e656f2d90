// Cuts an outline into the volumes and items of a plan.

import { BOLD } from '@shared/ai/manuscript'
import { isHeading, withoutHeading } from '@shared/chapters/heading'
import type { OutlineItem } from '@shared/outline/types'
import type { ProjectKind } from '@shared/projects/types'
import { cleanEpisodeTitleBody } from '@shared/text/episode-titles'
import { collapseWhitespace } from '@shared/text/plain-text'
import { UNIT_NUMBER_TOKEN_PATTERN as NUMBER } from '@shared/text/unit-numbers'
import { findUnitRange, readUnitTitle, UNIT_CHARACTERS } from '@shared/text/unit-titles'
import { extractUnitHeading, SENTENCE_MARK, stripImportedLinePrefix } from '../text/headings'
import { findBareHeadings, nameNumberedChapters } from './bare-headings'
import { withNumberedEpisodes, withoutRepeatedHeadingPrefix } from './heading-lines'
import { normalizeImportedUnitContent, normalizeNovelText } from './imported-text'
import { formOf } from './outer-lines'
import { nameListedPlots } from './outline-lists'
import { spreadOutlineTables, spreadRangeTables, spreadTabbedRows } from './outline-tables'
import {
  cutAtNames,
  headingKey,
  joinTexts,
  type Section,
  splitPlan,
  type TextUnit,
  withoutContentsTitles,
} from './sections'

interface OutlineUnit extends TextUnit {
  conflict: string
  volumeTitle: string
}

const WORDS = {
  novel: { wholeOutline: '第1章：导入大纲', outlineVolume: '导入章节大纲', conflict: '待补充核心冲突' },
  'short-drama': { wholeOutline: '第1集：导入集纲', outlineVolume: '导入分集集纲', conflict: '待补充本集主事件' },
} satisfies Record<ProjectKind, unknown>

const CONFLICT_LINE =
  /^[【[]?(?:(?:本[章集])?(?:(?:核心|主要)?冲突(?:点|[/／与和]转折)?|主事件)|主线事件|conflict)(?:[】\]]\s*[：:]?|\s*[：:])\s*(.+)$/i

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
  // A pasted outline keeps the line with the episode's number, and what stands above several.
  const lines = withoutMarks(content).split('\n')
  const plain = lines.slice(formOf(lines[0]) ? Math.max(0, lines.findIndex(isHeading)) : 0).join('\n')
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

/** 【第1集】退婚 and 【第1集：退婚】 */
const BRACKETED = new RegExp(`^((?:[^\\S\\n]|[#*-]){0,20})【(第\\s*${NUMBER}\\s*${UNIT_CHARACTERS}[^】\\n]*)】`, 'gm')

/** 《灯船》分章大纲 at the head of a file tells nothing of the plot. */
const PLAN_TITLE = /^(?!.*[。；;：:、])(?:[\s#*]*《[^《》]+》\**|.{0,30}[大细集章提]纲.{0,12})(?:\n|$)/

interface Block extends OutlineVolumeText {
  line: string
  units: TextUnit[]
}

function readBlocks(sections: readonly Section[], kind: ProjectKind): Block[] {
  const blocks: Block[] = []
  const lastSingle = sections.findLastIndex(({ type, title }) => type === 'unit' && !readUnitTitle(title)?.last)
  for (const [at, { type, title, line, text }] of sections.entries()) {
    // What stands above the first unit, such as 前言, is no chapter.
    const isStart = type === 'start'
    const { opening, named } = isStart
      ? { opening: normalizeImportedUnitContent(text).replace(PLAN_TITLE, '').trim(), named: [] }
      : cutAtNames(text, kind)
    const isPlanned = type === 'unit' && kind === 'short-drama' && at > lastSingle
    const block = blocks.at(-1)
    if (!block || type === 'volume' || isPlanned) {
      const name = isStart ? WORDS[kind].outlineVolume : title.replace('：', isPlanned ? ' ' : '：')
      blocks.push({ title: name, line, introduction: opening, units: named })
    } else block.units.push({ title: kind === 'novel' ? title : withFirstNumber(title), content: opening }, ...named)
  }
  return blocks
}

/** 第二阶段：她当众摘下戒指。 tells the plot on the same line. */
const NAME_AND_PLOT = /^([^：:。！？!?；;，,]{2,30})[：:]\s*((?:\p{ASCII}*\P{ASCII}){16}.*|.*[。！？!?；;，,].*)$/u

/** The title of such a line, and what it tells besides. */
function splitVolumeLine(line: string): { title: string; plot: string } {
  const text = line.replace(/^【([^【】]*)】$/, '$1')
  // 第三卷：长明（第11-15章，待细化） is a name.
  const isTold = NAME_AND_PLOT.test(text.replace(/[（(][^（）()]*[）)]$/, ''))
  const [, title = text, plot = ''] = (isTold && NAME_AND_PLOT.exec(text)) || []
  return { title, plot }
}

/** A heading without units is a volume that is still to be planned, or stands above the next one: 第一部 above 第一卷. */
function toVolumes(blocks: readonly Block[], notes: string): { preface: string; volumes: Block[] } {
  const volumes: Block[] = []
  let preface = ''
  let above = ''
  for (const [at, block] of blocks.entries()) {
    const { line, introduction, units } = block
    const { title, plot } = splitVolumeLine(block.title)
    const form = formOf(title)
    if (units.length === 0 && (at === 0 || !form || form !== formOf(blocks[at + 1]?.title ?? title))) {
      above = joinTexts(above, line.trim(), introduction)
      continue
    }
    if (volumes.length === 0) [preface, above] = [above, '']
    const told = joinTexts(above, plot, introduction)
    const held = volumes.find((one) => one.title === title)
    if (held) {
      held.introduction = joinTexts(held.introduction, told)
      held.units.push(...units)
    } else volumes.push({ title, line, introduction: told, units })
    above = ''
  }
  const [first] = volumes
  const ofAll = joinTexts(preface, above, notes)
  // A single line is the file's title.
  if (!first || (volumes.length > 1 && ofAll.includes('\n'))) return { preface: ofAll, volumes }
  first.introduction = joinTexts(preface, first.introduction, above, notes)
  return { preface: '', volumes }
}

/** Without the entries above the first plot that head one further down, as in a table of contents. */
function withoutEntries(text: string, kind: ProjectKind): string {
  const lines = text.split('\n')
  const keys = lines.map((line) => headingKey(stripImportedLinePrefix(line).trim()))
  const lastPlaces = new Map(keys.map((key, at) => [key, at]))
  const standsAgain = (at: number) => keys[at] !== '' && (lastPlaces.get(keys[at] ?? '') ?? 0) > at
  const headings = lines.flatMap((line, at) => (extractUnitHeading(line, kind) ? at : []))
  const below = (at: number) => lines.findIndex((line, place) => place > at && line.trim() !== '')
  const isLast = (place: number) => keys[headings[place + 1] ?? -1] === keys[headings[0] ?? 0]
  const end = headings.findIndex((at, place) => !standsAgain(at) || !(standsAgain(below(at)) || isLast(place)))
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
  const read = spreadTabbedRows(normalizeNovelText(rawText), kind)
    .replace(BARE_RANGE, '$1第')
    .replace(BRACKETED, '$1$2 ')
  const text = withoutEntries(withoutContentsTitles(read), kind).trim()
  if (!text) return { preface: '', volumes: [], units: [] }
  const { sections, notes } = splitPlan(text, kind)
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
  // A chat sets **本卷主线：** in bold. Marks of lists and headings stay: - 第5章回收：戒指 is no chapter.
  const plain = sections.map((section) => ({ ...section, text: section.text.replace(BOLD, '$1') }))
  const ofAll = normalizeImportedUnitContent(notes.replace(BOLD, '$1'))
  const { preface, volumes } = toVolumes(readBlocks(plain, kind), ofAll)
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
