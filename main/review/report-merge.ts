// Saves of one report arrive with different ages. The stored report only moves forward.
import { isExecutionCheck } from '@shared/review/guards'
import { summarizeReviewBatch } from '@shared/review/summary'
import type {
  ShortDramaReviewBatchReport as Report,
  ShortDramaReviewAuditEvent,
  ShortDramaReviewCheck,
  ShortDramaReviewDiagnostic,
} from '@shared/review/types'
import { MAX_SHORT_DRAMA_REVIEW_BATCH_BYTES, type ReviewExecutionStatus } from '@shared/review/vocabulary'

/**
 * Failed and cancelled share a rank, so either can replace the other. Completed stands above all,
 * so a late save of the same task cannot undo it.
 */
const STATUS_RANK: Record<ReviewExecutionStatus, number> = {
  pending: 0,
  running: 1,
  recovering: 2,
  failed: 3,
  cancelled: 3,
  completed: 4,
}

const COUNTERS = [
  'candidateCount',
  'validatedCount',
  'actionableCount',
  'diagnosticCount',
  'mergedCount',
  'suppressedCount',
] as const

/**
 * Keeps the order of first appearance and takes a missing list as empty.
 */
const union = (first: readonly string[] = [], second: readonly string[] = []) => [...new Set([...first, ...second])]
const idOf = ({ id }: { id: string }) => id

/** Entries keep the place at which their key first stood. */
function mergeLists<T>(existing: T[], incoming: T[], keyOf: (entry: T) => string, merge: (old: T, next: T) => T): T[] {
  const merged = new Map<string, T>()
  for (const entry of [...existing, ...incoming]) {
    const old = merged.get(keyOf(entry))
    // Setting a key that a Map already holds leaves its position alone, which is what keeps the
    // order. Merging [a, b] with a newer b and c gives a, the merged b, then c.
    merged.set(keyOf(entry), old ? merge(old, entry) : entry)
  }
  return [...merged.values()]
}

function mergeReviewCheck(previous: ShortDramaReviewCheck, incoming: ShortDramaReviewCheck): ShortDramaReviewCheck {
  if (!isExecutionCheck(previous) || !isExecutionCheck(incoming)) return incoming
  const isUnderWay = incoming.status === 'running' || incoming.status === 'recovering'
  // A retry may move the status back: failed (3) gives way to running (1) if the task id is a new
  // one. Without a new id, a running that arrives after completed is taken for an old save and
  // ignored.
  const isNewAttempt = isUnderWay && Boolean(incoming.taskId) && incoming.taskId !== previous.taskId
  const advances = isNewAttempt || STATUS_RANK[incoming.status] >= STATUS_RANK[previous.status]
  const status = advances ? incoming.status : previous.status
  const checkedBefore = new Set(previous.checkedChapterIds)
  // The incoming fields win unless named below. An episode checked earlier is no longer missing:
  // with 1 and 2 checked before, an incoming missing list of 2 and 3 becomes just 3. The error
  // goes once the merged status is completed, even if the incoming check still carries one.
  const merged = {
    ...previous,
    ...incoming,
    status,
    taskId: incoming.taskId || previous.taskId,
    checkedChapterIds: union(previous.checkedChapterIds, incoming.checkedChapterIds),
    missingChapterIds: incoming.missingChapterIds.filter((id) => !checkedBefore.has(id)),
    truncated: previous.truncated || incoming.truncated,
    startedAt: incoming.startedAt || previous.startedAt,
    completedAt: incoming.completedAt || previous.completedAt,
    error: status === 'completed' ? undefined : incoming.error || previous.error,
  }
  // An older save may bring lower counts, so the higher one stands: 5 stored and 3 sent gives 5. A
  // count missing on both sides becomes 0.
  for (const counter of COUNTERS) merged[counter] = Math.max(previous[counter] ?? 0, incoming[counter] ?? 0)
  return merged
}

function mergeChecks(existing: ShortDramaReviewCheck[], incoming: ShortDramaReviewCheck[]): ShortDramaReviewCheck[] {
  // The incoming list goes first, so its order leads and checks found only in the store follow at
  // the end. The callback swaps the pair back, because mergeReviewCheck expects the stored check
  // as the previous one.
  return mergeLists(incoming, existing, idOf, (sent, stored) => mergeReviewCheck(stored, sent))
}

/**
 * Only the four decision fields are carried over from the stored diagnostic; its other content
 * comes from the incoming one. At equal times the incoming decision wins.
 */
function keepLaterDecision(old: ShortDramaReviewDiagnostic, next: ShortDramaReviewDiagnostic) {
  const { status, statusUpdatedAt, disposition, convertedFindingIds } = old
  return statusUpdatedAt > next.statusUpdatedAt
    ? { ...next, status, statusUpdatedAt, disposition, convertedFindingIds }
    : next
}

/**
 * Times are compared as text, which follows time as long as they share one ISO form. On a tie the
 * second argument wins.
 */
