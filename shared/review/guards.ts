// Which review records may be stored. Members that no rule names pass through.
import { finiteNumber, isOneOf, isRecord, recordList, trimmedText, type UnknownRecord } from '@shared/values'
import type {
  ChapterReviewSession,
  ReviewExecutionCheck,
  ShortDramaReviewBatchReport,
  ShortDramaReviewCheck,
  StoredReviewBatchReport,
} from './types'
import * as words from './vocabulary'

type Test = (value: unknown) => boolean

const isText: Test = (value) => typeof value === 'string'
const isFilled: Test = (value) => trimmedText(value) !== ''
const isFlag: Test = (value) => typeof value === 'boolean'
const isList: Test = Array.isArray
const isNumeric: Test = (value) => finiteNumber(value) !== undefined

function isZeroToTen(value: unknown): boolean {
  const number = finiteNumber(value)
  return number !== undefined && number >= 0 && number <= 10
}

function oneOf(choices: readonly unknown[]): Test {
  return (value) => isOneOf(value, choices)
}

function optional(test: Test): Test {
  return (value) => value === undefined || test(value)
}

function listOf(test: Test, maxLength = Number.POSITIVE_INFINITY): Test {
  return (value) => Array.isArray(value) && value.length <= maxLength && value.every(test)
}

/** A record whose members pass their tests, and which passes `rule` as a whole. */
function shape(members: Record<string, Test>, rule: (record: UnknownRecord) => boolean = () => true): Test {
  return (value) => isRecord(value) && Object.entries(members).every(([key, test]) => test(value[key])) && rule(value)
}

const each = (test: Test, ...keys: string[]) => Object.fromEntries(keys.map((key) => [key, test]))

const JUDGEMENT = {
  id: isFilled,
  severity: words.isShortDramaReviewSeverity,
  category: words.isShortDramaReviewCategory,
}

const isCrossChapterRepair = shape({
  ...each(isFilled, 'globalFindingId', 'eventChapterId', 'eventChapterTitle', 'purpose'),
  ...each(listOf(isText), 'relatedChapterIds', 'relatedChapterTitles'),
  role: words.isShortDramaReviewRepairRole,
})

const isFinding = shape(
  {
    ...JUDGEMENT,
    ...each(isFilled, 'title', 'explanation'),
    ...each(isText, 'sourceText', 'replacementText', 'prefixText', 'suffixText', 'locationHint'),
    kind: words.isShortDramaReviewFindingKind,
    status: words.isShortDramaReviewFindingStatus,
    crossChapter: optional(isCrossChapterRepair),
  },
  ({ kind, sourceText, replacementText }) =>
    kind !== 'replace' || (sourceText !== '' && sourceText !== replacementText),
)

const isSession = shape({
  ...each(isFilled, 'projectId', 'chapterId', 'sourceContentHash', 'lastObservedContentHash', 'createdAt', 'updatedAt'),
  qualityStatus: words.isShortDramaReviewQualityStatus,
  dimensionScores: listOf(shape({ dimension: isFilled, score: isZeroToTen, comment: isText })),
  findings: listOf(isFinding, words.MAX_SHORT_DRAMA_REVIEW_FINDINGS),
  truncated: isFlag,
  reviewScope: optional(oneOf(words.REVIEW_SCOPES)),
  reviewMode: optional(oneOf(words.REVIEW_MODES)),
})

const isDiagnostic = shape({
  ...JUDGEMENT,
  ...each(isList, 'chapterIds', 'evidence', 'repairTargets', 'convertedFindingIds'),
  status: oneOf(words.SHORT_DRAMA_REVIEW_DIAGNOSTIC_STATUSES),
  statusUpdatedAt: isFilled,
})

const CHECK = {
  ...each(isList, 'checkedChapterIds', 'missingChapterIds'),
  id: isFilled,
  method: oneOf(words.REVIEW_CHECK_METHODS),
}

const isValidExecutionCheck = shape(
  {
    ...CHECK,
    ...each(isNumeric, 'validatedCount', 'mergedCount'),
    status: oneOf(words.SHORT_DRAMA_REVIEW_EXECUTION_STATUSES),
    truncated: isFlag,
  },
  ({ taskId, method, status }) =>
    isFilled(taskId) || method === 'deterministic' || status === 'pending' || status === 'cancelled',
)

