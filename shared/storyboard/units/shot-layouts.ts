// The layouts with one unit per shot.
import { withoutWhitespace } from '@shared/text/plain-text'
import { tableCells } from '../../markdown/tables'
import { BOLD, linePattern } from '../batch-reading'
import { judged, type LayoutCompiler, makeUnit } from './make-unit'
import { parseDurationHint, splitTextBlocks } from './readers'

/**
 * The column order matters: compileVideoTable pairs cells with these names by position and reads
 * the duration from index 1 and the title from index 3.
 */
export const VIDEO_TABLE_FIELDS = ['镜头', '时长', '景别', '标题', '画面与动作', '运镜', '对白', '音效'] as const

const DELIVERY_HEADING = linePattern(String.raw`(?:#{1,6} )?\*{0,2}阶段 B 按场次出稿[：:]?\*{0,2} (?:[：:] )?$`)
const STAGE_SHOT = linePattern(String.raw`(?:#{1,6} )?${BOLD}第 (\d{1,4}) 镜 ${BOLD}$`)

/**
 * Takes the text after the first occurrence of the heading, up to the next line that starts with
 * two hashes and a space. A deeper heading such as ### doesn't end the section. Without the
 * heading the result is empty.
 */
function sectionBody(content: string, heading: string): string {
  const start = content.indexOf(heading)
  const [body = ''] = start < 0 ? [] : content.slice(start + heading.length).split(/\n##\s/, 1)
  return body.trim()
}

/**
 * A missing or empty section makes the whole content the place to search. The first cell must be
 * 镜头 and digits, so “镜头 3” starts a data row while the header cell “镜头” and the separator row drop
 * out.
 */
function extractScriptSplitTableRows(content: string, heading: string) {
  return (sectionBody(content, heading) || content).split('\n').flatMap((line) => {
    const cells = tableCells(line)
    const [label = ''] = cells
    return /^镜头\s*\d+$/.test(label) ? [{ shotId: withoutWhitespace(label), line: line.trim(), cells }] : []
  })
}

/**
 * The prompt leaves out empty cells and the shot column, and falls back to the raw row when
 * nothing else is filled. The unit's number is the row's position, not the digits in its label.
 */
export const compileVideoTable: LayoutCompiler = (document, profile) => {
  const units = extractScriptSplitTableRows(document.contentText, '## 视频提示词基础列表').map((row, index) => {
    const cells = row.cells.slice(0, VIDEO_TABLE_FIELDS.length)
    const lines = cells.flatMap((cell, column) => (column && cell ? `${VIDEO_TABLE_FIELDS[column]}：${cell}` : []))
    const block = { externalUnitId: row.shotId, title: cells[3] || row.shotId, number: index + 1, text: row.line }
    return makeUnit(document, profile, block, lines.join('\n') || row.line, {
      durationHintSec: parseDurationHint(`时长：${cells[1] ?? ''}`),
      internalShotCount: 1,
      assetSource: cells.join('\n'),
    })
  })
  return judged(units, units.length ? [] : ['所选 Skill 的“视频提示词基础列表”中没有识别到镜头数据行。'])
}

export const compileStageShots: LayoutCompiler = (document, profile) => {
  // Without the heading, search gives -1, and slice(-1) would keep just the last character; the
  // lower bound of 0 keeps the whole document.
  const delivery = document.contentText.slice(Math.max(0, document.contentText.search(DELIVERY_HEADING)))
  const units = splitTextBlocks(delivery, STAGE_SHOT, ([, digits]) => ({
    externalUnitId: `shot-${digits}`,
    title: `第${digits}镜`,
  })).map((block) => makeUnit(document, profile, block, block.text, { internalShotCount: 1 }))
  return judged(units, units.length ? [] : ['所选 Skill 的逐镜交付区中没有识别到“第N镜”。'])
}
