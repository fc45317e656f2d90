// The layouts whose segments carry a ready prompt: atmosphere, Seedance and fine storyboards.
import { BOLD, linePattern, numbersOf, UNIT_NUMBER, WORD_CHARACTER } from '../batch-reading'
import { twoDigits } from '../segments'
import { FINE_STORYBOARD_UNIT_HEADING, fineStoryboardUnitId } from '../unit-batches'
import { judged, type LayoutCompiler, makeUnit } from './make-unit'
import {
  extractBracketSection,
  extractMarkdownField,
  parseFineStoryboardDurationHint,
  SHOT_LINE,
  splitTextBlocks,
} from './readers'
import type { ProductionTextBlock, ScriptSplitProductionUnit } from './types'

const FENWEI_HEADING = linePattern(`#{1,6} ${BOLD}片段(?:编号)? ${UNIT_NUMBER} ${BOLD}(?:[：:—–｜|-].*)?$`)
/** Of any level, with the title behind a blank or in brackets. */
const looseHeading = (name: string) =>
  linePattern(
    `#{1,6} ${BOLD}(?:【 )?${name} ${UNIT_NUMBER}(?!${WORD_CHARACTER}| [–—~至到-] \\d) [*】]* [：:—–｜|-]? (.*?) ${BOLD}$`,
  )
const LOOSE_FENWEI_HEADING = looseHeading('片段(?:编号)?')
const LOOSE_SEEDANCE_HEADING = looseHeading('S')
const SEEDANCE_HEADING = linePattern(`### ${BOLD}S ${UNIT_NUMBER} ${BOLD}(?:[—–：:｜|-](.*?))? ${BOLD}$`)
const SEEDANCE_PROMPT = 'Seedance 2.0 多分镜总提示词'

const countShots = (prompt: string) => prompt.match(SHOT_LINE)?.length ?? 0
const missingPrompt = (block: ProductionTextBlock) => `${block.externalUnitId}缺少“${SEEDANCE_PROMPT}”。`

/** The B or SL units of a document, and whether their headings count 1, 2, 3 … */
export function numberedBlocks(content: string, heading: RegExp, idOf: (number: number) => string) {
  const blocks = splitTextBlocks(content, heading, ([, digits, title]) => {
    const externalUnitId = idOf(Number(digits))
    return { externalUnitId, title: title?.trim() || externalUnitId }
  })
  return { blocks, isConsecutive: numbersOf(content, heading).every((number, index) => number === index + 1) }
}

/** Where the numbers of the loose one repeat, it heads parts of a segment as well. */
function headingIn(content: string, heading: RegExp, loose: RegExp): RegExp {
  const numbers = numbersOf(content, loose)
  return !numbersOf(content, heading).length && new Set(numbers).size === numbers.length ? loose : heading
}

export const compileFenweiSegments: LayoutCompiler = (document, profile) => {
  const warnings: string[] = []
  const heading = headingIn(document.contentText, FENWEI_HEADING, LOOSE_FENWEI_HEADING)
  const units = splitTextBlocks(document.contentText, heading, ([, digits = '']) => {
    const padded = digits.padStart(3, '0')
    return { externalUnitId: `segment-${padded}`, title: `片段 ${padded}` }
  }).map((block) => {
    const prompt = extractMarkdownField(block.text, '分镜组片段提示词')
    if (!prompt) warnings.push(`${block.title}缺少“分镜组片段提示词”，已保留完整片段供人工确认。`)
    return makeUnit(document, profile, block, prompt || block.text)
  })
  return judged(units, warnings)
}

export const compileSeedanceSegments: LayoutCompiler = (document, profile) => {
  const warnings: string[] = []
  const heading = headingIn(document.contentText, SEEDANCE_HEADING, LOOSE_SEEDANCE_HEADING)
  const units = splitTextBlocks(document.contentText, heading, ([, digits, title]) => ({
    externalUnitId: `S${twoDigits(Number(digits))}`,
    title: title?.trim() || `S${digits}`,
  })).map((block) => {
    const field = extractMarkdownField(block.text, SEEDANCE_PROMPT, ['逐镜导演卡与备用单镜提示词'])
    if (!field) warnings.push(missingPrompt(block))
    const prompt = field || block.text
    return makeUnit(document, profile, block, prompt, { internalShotCount: countShots(prompt) })
  })
  return judged(units, warnings)
}

function fineDurationIssue(seconds: number | null): string | undefined {
  if (seconds === null) return '缺少目标时长（应为 12–15 秒）。'
  if (seconds > 15) return `目标时长 ${seconds} 秒超过当前模型 15 秒上限，已阻断自动生产。`
  return seconds < 12 ? `目标时长 ${seconds} 秒低于精细分镜 12 秒下限，已阻断自动生产。` : undefined
}

function totalDuration(units: readonly ScriptSplitProductionUnit[]): number | null {
  const total = units.reduce((sum, { durationHintSec }) => sum + (durationHintSec ?? Number.NaN), 0)
  return Number.isNaN(total) ? null : Number(total.toFixed(6))
}

export const compileFineStoryboardSegments: LayoutCompiler = (document, profile) => {
  const { blocks, isConsecutive } = numberedBlocks(
    document.contentText,
    FINE_STORYBOARD_UNIT_HEADING,
    fineStoryboardUnitId,
  )
  const warnings: string[] = []
  const units = blocks.map((block) => {
    const { externalUnitId: id, text } = block
    const field =
      extractBracketSection(text, SEEDANCE_PROMPT, ['跨段衔接卡', '终检', '禁止项']) ||
      extractMarkdownField(text, SEEDANCE_PROMPT, ['跨段衔接卡', '终检'])
    const prompt = field || text
    const durationIssue = fineDurationIssue(parseFineStoryboardDurationHint(text))
    const internalShotCount = countShots(prompt)
    if (!field) warnings.push(missingPrompt(block))
    if (durationIssue) warnings.push(id + durationIssue)
    if (!internalShotCount) warnings.push(`${id}没有识别到段内镜头。`)
    return makeUnit(document, profile, block, prompt, { internalShotCount })
  })
  if (!units.length) warnings.push('精细分镜正文没有识别到 B01、B02……生产段。')
  if (!isConsecutive) warnings.push('B 段编号不连续，无法安全导入。')
  return { ...judged(units, warnings), totalDurationSec: totalDuration(units) }
}
