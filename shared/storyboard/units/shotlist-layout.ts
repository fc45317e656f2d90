/*
 * Turns the numbered SL units of a shot list into production units. Each block is parsed into a
 * contract, to which the checks of duration and repeated blocks add their issues before the unit
 * is made. All issues and warnings also go, under the unit's id, into one set for the whole
 * document. Faulty units are still returned; a blocking issue, a gap in the numbering or a
 * document without units asks for manual review instead.
 */
import { SHOTLIST_UNIT_HEADING, shotlistUnitId } from '../unit-batches'
import { type LayoutCompiler, makeUnit } from './make-unit'
import { bracketLines, parseDurationHint } from './readers'
import { numberedBlocks } from './segment-layouts'
import { parseShotlistContract, SHOTLIST_SECTION_LABELS, shotlistSectionBodies } from './shotlist-contract'
import { NO_TIMELINE_ROWS } from './shotlist-timeline'

/**
 * Both limits are allowed: 5 and 15 pass, 4.5 and 16 don't.
 */
function durationIssues(seconds: number | null): string[] {
  if (seconds === null) return ['缺少目标时长（允许 5–15 秒，默认优先 12–15 秒）。']
  return seconds < 5 || seconds > 15 ? [`目标时长 ${seconds} 秒超出 5–15 秒生产范围。`] : []
}

function repeatedBlockIssues(text: string): string[] {
  const lines = bracketLines(text)
  return SHOTLIST_SECTION_LABELS.flatMap((label) => {
    const count = lines.filter((line) => line.label === label).length
    return count > 1 ? `“${label}”出现 ${count} 次，固定五块不得重复。` : []
  })
}

export const compileShotlistSegments: LayoutCompiler = (document, profile) => {
  const { blocks, isConsecutive } = numberedBlocks(document.contentText, SHOTLIST_UNIT_HEADING, shotlistUnitId)
  const warnings = new Set<string>()
  const units = blocks.map((block) => {
    const shotlist = parseShotlistContract(block)
    const { blockingIssues, sections, shots } = shotlist
    // This is the array inside the contract, so what is pushed here travels with the unit and also
    // decides about the manual review below.
    blockingIssues.push(...durationIssues(parseDurationHint(block.text)), ...repeatedBlockIssues(block.text))
    // The id in front keeps the same issue of two units apart, while a repeat within one unit
    // merges in the set.
    for (const issue of [...blockingIssues, ...shotlist.warnings]) warnings.add(`${block.externalUnitId}：${issue}`)
    // Built anew from the five bodies in label order; a missing block keeps its label with nothing
    // under it.
    const prompt = shotlistSectionBodies(block.text).map(
      (body, index) => `【${SHOTLIST_SECTION_LABELS[index]}】\n${body}`,
    )
    // Without timeline rows the contract still holds a placeholder shot, which must not count as a
    // real one.
    return makeUnit(document, profile, block, prompt.join('\n\n'), {
      internalShotCount: blockingIssues.includes(NO_TIMELINE_ROWS) ? 0 : shots.length,
      assetSource: `${sections.lock}\n${sections.positive}`,
      shotlist,
    })
  })
  if (!units.length) warnings.add('工业镜头表正文没有识别到 SL01、SL02……生产单元。')
  if (!isConsecutive) warnings.add('SL 单元编号不连续，无法安全导入。')
  // Gaps and overlaps in time only inform.
  const isBlocked = units.some(({ shotlist }) => shotlist?.blockingIssues.length)
  return { units, warnings: [...warnings], requiresManualReview: isBlocked || !units.length || !isConsecutive }
}
