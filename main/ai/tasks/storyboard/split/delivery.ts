// What a delivered storyboard must hold before it counts as one. Nothing here repairs a text: a document that fails
// stays with the page as an unfinished copy.
import { normalizeStoryboardFocusedBatchScope } from '@shared/storyboard/focused-batches'
import { extractStoryboardSegmentBatchOutput, programSelfCheck } from '@shared/storyboard/focused-documents'
import {
  assertStoryboard45OutlineMatches,
  storyboard45OutlineVideos,
  storyboard45SecondLayoutIssue,
} from '@shared/storyboard/long-segments'
import {
  getStoryboardShotPacingLimits,
  isStoryboardShotDurationAllowed,
  type StoryboardShotPacingLimits,
} from '@shared/storyboard/pacing'
import {
  findSegmentHeadings,
  findSelfCheckHeading,
  findStoryboardSelfCheckOffset,
  type StoryboardVideoBlock,
  splitStoryboardVideoBlocks,
  twoDigits,
} from '@shared/storyboard/segments'
import { parseStoryboardShotLayout, type StoryboardShot } from '@shared/storyboard/shots'
import { joinSections } from '@shared/storyboard/split-notices'
import { BATCH_FORMAT_MARK, resolveScriptSplitStage } from '@shared/storyboard/split-profiles'
import { storyboardTimelineIssue } from '@shared/storyboard/timeline'
import type { StoryboardDuration, StoryboardOptions, StoryboardShotPacing } from '@shared/storyboard/types'
import { asText, errorMessage } from '@shared/values'
import type { SplitContext, SplitStep } from './step'

const TOLERANCE_SECONDS = 0.001
const LEGACY_ROW = /^\|[ \t]*\d{2,}[ \t]*\|[ \t]*(\d+(?:\.\d+)?)[ \t]*秒[ \t]*\|/gm

const sum = (durations: readonly number[]) => durations.reduce((total, seconds) => total + seconds, 0)
const isOff = (durations: readonly number[], duration: StoryboardDuration) =>
  Math.abs(sum(durations) - Number(duration)) > TOLERANCE_SECONDS

export function storyboardDurationError(invalid: readonly number[], limits: StoryboardShotPacingLimits): Error {
  let rule = '镜头时长必须为2–4秒'
  if (limits.isFastCut) rule = '弹性快剪镜头时长必须为1–4秒（支持0.5秒步进）'
  if (limits.isLongTake) {
    rule = `演技长镜镜头时长必须为${limits.minShotSec}–${limits.maxShotSec}秒（支持0.5秒步进）`
  }
  return new Error(`自动分镜${rule}，发现：${invalid.map((seconds) => `${seconds}秒`).join('、')}`)
}

function assertLegacyRows(content: string, duration: StoryboardDuration, limits: StoryboardShotPacingLimits): void {
  const durations = Array.from(content.matchAll(LEGACY_ROW), ([, seconds]) => Number(seconds))
  if (!durations.length) return
  const { minShots, maxShots } = limits
  const invalid = durations.filter((seconds) => !isStoryboardShotDurationAllowed(seconds, limits))
  if (invalid.length) throw storyboardDurationError(invalid, limits)
  if (durations.length < minShots || durations.length > maxShots) {
    throw new Error(`自动分镜旧镜头表镜数须为${minShots}–${maxShots}镜。`)
  }
  if (isOff(durations, duration)) throw new Error(`自动分镜旧镜头表时长合计不等于${duration}秒。`)
}

function shotsOfSegment(
  { video, block }: StoryboardVideoBlock,
  duration: StoryboardDuration,
  { minShots, maxShots }: StoryboardShotPacingLimits,
): StoryboardShot[] {
  const name = `自动分镜视频${twoDigits(video)}`
  const { shots, malformed } = parseStoryboardShotLayout(block)
  if (!shots.length || malformed) throw new Error(`${name}未能识别镜头块，拒绝跳过时长检查。`)
  const isNumbered = shots.every(({ number }, index) => number === index + 1)
  const issue =
    duration === '45' ? storyboard45SecondLayoutIssue(block, shots) : storyboardTimelineIssue(shots, Number(duration))
  const isTimeOff = isOff(
    shots.map((shot) => shot.duration),
    duration,
  )
  // A shot more or less in a segment whose times close is a finding of the check, and no reason to lose all others.
  const isCounted = (shots.length >= minShots && shots.length <= maxShots) || (!issue && !isTimeOff)
  if (!isCounted || !isNumbered) throw new Error(`${name}镜数须为${minShots}–${maxShots}镜且编号连续。`)
  if (issue) throw new Error(`${name}时间轴错误：${issue}`)
  if (isTimeOff) throw new Error(`${name}镜头时长合计不等于${duration}秒。`)
  return shots
}

