// The bookkeeping of a review run. Every step changes the report in place; whoever saves it refreshes the summary.
import type { ShortDramaDeterministicReport } from '@shared/ai/audit'
import { nowIso } from '@shared/values'
import {
  DEEP_SPECIALTY_CHECKS,
  DETERMINISTIC_CHECKS,
  DIALOGUE_DOCTOR_CHECKS,
  LIGHT_CHECKS,
  type ReviewCheckDefinition,
} from './checks'
import { isExecutionCheck } from './guards'
import { summarizeReviewBatch } from './summary'
import type {
  ReviewExecutionCheck,
  ShortDramaReviewAuditEvent,
  ShortDramaReviewBatchReport,
  ShortDramaReviewFinding,
} from './types'
import type { ReviewExecutionStatus } from './vocabulary'

type Report = ShortDramaReviewBatchReport
type RunIdentity = Pick<Report, 'batchId' | 'projectId' | 'scope' | 'mode' | 'specialty' | 'chapterIds'>

const ISSUE_CATEGORIES: Record<string, string[]> = {
  'deterministic-format': ['format', 'typo'],
  'deterministic-dialogue': ['dialogue'],
  'deterministic-filmable': ['filmable'],
  'deterministic-progress': ['event-closure', 'information-or-relationship'],
}

export const union = <T>(...lists: (readonly T[])[]) => [...new Set(lists.flat())]
export const executionChecksOf = (report: Report) => report.checks.filter(isExecutionCheck)
export const findCheck = (report: Report, id: string) => executionChecksOf(report).find((check) => check.id === id)
export const isUnderWay = ({ status }: ReviewExecutionCheck) => status === 'running' || status === 'recovering'

function definitionsFor({ scope, mode, specialty }: RunIdentity): ReviewCheckDefinition[] {
  if (specialty) return [...DETERMINISTIC_CHECKS.filter(({ group }) => group === 'language'), ...DIALOGUE_DOCTOR_CHECKS]
  if (mode !== 'deep') return [...DETERMINISTIC_CHECKS.filter(({ group }) => group !== 'story'), ...LIGHT_CHECKS]
  return [...DETERMINISTIC_CHECKS, ...DEEP_SPECIALTY_CHECKS].filter(
    ({ group }) => group !== 'range' || scope !== 'chapter',
  )
}

export function createChapterReviewBatchReport(
  run: RunIdentity,
  deterministicReports: readonly Pick<ShortDramaDeterministicReport, 'issues'>[],
): Report {
  const issues = deterministicReports.flatMap((report) => report.issues)

  function firstEntry(definition: ReviewCheckDefinition): ReviewExecutionCheck {
    const isLocal = definition.method === 'deterministic'
    const categories = ISSUE_CATEGORIES[definition.id] ?? ['type-fit']
    const found = isLocal ? issues.filter(({ category }) => categories.includes(category)).length : 0
    return {
      ...definition,
      taskId: isLocal ? `local:${definition.id}` : '',
      status: isLocal ? 'completed' : 'pending',
      checkedChapterIds: isLocal ? [...run.chapterIds] : [],
      missingChapterIds: isLocal ? [] : [...run.chapterIds],
      candidateCount: found,
      validatedCount: found,
      actionableCount: 0,
      diagnosticCount: 0,
      mergedCount: 0,
      suppressedCount: 0,
      truncated: false,
    }
  }

  const now = nowIso()
  const report: Report = {
    schemaVersion: 2,
    ...run,
    state: 'running',
    completedChapterIds: [],
    actionableFindingIdsByChapter: {},
    summary: {
      totalChapterCount: 0,
      completedChapterCount: 0,
      deterministicCompletedChapterCount: 0,
      aiCompletedChapterCount: 0,
      actionableCount: 0,
      diagnosticCount: 0,
      incompleteCheckCount: 0,
      candidateCount: 0,
      validatedCount: 0,
      mergedCount: 0,
      suppressedCount: 0,
    },
    diagnostics: [],
    checks: definitionsFor(run).map(firstEntry),
    repairBundles: [],
    creativeProposals: [],
    auditEvents: [],
    retention: { detailTruncated: false, retainedAuditEventCount: 0, omittedAuditEventCount: 0 },
    createdAt: now,
    updatedAt: now,
  }
  refreshChapterReviewBatchSummary(report)
  return report
}

export function refreshChapterReviewBatchSummary(report: Report): void {
  report.summary = summarizeReviewBatch(report)
  report.retention.retainedAuditEventCount = report.auditEvents.length
  report.updatedAt = nowIso()
}

