// Takes out of a range review whatever the episodes' text does not bear out.
import type { ScopeChapter } from '@shared/ai/tasks/review'
import type { AiTaskContext } from '@shared/ai/types'
import type { CausalRepair, RangeFinding, RangeReviewResult } from '@shared/review/results'
import type { EmotionLedgerEntry, PlannedRepairTarget } from '@shared/review/types'
import { asRecord, dropUndefined, recordList, trimmedText } from '@shared/values'
import { episodesOfPlan, normalizeEmotionBaseline, normalizeEmotionRhythmLedger } from './reply'

export type RangeContext = AiTaskContext<'short-drama-review-global'>

export function scopeChaptersOf({ scopeChapters }: { scopeChapters?: unknown }): ScopeChapter[] {
  return recordList(scopeChapters)
    .map(({ chapterId, title, summary, content }) => ({
      chapterId: trimmedText(chapterId),
      title: trimmedText(title),
      summary: trimmedText(summary),
      content: trimmedText(content),
    }))
    .filter(({ chapterId }) => chapterId)
}

type Scope = Map<string, ScopeChapter & { position: number }>

/** The episode, when it is in the scope, has that title if one is given, and holds the quotation. */
function episodeQuoted(scope: Scope, chapterId: string, title: string, quotation: string) {
  const episode = scope.get(chapterId)
  return episode && (!title || title === episode.title) && episode.content.includes(quotation) ? episode : undefined
}

/** A cause cannot be supplied after its effect. */
const mayFollowEvent = ({ role }: PlannedRepairTarget) => role === 'event-adjustment' || role === 'consequence'

function verifiedPlan(plan: CausalRepair | undefined, scope: Scope): CausalRepair | undefined {
  const event = plan && episodeQuoted(scope, plan.eventChapterId, plan.eventChapterTitle, plan.eventEvidence)
  if (!plan || !event) return undefined
  const existingEvidence = plan.existingEvidence.flatMap((entry) => {
    const episode = episodeQuoted(scope, entry.chapterId, entry.chapterTitle, entry.evidence)
    return episode ? [{ ...entry, chapterTitle: episode.title }] : []
  })
  const repairTargets = plan.repairTargets.flatMap((target) => {
    const episode = episodeQuoted(scope, target.chapterId, target.chapterTitle, target.anchorText)
    const isInTime = episode && (episode.position <= event.position || mayFollowEvent(target))
    return isInTime ? [{ ...target, chapterTitle: episode.title }] : []
  })
  if (repairTargets.length === 0) return undefined
  return { ...plan, eventChapterTitle: event.title, existingEvidence, repairTargets }
}

function verifiedFinding(finding: RangeFinding, scope: Scope): RangeFinding {
  const causalRepair = verifiedPlan(finding.causalRepair, scope)
  const chapterIds = [
    ...new Set([...finding.chapterIds.filter((id) => scope.has(id)), ...episodesOfPlan(causalRepair)]),
  ]
  return dropUndefined({ ...finding, chapterIds, causalRepair })
}

function verifiedLedger(entries: EmotionLedgerEntry[], scope: Scope): EmotionLedgerEntry[] {
  return entries.filter(({ chapterId, chapterTitle, evidence }) =>
    evidence.every((quotation) => episodeQuoted(scope, chapterId, chapterTitle, quotation)),
  )
}

/** A synthesis sees no whole episodes, so its ledger is that of its chunks, which were checked against the text. */
function ledgerOfChunks({ chunkReviews }: RangeContext): EmotionLedgerEntry[] {
  const entries = recordList(chunkReviews).flatMap((review) => normalizeEmotionRhythmLedger(review.emotionRhythmLedger))
  return normalizeEmotionRhythmLedger([...new Map(entries.map((entry) => [entry.chapterId, entry])).values()])
}

export function sanitizeGlobalReviewWithInput(
  result: RangeReviewResult,
  { context }: { context: RangeContext },
): RangeReviewResult {
  const chapters = scopeChaptersOf(context)
  if (chapters.length === 0) return result
  const scope: Scope = new Map(chapters.map((chapter, position) => [chapter.chapterId, { ...chapter, position }]))
  const review = result.globalReview
  const confirmedBaseline = normalizeEmotionBaseline(asRecord(context.reviewContextSnapshot).emotionBaseline)
  const ledgers = [ledgerOfChunks(context), verifiedLedger(review.emotionRhythmLedger ?? [], scope)]
  const globalReview = dropUndefined({
    ...review,
    findings: review.findings.map((finding) => verifiedFinding(finding, scope)),
    emotionBaseline: confirmedBaseline ?? review.emotionBaseline,
    emotionRhythmLedger: ledgers.find((ledger) => ledger.length > 0),
  })
  return { ...result, globalReview }
}
