// Cuts an outline into the volumes and items of a plan.

import { withoutHeading } from '@shared/chapters/heading'
import type { OutlineItem } from '@shared/outline/types'
import type { ProjectKind } from '@shared/projects/types'
import { cleanEpisodeTitleBody } from '@shared/text/episode-titles'
import { collapseWhitespace } from '@shared/text/plain-text'
import { findUnitRange, readUnitTitle } from '@shared/text/unit-titles'
import { extractUnitHeading, SENTENCE_MARK, stripImportedLinePrefix } from '../text/headings'
import { findBareHeadings, nameNumberedChapters } from './bare-headings'
import { withNumberedEpisodes, withoutRepeatedHeadingPrefix } from './heading-lines'
import { normalizeImportedUnitContent, normalizeNovelText } from './imported-text'
import { areCountedAlike, splitOuterLine } from './outer-lines'
import { nameListedPlots } from './outline-lists'
import { spreadOutlineTables, spreadRangeTables, spreadTabbedRows } from './outline-tables'
import {
  cutAtNames,
  headingKey,
  joinTexts,
  type Section,
  splitSections,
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
  /^[【[]?(?:(?:本[章集])?(?:(?:核心|主要)?冲突|主事件)|主线事件|conflict)(?:[】\]]\s*[：:]?|\s*[：:])\s*(.+)$/i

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
function findTold(blocks: readonly Block[], title: string, kind: ProjectKind, isInList = false): TextUnit | undefined {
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
  return block.type === 'part' || (kind === 'short-drama' && (isInList || told !== before.at(-1))) ? told : undefined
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
  let isInList = false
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
      isInList = false
      continue
    }
    const told = findTold(blocks, title, kind, isInList)
    isInList = told !== undefined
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
  const sections = splitSections(text, kind, true)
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
