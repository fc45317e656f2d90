// Two repairs of a checked storyboard, each with one request: one issue by small replacements, or one segment anew.
import { isStoryboardIssueAutoRepairable, storyboardIssueVideos } from '@shared/storyboard/check-shots'
import { hashStoryboardCheckText, isCheckedAgainst, matchesStoryboardCheckHash } from '@shared/storyboard/check-text'
import { isScriptChange, removedVideos } from '@shared/storyboard/script-changes'
import {
  DoubtfulSegmentError,
  extractStoryboardVideoBlock,
  replaceStoryboardVideoBlock,
  withPresentPlan,
} from '@shared/storyboard/segment-blocks'
import { withOwnLocks } from '@shared/storyboard/segment-header'
import { twoDigits } from '@shared/storyboard/segments'
import { applyStoryboardSoftPatches } from '@shared/storyboard/soft-patches'
import { collectStoryboardStaticIssues } from '@shared/storyboard/static-check'
import { quotesSpeeches } from '@shared/storyboard/told-lines'
import type { StoryboardSoftCheckIssue, StoryboardSoftCheckReport } from '@shared/storyboard/types'
import { isSameValue, nowIso } from '@shared/values'
import {
  askWithinLimit,
  recordStoryboardReviewer,
  type SoftCheckAnswer,
  type SoftCheckInput,
  type SoftCheckResult,
  STORYBOARD_SOFT_CHECK_REQUEST_TIMEOUT_MS,
} from './soft-check-runner'

/** Shows the author a text that was paid for and has this fault. */
export type AskToUse = (fault: string, text: string) => Promise<boolean>

interface StoryboardRepairInput extends SoftCheckInput {
  /** As stored when the repair started. */
  report: StoryboardSoftCheckReport
  askToUse?: AskToUse
  /** The script that the storyboard was made from, if it has changed. */
  formerSource?: string
  /** Whether everything that the repair rests on is still as it was at the start. */
  isCurrent(): boolean
}

function assertFresh({ canceled, isCurrent, report, output, source }: StoryboardRepairInput): void {
  const isFresh =
    !canceled() &&
    isCurrent() &&
    matchesStoryboardCheckHash(report.outputHash, output, report.originalOutput) &&
    isCheckedAgainst(report, source)
  if (!isFresh) throw new Error('分镜、原文或报告已变化，未覆盖当前编辑；请重新软校验。')
}

async function askForRepair(input: StoryboardRepairInput, issues: StoryboardSoftCheckIssue[], timeoutText: string) {
  assertFresh(input)
  const text = { text: input.output, issues, removed: removedVideos(input.report) }
  const timeLimitMs = STORYBOARD_SOFT_CHECK_REQUEST_TIMEOUT_MS
  const answer = await askWithinLimit(input, { phase: 'repair', ...text, timeLimitMs }, timeoutText)
  assertFresh(input)
  return answer
}

async function saveRepair(
  input: StoryboardRepairInput,
  answer: SoftCheckAnswer,
  output: string,
  changes: Partial<StoryboardSoftCheckReport> & { issues: StoryboardSoftCheckIssue[] },
  note: string,
): Promise<SoftCheckResult> {
  const { report: before, modelKey, save } = input
  const report: StoryboardSoftCheckReport = {
    ...(answer.isFormer ? before : recordStoryboardReviewer(before, 'repair', answer, modelKey)),
    ...changes,
    phase: 'repair',
    checkedAt: nowIso(),
    outputHash: hashStoryboardCheckText(output),
    originalOutput: before.originalOutput ?? input.output,
    initialIssues: before.initialIssues ?? before.issues,
    repair: { attempted: true, applied: true, note },
  }
  assertFresh(input)
  await save(output, report)
  return { output, report }
}

export async function repairSingleStoryboardIssue(
  input: StoryboardRepairInput & { issue: StoryboardSoftCheckIssue },
): Promise<SoftCheckResult> {
  const { report, output, issue } = input
  if (!report.issues.some((stored) => isSameValue(stored, issue))) throw new Error('该问题已变化，请重新核对。')
  const verdict = isStoryboardIssueAutoRepairable(issue, output)
  if (!verdict.repairable) throw new Error(verdict.reason)

  const answer = await askForRepair(input, [issue], '单镜修正达到等待上限，保留当前稿件。')
  const patched = applyStoryboardSoftPatches(answer.output, output, [issue])
  if (patched === output) throw new Error('未产生有效的画面修正，保留当前稿件。')
  const issues = report.issues.filter(({ id }) => id !== issue.id)
  const shots = issue.shotIds.join('、')
  const note = `已局部修正 ${shots}，声音、时长与镜号保持原样；其余提示保留，仍需人工核对。`
  return saveRepair(input, answer, patched, { issues }, note)
}