function laterOf<T extends { updatedAt: string }>(old: T, next: T): T {
  return old.updatedAt > next.updatedAt ? old : next
}

function mergeByUpdatedAt<T extends { id: string; updatedAt: string }>(existing: T[], incoming: T[]): T[] {
  return mergeLists(existing, incoming, idOf, laterOf)
}

// Every channel of every episode numbers its events from 1, so the id alone would make them one.
const eventKey = ({ id, chapterId, channel }: ShortDramaReviewAuditEvent) => `${id}|${chapterId}|${channel}`

/** No completed run begins again, and a page that has not changed the state may not know what it is by now. */
function mergeState(existing: Report, incoming: Report, stateBefore: unknown): Report['state'] {
  // If the page started from running and still sends running, it has decided nothing, and whatever
  // is stored stays. Without `stateBefore` the incoming state is taken, unless the stored one is
  // completed.
  return existing.state === 'completed' || incoming.state === stateBefore ? existing.state : incoming.state
}

/** `stateBefore` is the state from which the page has gone on. */
export function mergeConcurrentBatchReport(existing: Report | null, incoming: Report, stateBefore?: unknown): Report {
  // With nothing stored, or a report of another schema version, there is no common ground for
  // merging and the incoming report is taken whole.
  if (!existing || existing.schemaVersion !== incoming.schemaVersion) return incoming
  // The findings of both sides are joined for each episode: c1 with [a] and c1 with [a, b] give c1
  // with [a, b]. An episode known to one side only keeps its list.
  const findingIds = mergeLists(
    Object.entries(existing.actionableFindingIdsByChapter),
    Object.entries(incoming.actionableFindingIdsByChapter),
    ([chapterId]) => chapterId,
    ([chapterId, old], [, next]): [string, string[]] => [chapterId, union(old, next)],
  )
  const episodes = new Set(incoming.chapterIds)
  const auditEvents = mergeLists(existing.auditEvents, incoming.auditEvents, eventKey, (_old, next) => next)
  // A field of the report that is not named below comes from the incoming side unmerged, so a new
  // field that must survive older saves needs its own line here. Omitted events take the larger
  // count, not the sum, because both sides may count the same events: 40 and 30 give 40.
  const merged: Report = {
    ...incoming,
    state: mergeState(existing, incoming, stateBefore),
    completedChapterIds: union(existing.completedChapterIds, incoming.completedChapterIds),
    // An episode that was deleted has left the report, and with it what was checked of it.
    checks: mergeChecks(existing.checks, incoming.checks).map((check) => ({
      ...check,
      checkedChapterIds: check.checkedChapterIds.filter((id) => episodes.has(id)),
    })),
    diagnostics: mergeLists(existing.diagnostics, incoming.diagnostics, idOf, keepLaterDecision),
    actionableFindingIdsByChapter: Object.fromEntries(findingIds),
    auditEvents,
    repairBundles: mergeByUpdatedAt(existing.repairBundles, incoming.repairBundles),
    creativeProposals: mergeByUpdatedAt(existing.creativeProposals, incoming.creativeProposals),
    emotionRhythm: incoming.emotionRhythm ?? existing.emotionRhythm,
    retention: {
      detailTruncated: Boolean(existing.retention.detailTruncated || incoming.retention.detailTruncated),
      retainedAuditEventCount: auditEvents.length,
      omittedAuditEventCount: Math.max(omittedEvents(existing), omittedEvents(incoming)),
    },
    updatedAt: laterOf(existing, incoming).updatedAt,
  }
  // The summary is worked out again from the merged content, since the one sent describes only
  // what the page knew.
  return merged.schemaVersion === 2 ? { ...merged, summary: summarizeReviewBatch(merged) } : merged
}

const omittedEvents = ({ retention }: Report) => retention.omittedAuditEventCount ?? 0

/** Drops the oldest audit events until the text fits: a tenth at a time, since each pass writes the whole report. */
export function reportJsonWithinLimit(report: Report, maxBytes = MAX_SHORT_DRAMA_REVIEW_BATCH_BYTES): string {
  let json = JSON.stringify(report)
  let { auditEvents } = report
  while (Buffer.byteLength(json) > maxBytes) {
    if (auditEvents.length === 0) throw new Error('审阅批次报告超过本地保存上限')
    // Rounding up drops at least one event on each pass, so the loop ends: 95 events lose 10 and
    // leave 85, and a single event leaves none.
    auditEvents = auditEvents.slice(Math.ceil(auditEvents.length / 10))
    // Counted from the original report on each pass, so nothing is counted twice. With 5 omitted
    // earlier and 95 events cut to 85, the count is 5 + 95 - 85 = 15.
    const retention = {
      detailTruncated: true,
      retainedAuditEventCount: auditEvents.length,
      omittedAuditEventCount: omittedEvents(report) + report.auditEvents.length - auditEvents.length,
    }
    json = JSON.stringify({ ...report, auditEvents, retention })
  }
  return json
}
