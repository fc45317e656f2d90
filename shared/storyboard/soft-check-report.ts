/*
 * Rebuilds a stored soft-check report from an unknown value, field by field, so that what comes
 * out has known enum values and bounded texts. Entries without a recognised origin, id, status or
 * phase are dropped one at a time, while a wrong version or overall status rejects the whole
 * report. Estimates of speaking time are taken out along the way: as issues they vanish, and in
 * reports that still hold the budget check they also weaken the checks and the overall status. The
 * last two functions tell from a request's context whether a task is a soft check, and in which
 * phase.
 */
import { storedMark } from '@shared/chapters/source-mark'
import { withoutQuotations } from '@shared/text/plain-text'
import type { UnknownRecord } from '@shared/values'
import { asList, asRecord, asText, choice, clampedNumber, cutText, isOneOf, isRecord, recordList } from '@shared/values'
import { SCRIPT_SPLIT_TASK } from './split-profiles'
import {
  STORYBOARD_CHECK_DIMENSIONS,
  STORYBOARD_CHECK_STATUSES,
  STORYBOARD_SOFT_CHECK_PHASES,
  STORYBOARD_SOFT_CHECK_STATUSES,
  type StoryboardReviewerRoute,
  type StoryboardSoftCheckEntry,
  type StoryboardSoftCheckIssue,
  type StoryboardSoftCheckPhase,
  type StoryboardSoftCheckReport,
} from './types'

/** The longest storyboard that one soft check accepts. */
export const STORYBOARD_CHECK_LIMIT = 100_000

/**
 * Caps both issue lists and also the stored initial count, so the count cannot exceed what a list
 * may hold.
 */
const MAX_ISSUES = 100
const MAX_MODEL_KEY_LENGTH = 300
/** The check of older reports that estimated whether the dialogue fits its shots. */
const LEGACY_BUDGET_CHECK = 'budget'

const SPEECH_WORD = /对白|台词|发声|说完|说不完|说得完|念完|朗读|语速|字速/
// That a storyboard's 时长 and 对白 are both sound is no estimate. How long the speech takes is one.
const ESTIMATE_WORD =
  /估算|估时|字\s*[/／]\s*秒|字每秒|每秒.{0,6}字|需要.{0,6}秒|说不完|说得完|超时|语速|字速|(?:对白|台词|发声|朗读)的?(?:时长|耗时|容量|负荷)|(?:时长|容量)不[足够]/

// Not trimmed: quotes and the original output are matched against the storyboard character for character.
export function bounded(value: unknown, max = 2000): string {
  return cutText(asText(value), max)
}

/**
 * Filtering comes before the cut, so entries that are not strings use up no places. The strings
 * themselves keep their length.
 */
function firstTexts(value: unknown, count: number): string[] {
  return asList(value)
    .filter((entry) => typeof entry === 'string')
    .slice(0, count)
}

export function isDialogueTimeEstimate(value: unknown): boolean {
  // Quotations go first, or a line of dialogue that happens to mention speech and seconds would
  // count as an estimate. Both patterns must then match: 对白需要约8秒 is one through 对白 and 需要约8秒,
  // while 语速 matches both alone.
  const text = withoutQuotations(asText(value))
  return SPEECH_WORD.test(text) && ESTIMATE_WORD.test(text)
}

/** Estimates of speaking time are no review results. A suggestion alone may well speak of both lines and time. */
export function isExcludedStoryboardIssue(issue: { category?: unknown; message?: unknown }): boolean {
  return issue.category === LEGACY_BUDGET_CHECK || isDialogueTimeEstimate(issue.message)
}

function readIssue(stored: UnknownRecord): StoryboardSoftCheckIssue[] {
  const { origin, message } = stored
  if (!isOneOf(origin, ['static', 'model']) || typeof message !== 'string') return []
  // Tested on the stored record, before any text is cut, so an estimate that stands beyond the
  // 2000th character of a message still excludes the issue.
  if (isExcludedStoryboardIssue(stored)) return []
  const sourceQuote = bounded(stored.sourceQuote)
  return [
    {
      id: bounded(stored.id, 120),
      origin,
      category: bounded(stored.category, 80),
      shotIds: firstTexts(stored.shotIds, 20),
      outputQuote: bounded(stored.outputQuote),
      ...(sourceQuote && { sourceQuote }),
      message: bounded(message),
      suggestion: bounded(stored.suggestion),
      confidence: choice(stored.confidence, ['high', 'medium', 'estimate'], 'medium'),
    },
  ]
}

function readIssues(value: unknown): StoryboardSoftCheckIssue[] {
  // Here the cut comes first: malformed or excluded entries among the first 100 use up places, and
  // later ones do not move up.
  return recordList(asList(value).slice(0, MAX_ISSUES)).flatMap(readIssue)
}

function readCheck({ id, status, summary }: UnknownRecord, isLegacy: boolean): StoryboardSoftCheckEntry[] {
  if (!isOneOf(id, STORYBOARD_CHECK_DIMENSIONS) || !isOneOf(status, STORYBOARD_CHECK_STATUSES)) return []
  // The dimension stays listed but loses its verdict, since its summary leaned on the removed
  // estimate. Without a budget check in the report, the same summary is kept as it is.
  return isLegacy && isDialogueTimeEstimate(summary)
    ? [{ id, status: 'uncertain', summary: '已排除旧台词估算，该项需重新复核。' }]
    : [{ id, status, summary: bounded(summary) }]
}

