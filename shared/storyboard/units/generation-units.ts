// Generation units stand under numbered headings or, without them, as bundles of bracket sections.
import { BOLD, linePattern, UNIT_NUMBER } from '../batch-reading'
import { THIRTY_SECOND_UNITS_SKILL_ID } from '../split-profiles'
import { judged, type LayoutCompiler, makeUnit } from './make-unit'
import {
  bracketLine,
  bracketLines,
  extractBracketSection,
  parseDurationHint,
  SHOT_LINE,
  splitTextBlocks,
} from './readers'
import type { ProductionTextBlock, ScriptSplitProductionProfile } from './types'

const NUMBERED_HEADING = linePattern(`#{2,6} ${BOLD}生成单元 ${UNIT_NUMBER} ${BOLD}(?:[：:—–｜|-](.*?))? ${BOLD}$`)
const DRAMA_HEADING = linePattern(`(?:#{1,6} ${BOLD}[（(]?|${BOLD}[（(]) 第 ${UNIT_NUMBER} 段 [｜|].*$`)

const NUMBERED_SECTIONS = ['全局锁定', '固定台词', '分镜', '禁止项']
const BUNDLE_SECTIONS = ['分镜', '禁止项', '强制声明']
const AFTER_ASSETS = [...NUMBERED_SECTIONS, '强制声明']

function unitName(number: number, title = '') {
  return { externalUnitId: `unit-${number}`, title: title.trim() || `生成单元${number}` }
}

const nameByHeading = ([, digits, title]: RegExpExecArray) => unitName(Number(digits), title)

function sectionBundles(content: string, profile: ScriptSplitProductionProfile): ProductionTextBlock[] {
  if (profile === 'script-to-drama-segment-v1') return splitTextBlocks(content, DRAMA_HEADING, nameByHeading)
  const opening = bracketLines(content).find(({ label }) => label === '资产' || label === '分镜')
  return opening ? splitTextBlocks(content, bracketLine(opening.label), (_, number) => unitName(number)) : []
}

export const compileWenxiUnits: LayoutCompiler = (document, profile) => {
  const numbered = splitTextBlocks(document.contentText, NUMBERED_HEADING, nameByHeading)
  const isBundled = !numbered.length
  const required = isBundled ? BUNDLE_SECTIONS : NUMBERED_SECTIONS
  const usualDuration = isBundled && document.skillId.toLowerCase() === THIRTY_SECOND_UNITS_SKILL_ID ? 30 : null
  const warnings: string[] = []
  const units = (isBundled ? sectionBundles(document.contentText, profile) : numbered).map((block) => {
    const { text, title } = block
    const missing = required.filter((label) => !text.includes(`【${label}】`))
    if (missing.length) warnings.push(`${title}缺少：${missing.join('、')}。`)
    return makeUnit(document, profile, block, text, {
      durationHintSec: parseDurationHint(text) ?? usualDuration,
      internalShotCount: extractBracketSection(text, '分镜', ['禁止项']).match(SHOT_LINE)?.length ?? 0,
      // With a list of assets, names in the shots' prose are not taken for assets.
      assetSource:
        extractBracketSection(text, '资产', ['资产引用', ...AFTER_ASSETS]) ||
        extractBracketSection(text, '资产引用', AFTER_ASSETS),
    })
  })
  return judged(units, warnings)
}
