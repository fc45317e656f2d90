// A unit of the industrial shot list is five bracket blocks. Blocking issues stop its automatic production.
import type { AssetKind } from '@shared/episodes/types'
import { extractAssetMentions } from './mentions'
import { extractBracketSection, parseContinuityHint, parseDurationHint } from './readers'
import { parseShotlistTimeline } from './shotlist-timeline'
import {
  type ProductionTextBlock,
  type ShotlistCharacterPlacement,
  type ShotlistContract,
  type ShotlistPropPlacement,
  type ShotlistShot,
  shotlistSchema,
} from './types'

/**
 * parseShotlistContract takes the bodies apart by position, so a change of order here must be made
 * there too.
 */
export const SHOTLIST_SECTION_LABELS = [
  '场景/角色/调度铁律·位置锁定',
  'A区块·正面提示词',
  'B区块·负面提示词',
  '固定尾句',
  'E区块·分镜时间轴',
] as const

/** The shot-list skill must prescribe this very sentence. */
export const SHOTLIST_FIXED_TAIL =
  '全程保持人物外观、服装、道具与空间方位一致，严格按时间轴演绎，画面中不出现字幕、水印与标识。'

/**
 * In each of these patterns the first group is the value that captured returns. 左侧 counts as a
 * screen side just after 画面 or 屏幕, so the side of a camera isn't mistaken for it.
 */
const SCREEN_SIDE = /(?:画面|屏幕)(左侧|右侧|中央|中心)/
const DEPTH = /(前景|中景|后景)/
const FACING = /(?:面向|朝向)([^，,；;。]*)/
const DISTANCE = /(?:距离|相距)([^，,；;。]*)/
/**
 * In 怀表由林晚持有 the lazy group stops before 持有 and yields 林晚.
 */
const OWNER = /(?:归属|由)([^，,；;。]*?)(?:持有|手中|使用)/

/**
 * No match gives an empty string, which callers test for truth to report something as missing or
 * to leave it out.
 */
const captured = (text: string, pattern: RegExp) => pattern.exec(text)?.[1]?.trim() ?? ''

/** The bodies in the order of the labels; a missing block is empty. */
export function shotlistSectionBodies(text: string): string[] {
  // Each label is handed on with just the labels after it, so the blocks are expected in the order
  // of the list.
  return SHOTLIST_SECTION_LABELS.map((label, index, labels) =>
    extractBracketSection(text, label, labels.slice(index + 1)),
  )
}

/**
 * A label counts at the start of a line or after a semicolon or full stop, and its value runs to
 * the next such mark. Commas stay in: “180°轴线：门到柜台；允许摄影机侧：左侧，人物朝右” gives 门到柜台 for the first label
 * and “左侧，人物朝右” for the second. Labels are tried in the order given, and the first that has a
 * value wins. They enter the pattern unescaped, so they must hold no special characters.
 */
function labeledShotlistValue(text: string, labels: readonly string[]): string {
  const patternOf = (label: string) =>
    new RegExp(
      String.raw`(?:^|[\n；;。])[ \t]*(?:[-*][ \t]*)?(?:\*\*)?${label}(?:\*\*)?[ \t]*[：:](?:\*\*)?\s*([^\n；;。]*)`,
    )
  return labels.map((label) => captured(text, patternOf(label))).find(Boolean) ?? ''
}

/** Of several lines, one that places something, and of those the one that names the asset soonest: its own. */
function mentionLine(lock: string, name: string, cues: readonly RegExp[]): string {
  // For 周屿, both “林晚在画面左侧前景，面向周屿” and “周屿在画面右侧” place something. The second names him at index 0
  // and wins, so he doesn't get the side of 林晚. A plain list of names has no cue and serves just
  // when no line places anything.
  const lines = lock.split('\n').filter((line) => line.includes(name))
  const placing = lines.filter((line) => cues.some((cue) => cue.test(line)))
  return (placing.sort((a, b) => a.indexOf(name) - b.indexOf(name))[0] ?? lines[0] ?? '').trim()
}

/**
 * The four values come from one line; what that line doesn't say stays empty and raises no issue.
 */
function characterPlacement(lock: string, assetName: string): ShotlistCharacterPlacement {
  const line = mentionLine(lock, assetName, [SCREEN_SIDE, DEPTH, FACING, DISTANCE])
  return {
    assetName,
    screenSide: captured(line, SCREEN_SIDE),
    depth: captured(line, DEPTH),
    facing: captured(line, FACING),
    distance: captured(line, DISTANCE),
  }
}

