// Changes to the review of one episode. Each answers a new record.
import { nowIso } from '@shared/values'
import type { EpisodeReview } from './results'
import type { ChapterReviewSession, ShortDramaReviewFinding } from './types'

/** The code of the failure to read a record that only a new review can replace. */
export const REVIEW_DAMAGED = 'REVIEW_DAMAGED'

/** The code of a refused save: another page has saved the review since this one read it. */
export const REVIEW_OUTDATED = 'REVIEW_OUTDATED'

export type ReviewedEpisode = Pick<ChapterReviewSession, 'projectId' | 'chapterId' | 'sourceContentHash'>

export function startSession(
  { projectId, chapterId, sourceContentHash }: ReviewedEpisode,
  { qualityStatus = 'pass', dimensionScores = [], findings = [], truncated = false }: Partial<EpisodeReview>,
): ChapterReviewSession {
  const now = nowIso()
  return {
    projectId,
    chapterId,
    sourceContentHash,
    lastObservedContentHash: sourceContentHash,
    qualityStatus,
    dimensionScores,
    findings,
    truncated,
    createdAt: now,
    updatedAt: now,
  }
}

export function withAddedCards(session: ChapterReviewSession, cards: readonly ShortDramaReviewFinding[]) {
  const needsRevision = cards.length > 0 && session.qualityStatus === 'pass'
  const qualityStatus = needsRevision ? 'needs-revision' : session.qualityStatus
  return { ...session, qualityStatus, findings: [...session.findings, ...cards] } satisfies ChapterReviewSession
}

export function withCard(
  session: ChapterReviewSession,
  id: string,
  fields: Partial<ShortDramaReviewFinding>,
): ChapterReviewSession {
  return { ...session, findings: session.findings.map((card) => (card.id === id ? { ...card, ...fields } : card)) }
}

/** A repair across episodes outlasts a review that doesn't read them together. */
export const isLastingRepair = (card: ShortDramaReviewFinding, readsRange: boolean): boolean =>
  !!card.repairBundleId || (!readsRange && !!card.crossChapter)
