// Readers of a unit's text. None fails on text that it does not recognise.
import { escapeRegExp } from '@shared/text/search'
import { BOLD, linePattern } from '../batch-reading'
import type { ProductionTextBlock, ScriptSplitProductionUnit } from './types'

const NUMBER = String.raw`(\d+(?:\.\d+)?)`
/** The line that opens a section: 【分镜】, also in bold print or as a heading. */
export const bracketLine = (label: string) => linePattern(`(?:#{1,6} )?${BOLD}【${label}】 ${BOLD}$`)
const BRACKET_LINE = bracketLine('([^】\\n]*)')
const BOLD_LABEL_LINE = linePattern(String.raw`(?:-\x20)?\*{1,2}[^*\n]{1,80}\*{1,2} [：:]`)

/** A line with nothing else before the figure, or a heading: （第1段｜约12秒）. */
const HEADING_OR_ALONE = String.raw`^(?:#.*[^\w\u4e00-\u9fff]|[（(] 第.*[｜|]|[^\w\u4e00-\u9fff\n]*)`
/** 通话时长：30秒 is read from a telephone in the story. */
const LENGTH_LABEL = String.raw`(?<![\w\u4e00-\u9fff：:])(?:本段|片段|单元|镜头|视频|目标|参考|总)*(?:时长|秒数)\*{0,2}`

const DURATION_PHRASES = [
  String.raw`seedance_target_duration_seconds\*{0,2} [：:]\*{0,2} ${NUMBER}`,
  String.raw`预计 (?:总 )?时长\*{0,2} (?:[：:]\*{0,2} )?(?:约 )?${NUMBER} 秒`,
  String.raw`建议时长\*{0,2} [：:]\*{0,2} (?:约 )?${NUMBER} 秒`,
  String.raw`${LENGTH_LABEL} [：:|]\*{0,2} (?:约 )?${NUMBER} 秒`,
  String.raw`${HEADING_OR_ALONE}(?:预计|约) (?:总 )?(?:约 )?${NUMBER} 秒(?=[^\w\u4e00-\u9fff]*$)`,
].map((source) => new RegExp(source.replaceAll(' ', String.raw`\s*`), 'gim'))

const FINE_DURATION_LINES = [
  `(?:目标时长(?:秒数)?|seedance_target_duration_seconds) ${BOLD}[：:] ${BOLD}(?:约 )?${NUMBER} (?:[秒s] )?`,
  `预计 (?:总 )?时长 ${BOLD}[：:] ${BOLD}(?:约 )?${NUMBER} 秒 `,
].map((field) => linePattern(`(?:[-*] )?${BOLD}(?:本段 )?${field}(?:[（(][^（()）\\n]*[）)] )?$`))

/** 镜头1：, and with a note of its length 镜头1（4秒）： */
export const SHOT_LINE = linePattern(
  String.raw`(?:[-*] )?${BOLD}镜头 \d+ ${BOLD}(?:[（(][^）)\n]{1,80}[）)] )?${BOLD}[：:]`,
)

const CONTINUITY_LABEL = '(?:continuity|连续性) [：:] '
const CONTINUES = linePattern(
  `(?:${CONTINUITY_LABEL}(?:continue|连续场景|承接上一(?:片段|单元)?)|连续场景|承接上一(?:片段|单元)) $`,
)
const RESETS = linePattern(`(?:${CONTINUITY_LABEL}(?:reset|新场景|转场)|新场景|转场) $`)

type BlockName = Pick<ProductionTextBlock, 'externalUnitId' | 'title'>

const firstMatch = (text: string, pattern: RegExp) => text.matchAll(pattern).next().value

/** A block runs from its heading to the next one of the same kind, or to the end of the text. */
export function splitTextBlocks(
  text: string,
  heading: RegExp,
  nameOf: (match: RegExpExecArray, number: number) => BlockName,
): ProductionTextBlock[] {
  return [...text.matchAll(heading)].map((match, index, matches) => ({
    ...nameOf(match, index + 1),
    number: index + 1,
    text: text.slice(match.index, matches[index + 1]?.index).trim(),
  }))
}

/** The lines that hold nothing but a label in 【】. */
export function bracketLines(content: string): { label: string; start: number; end: number }[] {
  return [...content.matchAll(BRACKET_LINE)].map(({ 0: line, 1: label = '', index }) => ({
    label,
    start: index,
    end: index + line.length,
  }))
}

/** Only one of `nextLabels` ends the section. */
export function extractBracketSection(content: string, label: string, nextLabels: readonly string[]): string {
  const lines = bracketLines(content)
  const opening = lines.find((line) => line.label === label)
  if (!opening) return ''
  const closing = lines.find((line) => line.start > opening.start && nextLabels.includes(line.label))
  return content.slice(opening.end, closing?.start).trim()
}

/** For `linePattern`, in which a plain blank stands for any number of them. */
const literal = (text: string) => escapeRegExp(text).replaceAll(' ', String.raw`\x20`)

/** The value of "**label**：", up to the next bold label or a line that begins with a stop label. */
export function extractMarkdownField(content: string, label: string, stopLabels: readonly string[] = []): string {
  const opening = firstMatch(content, linePattern(String.raw`(?:-\x20)?\*{0,2}${literal(label)}\*{0,2} [：:]\s*`))
  if (!opening) return ''
  const rest = content.slice(opening.index + opening[0].length)
  const stops = [BOLD_LABEL_LINE, ...stopLabels.map((stop) => linePattern(`(?:#{1,6} )?${literal(stop)}`))]
  const ends = stops.map((stop) => rest.search(stop)).filter((index) => index >= 0)
  return rest.slice(0, Math.min(rest.length, ...ends)).trim()
}

export const isPositive = (value: number) => Number.isFinite(value) && value > 0

function firstSeconds(text: string, patterns: readonly RegExp[]): number | null {
  return patterns.map((pattern) => Number(firstMatch(text, pattern)?.[1])).find(isPositive) ?? null
}

export const parseDurationHint = (text: string) => firstSeconds(text, DURATION_PHRASES)

/** Only a line of its own counts. */
export const parseFineStoryboardDurationHint = (text: string) => firstSeconds(text, FINE_DURATION_LINES)

export function parseContinuityHint(text: string): ScriptSplitProductionUnit['continuityHint'] {
  if (text.search(CONTINUES) >= 0) return 'continue'
  return text.search(RESETS) >= 0 ? 'reset' : 'auto'
}