const isRepairBundle = shape({
  ...each(isFilled, 'id', 'diagnosticId'),
  ...each(isList, 'affectedChapterIds', 'childFindingIds'),
  status: oneOf(words.SHORT_DRAMA_REVIEW_REPAIR_BUNDLE_STATUSES),
})

const isCreativeProposal = shape({
  ...each(isFilled, 'id', 'diagnosticId'),
  ...each(isList, 'newFacts', 'changedExistingFacts', 'risks', 'plannedEdits'),
  status: oneOf(words.SHORT_DRAMA_REVIEW_CREATIVE_PROPOSAL_STATUSES),
})

const isLedgerEntry = shape({
  ...each(isFilled, 'chapterId', 'chapterTitle'),
  phase: oneOf(words.EMOTION_PHASES),
  intensity: isZeroToTen,
  rewardStrength: oneOf(words.REWARD_STRENGTHS),
  evidence: isList,
})

const isEmotionRhythm = shape({
  baseline: shape({
    ...each(isFilled, 'primaryEmotion', 'rhythmPattern', 'lowPointAllowance', 'phaseGoal'),
    rewardUnits: isList,
    userNotes: isText,
  }),
  ledger: listOf(isLedgerEntry, words.MAX_EMOTION_LEDGER_ENTRIES),
  alerts: listOf(isText),
})

const REPORT = {
  ...each(isFilled, 'batchId', 'projectId', 'createdAt', 'updatedAt'),
  ...each(listOf(isText), 'chapterIds', 'completedChapterIds'),
  ...each(isRecord, 'summary', 'retention'),
  scope: oneOf(words.REVIEW_SCOPES),
  mode: oneOf(words.REVIEW_MODES),
  specialty: optional(oneOf(['dialogue-doctor'])),
  state: oneOf(words.SHORT_DRAMA_REVIEW_BATCH_STATES),
  diagnostics: listOf(isDiagnostic),
  auditEvents: listOf(
    shape({ id: isFilled, reason: oneOf(words.SHORT_DRAMA_REVIEW_AUDIT_REASONS), unverified: isFlag }),
  ),
}

const isSchema1Report = shape({
  schemaVersion: oneOf([1]),
  ...REPORT,
  checks: listOf(shape({ ...CHECK, status: oneOf(words.SHORT_DRAMA_REVIEW_CHECK_STATUSES) })),
})

const isSchema2Report = shape({
  schemaVersion: oneOf([2]),
  ...REPORT,
  actionableFindingIdsByChapter: isRecord,
  checks: listOf(isValidExecutionCheck),
  repairBundles: listOf(isRepairBundle),
  creativeProposals: listOf(isCreativeProposal),
  emotionRhythm: optional(isEmotionRhythm),
})

export const isChapterReviewSession = (value: unknown): value is ChapterReviewSession => isSession(value)

export function isShortDramaReviewBatchReport(value: unknown): value is StoredReviewBatchReport {
  return isSchema2Report(value) || isSchema1Report(value)
}

export const isExecutionCheck = (check: ShortDramaReviewCheck): check is ReviewExecutionCheck => 'taskId' in check

export function normalizeShortDramaReviewBatchReport(report: StoredReviewBatchReport): ShortDramaReviewBatchReport {
  const { actionableFindingIdsByChapter, repairBundles, creativeProposals, summary } = report
  return {
    ...report,
    actionableFindingIdsByChapter: actionableFindingIdsByChapter ?? {},
    repairBundles: Array.isArray(repairBundles) ? repairBundles : [],
    creativeProposals: Array.isArray(creativeProposals) ? creativeProposals : [],
    summary: {
      ...summary,
      validatedCount: finiteNumber(summary.validatedCount) ?? 0,
      mergedCount: finiteNumber(summary.mergedCount) ?? 0,
    },
  }
}

/** The checks that a model says it has made. Of a repeated id the first place and the last status count. */
export function normalizeExecutionChecks(value: unknown): { id: string; status: words.ReviewCheckStatus }[] {
  const statuses = new Map<string, words.ReviewCheckStatus>()
  for (const check of recordList(value)) {
    const id = trimmedText(check.id)
    const status = trimmedText(check.status)
    if (id && isOneOf(status, words.SHORT_DRAMA_REVIEW_CHECK_STATUSES)) statuses.set(id, status)
  }
  return [...statuses].map(([id, status]) => ({ id, status }))
}
