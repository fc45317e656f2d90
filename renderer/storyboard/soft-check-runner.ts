// The review of a saved storyboard: what the rules find, then what a model can prove. The storyboard stays as it is.
import { withTimeLimit } from '@shared/async/waits'
import { isCheckedAgainst } from '@shared/storyboard/check-text'
import { isScriptChange } from '@shared/storyboard/script-changes'
import { parseStoryboardSemanticCheck } from '@shared/storyboard/semantic-check'
import { type CheckedTexts, createStoryboardStaticReport } from '@shared/storyboard/static-report'
import type {
  StoryboardSoftCheckIssue,
  StoryboardSoftCheckPhase,
  StoryboardSoftCheckReport,
} from '@shared/storyboard/types'
import { errorMessage, nowIso } from '@shared/values'

/** A model that thinks needs minutes for a whole episode, and what is cut off has been paid for. */
export const STORYBOARD_SOFT_CHECK_REQUEST_TIMEOUT_MS = 600_000
/** Of one run, all its requests together. */
export const STORYBOARD_SOFT_CHECK_TOTAL_TIMEOUT_MS = 900_000

export interface SoftCheckQuestion {
  phase: StoryboardSoftCheckPhase
  /** The whole storyboard. */
  text: string
  issues: StoryboardSoftCheckIssue[]
  /** The segments of which the script has nothing left. */
  removed?: number[]
  timeLimitMs: number
}

export interface SoftCheckAnswer {
  output: string
  /** Nobody was asked: the segment is what it was before. */
  isFormer?: boolean
  runId?: string
  modelKey?: string
  modelName?: string
  modelProtocol?: string
}

/** What checks and repairs need of the background run that carries them. */
export interface SoftCheckInput extends CheckedTexts {
  /** Whether the author has stopped the run. */
  canceled(): boolean
  /** Stops the request under way with this error. */
  abort(reason: Error): void
  generate(question: SoftCheckQuestion): Promise<SoftCheckAnswer>
  /** Fails when the storyboard, the episode or the report has changed meanwhile. */
  save(text: string, report: StoryboardSoftCheckReport): Promise<void>
}

export interface SoftCheckResult {
  output: string
  report: StoryboardSoftCheckReport
}

export const secondsOf = (milliseconds: number) => Math.ceil(milliseconds / 1000)

/** The report with the request that was answered. */
export function recordStoryboardReviewer(
  report: StoryboardSoftCheckReport,
  phase: StoryboardSoftCheckPhase,
  { runId, modelKey, modelName, modelProtocol }: SoftCheckAnswer,
  requestedModelKey: string,
): StoryboardSoftCheckReport {
  const route = {
    phase,
    modelKey: modelKey || requestedModelKey,
    ...(runId && { runId }),
    ...(modelName && { modelName }),
    ...(modelProtocol && { modelProtocol }),
  }
  return {
    ...report,
    modelKey: modelKey || report.modelKey,
    reviewerRunIds: runId ? [...report.reviewerRunIds, runId] : report.reviewerRunIds,
    reviewerRoutes: [...(report.reviewerRoutes ?? []), route],
  }
}

/** One request, ended at its time limit. `timeoutText` says why. */
export function askWithinLimit(
  { generate, abort }: Pick<SoftCheckInput, 'generate' | 'abort'>,
  question: SoftCheckQuestion,
  timeoutText: string,
): Promise<SoftCheckAnswer> {
  return withTimeLimit(generate(question), question.timeLimitMs, () => {
    const reason = new Error(timeoutText)
    abort(reason)
    return reason
  })
}

/** The limit of a run's next request. Throws when the run has no time left. */
export function resolveSoftCheckTimeLimit(elapsedMs: number): { timeLimitMs: number; timeoutText: string } {
  const left = STORYBOARD_SOFT_CHECK_TOTAL_TIMEOUT_MS - elapsedMs
  if (left <= 0) throw new Error('软校验已达到整轮等待上限，保留已生成分镜和已有复核结果；未继续请求。')
  if (left <= STORYBOARD_SOFT_CHECK_REQUEST_TIMEOUT_MS) {
    return { timeLimitMs: left, timeoutText: '软校验已达到整轮等待上限，已停止请求并保留分镜；复核未完成。' }
  }
  const timeLimitMs = STORYBOARD_SOFT_CHECK_REQUEST_TIMEOUT_MS
  return {
    timeLimitMs,
    timeoutText: `软校验单次请求超过 ${secondsOf(timeLimitMs)} 秒，已停止请求并保留分镜；复核未完成。`,
  }
}

/** What an earlier repair left for the author to look back at. */
function keepRepair(report: StoryboardSoftCheckReport, previous?: StoryboardSoftCheckReport) {
  if (!previous?.repair.applied) return report
  const { repair, repairedHash, initialIssues, initialIssueCount } = previous
  return { ...report, repair, repairedHash, initialIssues, initialIssueCount }
}

/** A paid review's findings hold as long as what they quote stands there, until another one has been read. */
function keepFindings(
  report: StoryboardSoftCheckReport,
  { source, output }: CheckedTexts,
  previous?: StoryboardSoftCheckReport,
) {
  const earlier = (previous?.issues ?? []).filter(
    (issue) =>
      isScriptChange(issue) || (issue.origin === 'model' && issue.outputQuote && output.includes(issue.outputQuote)),
  )
  const issues = [...report.issues, ...earlier]
  const isSameText = previous?.outputHash === report.outputHash && isCheckedAgainst(previous, source)
  const checks = isSameText ? previous.checks : report.checks
  return { ...report, checks, issues, initialIssues: issues, initialIssueCount: issues.length }
}

/**
 * One review of the stored texts. Its result is in the saved report, also when the review failed; `previous` is the
 * report that it replaces.
 */
export async function runStoryboardSoftCheck(
  input: SoftCheckInput,
  previous?: StoryboardSoftCheckReport,
): Promise<SoftCheckResult> {
  const { source, output, modelKey, save, canceled } = input
  const startedAt = Date.now()
  const elapsedMs = () => Date.now() - startedAt
  const found = createStoryboardStaticReport(input)
  let report = keepRepair(keepFindings(found, input, previous), previous)
  await save(output, report)
  if (report.status === 'unavailable') return { output, report }

  try {
    const { timeLimitMs, timeoutText } = resolveSoftCheckTimeLimit(elapsedMs())
    const answer = await askWithinLimit(input, { phase: 'review', text: output, issues: [], timeLimitMs }, timeoutText)
    const review = parseStoryboardSemanticCheck(answer.output, source, output)
    const issues = [...found.issues, ...review.issues]
    report = keepRepair(
      {
        ...recordStoryboardReviewer(report, 'review', answer, modelKey),
        status: review.status,
        checks: review.checks,
        issues,
        initialIssues: issues,
        initialIssueCount: issues.length,
        repair: { attempted: false, applied: false, note: '' },
        checkedAt: nowIso(),
        elapsedMs: elapsedMs(),
      },
      previous,
    )
  } catch (error) {
    const ended = { status: canceled() ? 'canceled' : 'incomplete', error: errorMessage(error) } as const
    // Once the texts have changed, nothing is written any more, and the first error says why.
    await save(output, { ...report, ...ended, checkedAt: nowIso(), elapsedMs: elapsedMs() }).catch(() => undefined)
    throw error
  }
  await save(output, report)
  return { output, report }
}
