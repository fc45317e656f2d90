// The E block of a shot-list unit. A row has no outer pipes:
//   1|0-3s|3秒|建立|全景|固定机位，轴侧：左侧|林晚推门|门铃
import { comparableAssetName } from './mentions'
import { isPositive } from './readers'
import type { ShotlistContract, ShotlistShot } from './types'

type ShotlistTimeline = Pick<ShotlistContract, 'shots' | 'blockingIssues' | 'warnings'>
type ShotlistTimeRange = Pick<ShotlistShot, 'startSec' | 'endSec'>

/**
 * compileShotlistSegments looks for this exact text among the blocking issues to set the shot
 * count to 0, so both must use the constant.
 */
export const NO_TIMELINE_ROWS = 'E区块没有识别到“镜头号|起止时间|时长|……”数据行。'

const COLUMNS = 8
/** A tenth of a second, and a hair more: in binary 3.1 − 3 exceeds 0.1. */
const TOLERANCE_SECONDS = 0.1 + 1e-9
/**
 * Takes 0-3s, 0s–3s and 3.5～7, but not 0-3秒: the only unit it knows is s.
 */
const TIME_RANGE = /^(\d+(?:\.\d+)?)\s*(?:s\s*)?[-–—~～至]\s*(\d+(?:\.\d+)?)\s*s?$/i
const AXIS_SIDE = /(?:轴侧|摄影机侧|机位侧)\s*[：:=]?([^，,；;|]*)/

const differ = (a: number, b: number) => Math.abs(a - b) > TOLERANCE_SECONDS

/**
 * A cell that doesn't match leaves both numbers NaN, and so their difference; isPositive has to
 * refuse that as it does an end before the start.
 */
function parseShotlistTimeRange(cell: string): ShotlistTimeRange | undefined {
  const match = TIME_RANGE.exec(cell)
  const [startSec, endSec] = [Number(match?.[1]), Number(match?.[2])]
  return isPositive(endSec - startSec) ? { startSec, endSec } : undefined
}

/**
 * Adds what it finds to the timeline it is given. A row with too few columns ends at once;
 * otherwise the checks go on after a fault, so one pass reports all that is wrong with the row.
 */
function readRow(line: string, position: number, allowedSide: string, timeline: ShotlistTimeline): void {
  const block = (issue: string) => timeline.blockingIssues.push(issue)
  const cells = line.split('|').map((cell) => cell.trim())
  if (cells.length < COLUMNS) {
    block(`E区块第${position}行不足8列。`)
    return
  }
  // Whatever follows the seventh cell is sound: joined again below, a pipe inside the last column
  // doesn't lose text.
  const [label, times = '', duration = '', purpose = '', shotSpec = '', camera = '', action = '', ...sounds] = cells
  const number = Number(label)
  const range = parseShotlistTimeRange(times)
  // “3秒” and “3s” become 3. An empty cell becomes 0 and other words NaN, neither of which is a
  // valid duration.
  const durationSec = Number(duration.replace(/[秒s]$/i, ''))
  const axisSide = AXIS_SIDE.exec(camera)?.[1]?.trim() ?? ''
  const isTimed = range && isPositive(durationSec)

  if (number !== position) block(`E区块镜头号应连续，当前为“${label}”。`)
  if (!range) block(`E区块镜头${label}起止时间格式无效。`)
  if (!isPositive(durationSec)) block(`E区块镜头${label}时长必须为正数。`)
  if (!axisSide) block(`E区块镜头${label}机位字段缺少“轴侧”。`)
  // A row of 0-3s marked 4秒 differs by one second and gets a warning, which doesn't block.
  if (isTimed && differ(range.endSec - range.startSec, durationSec)) {
    timeline.warnings.push(`镜头${number}标注时长与起止时间差不一致。`)
  }
  // Without an allowed side there is nothing to compare, and the contract reports that gap itself.
  // A row labelled 0 is named by its position instead.
  if (axisSide && allowedSide && comparableAssetName(axisSide) !== comparableAssetName(allowedSide)) {
    block(`镜头${number || position}轴侧“${axisSide}”与允许摄影机侧“${allowedSide}”不一致。`)
  }
  const texts = { function: purpose, shotSpec, camera, action, audioVfx: sounds.join('|') }
  // The axis side isn't required here: a row without one is blocked above but still becomes a
  // shot. A row without a valid time or with an empty text doesn't.
  if (isTimed && Object.values(texts).every(Boolean)) {
    timeline.shots.push({ number, ...range, durationSec, axisSide, ...texts })
  }
}

export function parseShotlistTimeline(text: string, allowedSide: string, targetSec: number | null): ShotlistTimeline {
  // A data row begins with its number and a pipe, so headers and rows with an outer pipe are
  // passed over.
  const rows = text.split('\n').filter((line) => /^\s*\d+\s*\|/.test(line))
  const timeline: ShotlistTimeline = { shots: [], blockingIssues: rows.length ? [] : [NO_TIMELINE_ROWS], warnings: [] }
  for (const [index, row] of rows.entries()) readRow(row, index + 1, allowedSide, timeline)

  let previous: ShotlistShot | undefined
  for (const shot of timeline.shots) {
    // Compares neighbours among the shots that were kept. After an end at 3, a start at 2.5 is an
    // overlap and one at 4 a gap, while 3.1 is within the tolerance. If row 2 was dropped, shot 3
    // is measured against shot 1.
    if (previous && differ(shot.startSec, previous.endSec)) {
      const fault = shot.startSec < previous.endSec ? '时间重叠' : '之间存在时间空隙'
      timeline.warnings.push(`镜头${previous.number}与镜头${shot.number}${fault}。`)
    }
    previous = shot
  }
  // After the loop this is the last shot: an end at 10 with a target of 12 gives a warning.
  if (previous && targetSec !== null && differ(previous.endSec, targetSec)) {
    timeline.warnings.push(`E区块末尾时间 ${previous.endSec} 秒与单元目标时长 ${targetSec} 秒不一致。`)
  }
  return timeline
}