/** A failed check stays failed while other episodes start or retry it, so that its reason stays in sight. */
export function updateReviewCheckExecution(
  report: Report,
  checkId: string,
  { status, taskId, error }: { status: ReviewExecutionStatus; taskId?: string; error?: string },
): void {
  const check = findCheck(report, checkId)
  if (!check) return
  const isAttempt = status === 'running' || status === 'recovering'
  if (!(isAttempt && check.status === 'failed')) Object.assign(check, { status, error })
  check.taskId = taskId ?? check.taskId
  if (status === 'running') check.startedAt ??= nowIso()
  if (!isAttempt && status !== 'pending') check.completedAt = nowIso()
}

/** The check has covered these episodes too, and is completed when they were its last. */
export function cover(report: Report, check: ReviewExecutionCheck, chapterIds: readonly string[]): void {
  const checked = new Set([...check.checkedChapterIds, ...chapterIds])
  check.checkedChapterIds = [...checked]
  check.missingChapterIds = report.chapterIds.filter((id) => !checked.has(id))
  check.startedAt ??= nowIso()
  if (check.missingChapterIds.length === 0) {
    Object.assign(check, { status: 'completed', error: undefined, completedAt: nowIso() })
  } else if (check.status !== 'failed') Object.assign(check, { status: 'running', error: undefined })
}

/** An episode that was deleted since the run began has no part in it any more. */
export function leaveOut(report: Report, chapterId: string): void {
  report.chapterIds = report.chapterIds.filter((id) => id !== chapterId)
  for (const check of executionChecksOf(report)) {
    check.checkedChapterIds = check.checkedChapterIds.filter((id) => id !== chapterId)
    if (!check.missingChapterIds.includes(chapterId)) continue
    // A check that is under way or completed without a task is no valid record.
    check.taskId ||= `${report.batchId}:${check.id}`
    cover(report, check, [])
  }
}

interface ChannelOutcome {
  taskId: string
  chapterId: string
  candidateCount: number
  actionableCount: number
  truncated: boolean
}

/** An episode counts once, although a resumed run reports its saved stages again. */
export function applyEpisodeReviewChannelToBatchReport(report: Report, checkId: string, outcome: ChannelOutcome): void {
  const check = findCheck(report, checkId)
  if (!check || check.checkedChapterIds.includes(outcome.chapterId)) return
  check.taskId = outcome.taskId
  check.candidateCount += outcome.candidateCount
  check.validatedCount += outcome.candidateCount
  check.actionableCount += outcome.actionableCount
  check.truncated ||= outcome.truncated
  cover(report, check, [outcome.chapterId])
}

/** Every request numbers its events from one, and the store keeps one event per id: `source` tells them apart. */
export function addAuditEvents(report: Report, source: string, events: readonly ShortDramaReviewAuditEvent[]): void {
  if (events.length === 0) return
  const known = new Set(report.auditEvents.map(({ id }) => id))
  const named = events.map((event, index) => ({ ...event, id: `${source}:${index}:${event.id}` }))
  report.auditEvents.push(...named.filter(({ id }) => !known.has(id)))
}

/** The episodes are to repair a problem together. These have no card for it yet. */
export const withoutCard = ({ actionableFindingIdsByChapter: cards }: Report, one: Report['diagnostics'][number]) =>
  one.repairTargets.filter(({ chapterId }) => !cards[chapterId]?.some((id) => one.convertedFindingIds.includes(id)))

export function applyEpisodeReviewToBatchReport(
  report: Report,
  { chapterId, title }: { chapterId: string; title: string },
  cards: readonly Pick<ShortDramaReviewFinding, 'id' | 'kind' | 'crossChapter'>[],
  auditEvents: readonly ShortDramaReviewAuditEvent[],
): void {
  report.completedChapterIds = union(report.completedChapterIds, [chapterId])
  report.actionableFindingIdsByChapter[chapterId] = union(cards.map(({ id }) => id))
  for (const { id, kind, crossChapter } of cards) {
    const repaired = report.diagnostics.find((diagnostic) => diagnostic.id === crossChapter?.globalFindingId)
    if (!repaired || kind !== 'replace') continue
    repaired.convertedFindingIds = union(repaired.convertedFindingIds, [id])
    // What the author has decided meanwhile stays.
    if (repaired.status === 'open' && !withoutCard(report, repaired).length) repaired.status = 'converted'
  }
  const placed = auditEvents.map((event) => ({
    ...event,
    chapterId: event.chapterId || chapterId,
    chapterTitle: event.chapterTitle || title,
  }))
  addAuditEvents(report, chapterId, placed)
}

export function finalizeChapterReviewBatchReport(report: Report, state: 'completed' | 'stopped' | 'failed'): void {
  const open = executionChecksOf(report).filter(({ status }) => status !== 'completed')
  report.state = state === 'completed' && open.length ? 'partial-failure' : state
  if (state === 'completed') return
  for (const check of open.filter((one) => one.status === 'pending' || isUnderWay(one))) {
    check.status = state === 'stopped' ? 'cancelled' : 'failed'
    // A failed check without a task is no valid record.
    if (state === 'failed') check.taskId ||= `${report.batchId}:${check.id}`
  }
}