/**
 * The owner key is left out, not set to empty, when nobody is named, as the schema has it
 * optional. The position is the whole line.
 */
function propPlacement(lock: string, assetName: string): ShotlistPropPlacement {
  const position = mentionLine(lock, assetName, [OWNER])
  const owner = captured(position, OWNER)
  return { assetName, ...(owner && { owner }), position }
}

function spatialLock(lock: string): ShotlistContract['spatialLock'] {
  const mentions = extractAssetMentions(lock)
  const namesOf = (wanted: AssetKind) => mentions.filter(({ kind }) => kind === wanted).map(({ rawName }) => rawName)
  return {
    summary: lock || '缺少位置锁定区',
    characters: namesOf('character').map((name) => characterPlacement(lock, name)),
    props: namesOf('prop').map((name) => propPlacement(lock, name)),
  }
}

/**
 * Stands in when no row gave a usable shot, so the contract's list of shots isn't empty. An
 * unknown or zero target becomes 0.1 seconds, which keeps the duration positive.
 */
function placeholderShot(targetSec: number | null): ShotlistShot {
  const seconds = Math.max(0.1, targetSec ?? 0)
  const open = '待修复'
  const texts = { shotSpec: open, camera: open, axisSide: open, action: open, audioVfx: open }
  return { number: 1, startSec: 0, endSec: seconds, durationSec: seconds, function: '无效占位镜头', ...texts }
}

/**
 * Splits the unit into its five bodies, then reads the lock block by labels and the E block by
 * parseShotlistTimeline. Faults don't throw: they gather in the blocking issues, and placeholder
 * texts fill the gaps so that the result still fits the schema.
 */
export function parseShotlistContract({ text }: Pick<ProductionTextBlock, 'text'>): ShotlistContract {
  const bodies = shotlistSectionBodies(text)
  const [lock = '', positive = '', negative = '', fixedTail = '', timeline = ''] = bodies
  const issues = SHOTLIST_SECTION_LABELS.filter((_, index) => !bodies[index]).map((label) => `缺少${label}。`)
  // An empty tail has already been reported as a missing block, so just a differing text is added
  // here.
  if (fixedTail && fixedTail !== SHOTLIST_FIXED_TAIL) issues.push('固定尾句与 Skill reference 维护的唯一文本不一致。')

  const lockValue = (...labels: string[]) => labeledShotlistValue(lock, labels)
  // Has a side effect: an empty value adds an issue and is replaced by a text that says what is
  // missing. The calls below therefore have to run before the issues are copied into the result.
  const required = (name: string, value: string) => {
    if (!value) issues.push(`位置锁定区缺少${name}。`)
    return value || `缺少${name}`
  }
  // Cuts the value at its first comma, so “左侧，人物朝右” becomes 左侧. The timeline compares each row's
  // axis side with this, and a trailing remark would make every row differ.
  const allowedSide = captured(lockValue('允许摄影机侧', '摄影机允许侧', '允许机位侧'), /([^，,]*)/)
  const targetSec = parseDurationHint(text)
  const { shots, blockingIssues, warnings } = parseShotlistTimeline(timeline, allowedSide, targetSec)

  return shotlistSchema.parse({
    contractVersion: 1,
    sections: { lock, positive, negative, fixedTail, timeline },
    spatialLock: spatialLock(lock),
    axisLock: {
      axisDescription: required('轴线声明', lockValue('180°轴线', '180度轴线', '轴线')),
      allowedCameraSide: required('允许摄影机侧', allowedSide),
      crossingPolicy: /有动机|动机性|motivated/i.test(lock) ? 'motivated-only' : 'forbid',
    },
    startState: { summary: required('片段首状态', lockValue('片段首状态', '开始状态', '首状态')) },
    endState: { summary: required('片段尾状态', lockValue('片段尾状态', '结束状态', '尾状态')) },
    frameContract: {
      firstPanel: required('首格定义', lockValue('首格', '首帧')),
      lastPanel: required('尾格定义', lockValue('尾格', '尾帧')),
      inheritPreviousTail: parseContinuityHint(text) === 'continue',
    },
    // After the fields above, which add to `issues`.
    blockingIssues: [...new Set([...issues, ...blockingIssues])],
    warnings: [...new Set(warnings)],
    shots: shots.length ? shots : [placeholderShot(targetSec)],
  } satisfies ShotlistContract)
}
