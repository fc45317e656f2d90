// Cuts the text of a reference work into the ranges of which plot nodes are made.

import type { ProjectKind } from '@shared/projects/types'
import { extractUnitHeading } from '@shared/text/headings'
import { withoutWhitespace } from '@shared/text/plain-text'
import { readUnitTitle } from '@shared/text/unit-titles'
import { parseHeadedUnits } from '@shared/transfer/units'
import { isOneOf } from '@shared/values'

import { isScriptKind, REFERENCE_WORK_KINDS, type ReferenceWorkKind } from './contract'
import { EPISODE_HEADINGS, parseEpisodeHeading } from './episode-outline'
import {
  PLOT_NODE_SOURCE_TEXT_CHAR_CAP as CAP,
  capPlotSource,
  formatUnitRange,
  PLOT_GROUP_SIZES,
  type PlotGranularity,
} from './plot-nodes'
import { hasScreenplayMarkers, inferReferenceRoute, LONGEST_SHORT, SURELY_SHORT } from './route'

/** What a reference asset says of its text; either may be empty. */
export interface ReferenceForm {
  sourceForm: string
  workKind: string
}

interface PlotUnit {
  title: string
  /** With its heading. */
  text: string
}

interface PlotText {
  /** In reading order. None for a blank text. */
  units: PlotUnit[]
  /** One word for all units. */
  unitLabel: string
  hasBoundaries: boolean
}

/** The text of one plot node. */
export interface PlotChapterGroup {
  /** Among the groups of its granularity, from 0. */
  index: number
  label: string
  /** The first and last unit, from 1. */
  startChapter: number
  endChapter: number
  granularity: PlotGranularity
  groupSize: number
  unitLabel: string
  chapterTitles: string[]
  /** Capped, with a note that says so. */
  text: string
}

const WHOLE_TEXT = '全文片段'
const MAX_TITLE_LENGTH = 48
const cut = (text: string, cap: number) =>
  capPlotSource(
    text,
    `本情节节点原文过长，已截取前 ${cap.toLocaleString('zh-CN')} 字，请只根据已提供内容拆情节，缺失处写“原文未明确”。`,
    cap,
  )

export function isScreenplayReferenceAsset({ sourceForm, workKind }: ReferenceForm, text: string): boolean {
  if (sourceForm || workKind) return sourceForm === 'screenplay' || isScriptKind(workKind)
  return hasScreenplayMarkers(text)
}

/** "auto" where the length alone does not tell. */
export function resolveRequestedWorkKind(form: ReferenceForm, text = ''): ReferenceWorkKind | 'auto' {
  if (isOneOf(form.workKind, REFERENCE_WORK_KINDS)) return form.workKind
  if (isScreenplayReferenceAsset(form, text)) return 'short-drama'
  const { length } = withoutWhitespace(text)
  if (length > LONGEST_SHORT) return 'novel-long'
  return length > 0 && length < SURELY_SHORT ? 'novel-short' : 'auto'
}

/** What the documents are marked with. It takes the whole text: by itself, a chapter of a long novel is a short one. */
export function resolvePlotWorkKind(form: ReferenceForm, text: string): ReferenceWorkKind {
  return inferReferenceRoute({ sourceText: text, requestedWorkKind: resolveRequestedWorkKind(form, text) }).workKind
}

/** EP01 and 【第1集】 open no unit in a manuscript, so such a line gets one above it that does. */
function withKnownHeading(line: string): string {
  const isKnown = line.trimStart().startsWith('第') || extractUnitHeading(line, 'short-drama')
  const title = !isKnown && parseEpisodeHeading(line)?.title
  return title ? `${title}\n${line}` : line
}

export function splitReferenceTextForPlotGroups(text: string, form: ReferenceForm): PlotText {
  const hasEpisodes = isScreenplayReferenceAsset(form, text) || text.search(EPISODE_HEADINGS) >= 0
  const kind: ProjectKind = hasEpisodes ? 'short-drama' : 'novel'
  const readable = hasEpisodes ? text.replace(EPISODE_HEADINGS, withKnownHeading) : text
  const { preface, units: headed } = parseHeadedUnits(readable, kind)
  // Nothing is ordered for a title without a text.
  const units = headed.filter(({ content }) => content)
  const [first] = units
  if (!first) {
    const whole = text.trim()
    return {
      units: whole ? [{ title: WHOLE_TEXT, text: whole }] : [],
      unitLabel: hasEpisodes ? '集' : '章',
      hasBoundaries: false,
    }
  }
  return {
    units: units.map(({ title, content }, index) => ({
      title: title.slice(0, MAX_TITLE_LENGTH),
      text: [index === 0 && preface, title, content].filter(Boolean).join('\n'),
    })),
    unitLabel: readUnitTitle(first.title)?.unit === '集' ? '集' : '章',
    hasBoundaries: true,
  }
}

/**
 * What a node of ten is made of. Where their text is too long, the last of them are told by their own nodes: nothing is
 * to end in the middle of the ten.
 */
export function textOfGroup(
  group: PlotChapterGroup,
  singles: readonly PlotChapterGroup[],
  nodeOf: (single: PlotChapterGroup) => string | undefined,
  cap = CAP,
): string {
  const members = singles.slice(group.startChapter - 1, group.endChapter)
  if (group.text.length <= cap || members.length < 2) return group.text
  function withWhole(count: number): string {
    const told = members.map((single, at) => {
      const node = at < count ? undefined : nodeOf(single)
      return node ? `${single.label}（只有情节概要）\n${node}` : single.text
    })
    return told.join('\n\n')
  }
  const counts = members.map((_, at) => members.length - 1 - at)
  return counts.map(withWhole).find((text) => text.length <= cap) ?? cut(withWhole(0), cap)
}

export function buildPlotChapterGroups(
  { units, unitLabel, hasBoundaries }: PlotText,
  granularity: PlotGranularity,
  cap = CAP,
): PlotChapterGroup[] {
  const groupSize = PLOT_GROUP_SIZES[granularity]
  return Array.from({ length: Math.ceil(units.length / groupSize) }, (_, index) => {
    const start = index * groupSize
    const members = units.slice(start, start + groupSize)
    const startChapter = start + 1
    const endChapter = start + members.length
    return {
      index,
      label: hasBoundaries ? formatUnitRange(startChapter, endChapter, unitLabel) : WHOLE_TEXT,
      startChapter,
      endChapter,
      granularity,
      groupSize,
      unitLabel,
      chapterTitles: members.map(({ title }) => title).filter(Boolean),
      text: cut(members.map(({ text }) => text).join('\n\n'), cap),
    }
  })
}