/** The findings after a segment was rewritten: a model's remarks on its old text no longer hold. */
function issuesAfterRewrite(
  before: readonly StoryboardSoftCheckIssue[],
  found: readonly StoryboardSoftCheckIssue[],
  belongsToSegment: (issue: StoryboardSoftCheckIssue) => boolean,
): StoryboardSoftCheckIssue[] {
  const kept = before.filter((issue) => !belongsToSegment(issue))
  const isKnown = ({ id, message }: StoryboardSoftCheckIssue) =>
    kept.some((issue) => issue.id === id && issue.message === message)
  return [
    ...kept,
    ...found.filter(belongsToSegment),
    ...found.filter((issue) => !issue.shotIds.length && !isKnown(issue)),
  ]
}

async function placeRewritten(input: StoryboardRepairInput & { videoNumber: number }, rewritten: string) {
  try {
    return { placed: replaceStoryboardVideoBlock(input.output, input.videoNumber, rewritten, input.options).output }
  } catch (error) {
    const isWanted = error instanceof DoubtfulSegmentError && (await input.askToUse?.(error.message, error.segment))
    if (isWanted) return { placed: error.output, fault: error.message }
    throw error
  }
}

const AS_BEFORE = '重修结果和原稿一样，请核对这一段是否合乎现在的正文。'

/** What the rules find in the storyboard, and why nobody would have taken the segment unasked. */
function faultsIn(
  output: string,
  { options, videoNumber }: StoryboardRepairInput & { videoNumber: number },
  fault = '',
) {
  const found = collectStoryboardStaticIssues(output, options)
  const isNamed = !fault || found.some(({ message }) => fault.includes(message))
  const doubt = { id: `doubt-${videoNumber}`, origin: 'static', category: 'structure', confidence: 'medium' } as const
  const place = { shotIds: [twoDigits(videoNumber)], outputQuote: '', suggestion: '核对这一段，需要时再重修。' }
  return isNamed ? found : [...found, { ...doubt, ...place, message: fault }]
}

/** What the script has changed there, as long as one of its new speeches is filmed nowhere. */
const missedChanges = (own: readonly StoryboardSoftCheckIssue[], output: string, former = '') =>
  own.filter(isScriptChange).flatMap((issue) => {
    const lines = issue.sourceQuote?.split('\n') ?? []
    const missed = lines.find((line) => !former.includes(line) && !quotesSpeeches(output, line))
    return missed ? { ...issue, message: `重修后还缺正文里的这一句：${missed}` } : []
  })

export async function repairStoryboardSegmentOutput(
  input: StoryboardRepairInput & { videoNumber: number },
): Promise<SoftCheckResult> {
  const { report, output, videoNumber } = input
  const startedAt = Date.now()
  assertFresh(input)
  if (!extractStoryboardVideoBlock(output, videoNumber)) throw new Error('目标视频段不存在或重复。')
  const belongsToSegment = ({ shotIds }: StoryboardSoftCheckIssue) =>
    storyboardIssueVideos(shotIds).includes(videoNumber)

  const own = report.issues.filter(belongsToSegment)
  const answer = await askForRepair(input, own, '视频段重修达到等待上限，保留当前稿件。')
  const { placed, fault } = await placeRewritten(input, answer.output)
  const { start, block = '' } = extractStoryboardVideoBlock(placed, videoNumber) ?? {}
  const isOfNewScript = placed !== output && start !== undefined && own.some(isScriptChange)
  const locked = answer.isFormer ? block : withOwnLocks(block)
  const rewritten = isOfNewScript
    ? withPresentPlan(placed.slice(0, start) + locked + placed.slice(start + block.length), videoNumber)
    : placed
  // A change of the script may change nothing in the picture. That answer is paid for once.
  const isAsBefore = rewritten === output
  if (isAsBefore && !(own.some(isScriptChange) && (await input.askToUse?.(AS_BEFORE, block))))
    throw new Error('未产生有效的段级修正，保留原稿。')
  const changes = {
    status: 'incomplete',
    issues: issuesAfterRewrite(
      report.issues,
      [
        ...missedChanges(own, rewritten, input.formerSource),
        ...faultsIn(rewritten, input, isAsBefore ? AS_BEFORE : fault),
      ],
      belongsToSegment,
    ),
    checks: report.checks.map(({ id }) => ({
      id,
      status: 'uncertain' as const,
      summary: '目标视频段已重修并完成规则检查，语义效果需重新核对。',
    })),
    elapsedMs: Date.now() - startedAt,
    error: undefined,
  } as const
  return saveRepair(input, answer, rewritten, changes, `已重修视频${twoDigits(videoNumber)}，其余段落保持不变。`)
}
