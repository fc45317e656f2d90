// Takes out of a range review whatever the episodes' text does not bear out.
import type { ScopeChapter } from '@shared/ai/tasks/review'
import type { AiTaskContext } from '@shared/ai/types'
import type { CausalRepair, RangeFinding, RangeReviewResult } from '@shared/review/results'
import type { EmotionLedgerEntry, PlannedRepairTarget } from '@shared/review/types'
import { createQuotationReader } from '@shared/text/flexible-range'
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

interface ReadEpisode extends ScopeChapter {
  position: number
  /** A quotation with the marks that the text has. */
  asWritten(quotation: string): string
}

type Scope = Map<string, ReadEpisode>

/** The passage, when its episode is in the scope, has that title if one is given, and holds the quotation. */
function findPassage(scope: Scope, chapterId: string, title: string, quotation: string) {
  const episode = scope.get(chapterId)
  const quote = episode?.asWritten(quotation) ?? ''
  return episode?.content.includes(quote) && (!title || title === episode.title) ? { episode, quote } : undefined
}

/** A cause cannot be supplied after its effect. */
const mayFollowEvent = ({ role }: PlannedRepairTarget) => role === 'event-adjustment' || role === 'consequence'

function verifiedPlan(plan: CausalRepair | undefined, scope: Scope): CausalRepair | undefined {
  const event = plan && findPassage(scope, plan.eventChapterId, plan.eventChapterTitle, plan.eventEvidence)
  if (!plan || !event) return undefined
  const existingEvidence = plan.existingEvidence.flatMap((entry) => {
    const passage = findPassage(scope, entry.chapterId, entry.chapterTitle, entry.evidence)
    return passage ? [{ ...entry, chapterTitle: passage.episode.title, evidence: passage.quote }] : []
  })
  const repairTargets = plan.repairTargets.flatMap((target) => {
    const passage = findPassage(scope, target.chapterId, target.chapterTitle, target.anchorText)
    const isInTime = passage && (passage.episode.position <= event.episode.position || mayFollowEvent(target))
    return isInTime ? [{ ...target, chapterTitle: passage.episode.title, anchorText: passage.quote }] : []
  })
  if (repairTargets.length === 0) return undefined
  const { episode, quote } = event
  return { ...plan, eventChapterTitle: episode.title, eventEvidence: quote, existingEvidence, repairTargets }
}

function verifiedFinding(finding: RangeFinding, scope: Scope): RangeFinding {
  const causalRepair = verifiedPlan(finding.causalRepair, scope)
  const chapterIds = [
    ...new Set([...finding.chapterIds.filter((id) => scope.has(id)), ...episodesOfPlan(causalRepair)]),
  ]
  // Which of its episodes a quotation is from is not said, and what stands in none is shown as missing.
  const episodes = chapterIds.flatMap((id) => scope.get(id) ?? [])
  const isQuoted = (quotation: string) => episodes.some(({ content }) => content.includes(quotation))
  const evidence = finding.evidence.map((quotation) => {
    if (isQuoted(quotation)) return quotation
    return episodes.map(({ asWritten }) => asWritten(quotation)).find(isQuoted) ?? quotation
  })
  return dropUndefined({ ...finding, chapterIds, evidence, causalRepair })
}

function verifiedLedger(entries: EmotionLedgerEntry[], scope: Scope): EmotionLedgerEntry[] {
  return entries.flatMap((entry) => {
    const passages = entry.evidence.map((quotation) =>
      findPassage(scope, entry.chapterId, entry.chapterTitle, quotation),
    )
    const evidence = passages.flatMap((passage) => passage?.quote ?? [])
    return evidence.length === passages.length ? [{ ...entry, evidence }] : []
  })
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
  const scope: Scope = new Map(
    chapters.map((chapter, position) => {
      const asWritten = createQuotationReader(chapter.content)
      return [chapter.chapterId, { ...chapter, position, asWritten }]
    }),
  )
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