function readRoute({ phase, modelKey, modelName, modelProtocol, runId }: UnknownRecord): StoryboardReviewerRoute[] {
  if (!isOneOf(phase, STORYBOARD_SOFT_CHECK_PHASES) || typeof modelKey !== 'string') return []
  return [
    {
      phase,
      modelKey: bounded(modelKey, MAX_MODEL_KEY_LENGTH),
      ...(typeof modelName === 'string' && { modelName: bounded(modelName, 200) }),
      ...(typeof modelProtocol === 'string' && { modelProtocol: bounded(modelProtocol, 80) }),
      ...(typeof runId === 'string' && { runId: bounded(runId, 120) }),
    },
  ]
}

function readRunDetails({ requestedModelKey, phase, elapsedMs, reviewerRoutes }: UnknownRecord) {
  // A field of the wrong type is left out rather than set to undefined. A negative elapsed time
  // becomes 0, and NaN or Infinity is dropped. Routes are cut after reading, so the first five
  // valid ones remain.
  return {
    ...(typeof requestedModelKey === 'string' && {
      requestedModelKey: bounded(requestedModelKey, MAX_MODEL_KEY_LENGTH),
    }),
    ...(isOneOf(phase, STORYBOARD_SOFT_CHECK_PHASES) && { phase }),
    ...(typeof elapsedMs === 'number' && Number.isFinite(elapsedMs) && { elapsedMs: Math.max(0, elapsedMs) }),
    ...(Array.isArray(reviewerRoutes) && { reviewerRoutes: recordList(reviewerRoutes).flatMap(readRoute).slice(0, 5) }),
  }
}

/** Keeps the well-formed parts of a stored report; nothing when it is no report at all. */
export function normalizeStoryboardSoftCheckReport(value: unknown): StoryboardSoftCheckReport | undefined {
  if (!isRecord(value) || value.version !== 1 || !isOneOf(value.status, STORYBOARD_SOFT_CHECK_STATUSES))
    return undefined
  // Older reports hold the budget check beside the five dimensions.
  const checks = recordList(asList(value.checks).slice(0, STORYBOARD_CHECK_DIMENSIONS.length + 1))
  // Looked for in the raw entries, because readCheck later drops the budget entry, whose id is no
  // dimension. The extra place in the slice above lets that entry be seen even when it comes last.
  const isLegacy = checks.some(({ id }) => id === LEGACY_BUDGET_CHECK)
  // The budget check's own summary does not count, as it is an estimate by nature. Only when
  // another check rests on one does a completed report become incomplete; other statuses stay
  // unchanged.
  const restsOnEstimate =
    isLegacy && checks.some(({ id, summary }) => id !== LEGACY_BUDGET_CHECK && isDialogueTimeEstimate(summary))
  const { originalOutput, initialIssues, repairedHash } = value
  const repair = asRecord(value.repair)
  const error = bounded(value.error)
  const sourceMark = storedMark(value.sourceMark)
  return {
    version: 1,
    status: value.status === 'completed' && restsOnEstimate ? 'incomplete' : value.status,
    checkedAt: bounded(value.checkedAt, 60),
    sourceHash: bounded(value.sourceHash, 100),
    ...(sourceMark && { sourceMark }),
    outputHash: bounded(value.outputHash, 100),
    modelKey: bounded(value.modelKey, MAX_MODEL_KEY_LENGTH),
    ...readRunDetails(value),
    reviewerRunIds: firstTexts(value.reviewerRunIds, 5),
    checks: checks.flatMap((check) => readCheck(check, isLegacy)).slice(0, STORYBOARD_CHECK_DIMENSIONS.length),
    issues: readIssues(value.issues),
    initialIssueCount: clampedNumber(value.initialIssueCount, 0, MAX_ISSUES, 0),
    repair: { attempted: repair.attempted === true, applied: repair.applied === true, note: bounded(repair.note) },
    ...(typeof originalOutput === 'string' && { originalOutput: bounded(originalOutput, STORYBOARD_CHECK_LIMIT) }),
    ...(Array.isArray(initialIssues) && { initialIssues: readIssues(initialIssues) }),
    ...(typeof repairedHash === 'string' && { repairedHash: bounded(repairedHash, 100) }),
    ...(error && { error }),
  }
}

/** The soft-check phase of a script-split context; its mode and both phase keys must agree. */
export function resolveStoryboardSoftCheckPhase(context: unknown): StoryboardSoftCheckPhase | undefined {
  // With mode skill-native and a soft-check phase p, scriptSplitPhase must read storyboard-soft-p.
  // A context where the two keys name different phases gives undefined, and
  // isStoryboardSoftCheckTask then answers false.
  const { scriptSplitMode, scriptSplitSoftCheckPhase: phase, scriptSplitPhase } = asRecord(context)
  if (scriptSplitMode !== 'skill-native' || !isOneOf(phase, STORYBOARD_SOFT_CHECK_PHASES)) return undefined
  return scriptSplitPhase === `storyboard-soft-${phase}` ? phase : undefined
}

export function isStoryboardSoftCheckTask(request: { task: string; context?: unknown }): boolean {
  return request.task === SCRIPT_SPLIT_TASK && resolveStoryboardSoftCheckPhase(request.context) !== undefined
}