export function assertAutomaticStoryboardShotDurations(
  content: string,
  duration: StoryboardDuration,
  shotPacing?: StoryboardShotPacing,
): void {
  const limits = getStoryboardShotPacingLimits(duration, shotPacing)
  const segments = splitStoryboardVideoBlocks(content)
  if (duration === '45') {
    const selfCheck = findStoryboardSelfCheckOffset(content)
    if (selfCheck !== undefined && findSegmentHeadings(content.slice(selfCheck)).length) {
      throw new Error('45秒自动分镜自检之后不得出现额外视频段。')
    }
    if (!segments.length) throw new Error('45秒自动分镜缺少“## 视频编号”分镜块。')
  }
  if (!segments.length) {
    assertLegacyRows(content, duration, limits)
    return
  }
  const invalid = segments.flatMap((segment) =>
    shotsOfSegment(segment, duration, limits)
      .filter((shot) => !isStoryboardShotDurationAllowed(shot.duration, limits))
      .map((shot) => ({ video: twoDigits(segment.video), seconds: shot.duration })),
  )
  if (invalid.length === 0) return
  const { message } = storyboardDurationError(
    invalid.map(({ seconds }) => seconds),
    limits,
  )
  throw new Error(`${message}（视频${[...new Set(invalid.map(({ video }) => video))].join('、')}）`)
}

export function assertComplete45SecondStoryboard(
  content: string,
  segments: readonly Pick<StoryboardVideoBlock, 'video'>[],
  segmentCount: StoryboardOptions['segmentCount'],
): void {
  const videos = segments.map(({ video }) => video)
  const isNumbered = videos.length > 0 && videos.every((video, index) => video === index + 1)
  if (!isNumbered || (segmentCount !== 'unlimited' && videos.length !== segmentCount)) {
    throw new Error('45秒自动分镜视频编号须从1连续排列，并符合所选固定段数。')
  }
  // An outline that leaves out or misnumbers a segment is a fault of form. One that promises more shows what is missing.
  const outline = content.slice(0, findSegmentHeadings(content)[0]?.offset)
  if (storyboard45OutlineVideos(outline).some((video) => !videos.includes(video))) {
    assertStoryboard45OutlineMatches(outline, videos, '实际交付')
  }
}

/** Models forget the checklist at the end of a long storyboard. The program then tells what it has checked itself. */
export function withSelfCheck(content: string, { duration }: StoryboardOptions, step: SplitStep): string {
  const { length } = splitStoryboardVideoBlocks(content)
  if (duration !== '45' || step !== 'document' || !length || findSelfCheckHeading(content) !== undefined) return content
  return joinSections(content, programSelfCheck(length, '已校验镜头时间轴与镜数。'))
}

/** A long document that came in two halves is held to the rules as one. */
function wholeDelivery(content: string, { duration, sourceMode }: StoryboardOptions, context: SplitContext): string {
  const stage = resolveScriptSplitStage(context)
  const isSecondHalf = duration === '45' && sourceMode === 'novel' && stage?.kind === 'dual' && stage.step === 'later'
  return isSecondHalf ? `${asText(context.scriptSplitPriorOutput)}\n\n${content}` : content
}

function isPlanningHalf(content: string, context: SplitContext): boolean {
  const stage = resolveScriptSplitStage(context)
  const isPlanning = stage?.kind === 'dual' && stage.step === 'first'
  const endsBeforePrompts = content.includes('## 分镜图生成列表') && !content.includes('## 视频提示词基础列表')
  return isPlanning && endsBeforePrompts && !splitStoryboardVideoBlocks(content).length
}

/** Pages ask once more for a batch that fails with this mark: one wrong shot must not end a run of many paid batches. */
function assertBatch(content: string, options: StoryboardOptions, context: SplitContext): void {
  const scope = normalizeStoryboardFocusedBatchScope(context.scriptSplitFocusedBatchScope, options)
  try {
    assertAutomaticStoryboardShotDurations(content, options.duration, options.shotPacing)
    extractStoryboardSegmentBatchOutput(content, scope.videoNumbers, scope.isFinalBatch)
  } catch (error) {
    throw new Error(`${BATCH_FORMAT_MARK} ${errorMessage(error)}`, { cause: error })
  }
}

/** Throws a message for the user, or for the next try, at the first thing that is amiss. */
export function assertStoryboardDelivery(
  content: string,
  options: StoryboardOptions,
  step: SplitStep,
  context: SplitContext,
): void {
  const { duration, shotPacing, segmentCount, sourceMode, wuxiEnabled } = options
  const isLong = duration === '45'
  // The page looks at a rewritten segment itself, and offers one that breaks a rule to the author.
  const isChecked = step !== 'plan' && step !== 'repair' && (isLong || (sourceMode === 'novel' && !wuxiEnabled))
  if (!isChecked || isPlanningHalf(content, context)) return
  if (step === 'batch') {
    assertBatch(content, options, context)
    return
  }
  const delivery = wholeDelivery(content, options, context)
  assertAutomaticStoryboardShotDurations(delivery, duration, shotPacing)
  if (isLong) assertComplete45SecondStoryboard(delivery, splitStoryboardVideoBlocks(delivery), segmentCount)
}
