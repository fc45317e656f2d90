// Several range reviews as one.
import type { QualityStatus } from '@shared/ai/audit'
import { lastOfEach, uniqueTrimmedList } from '@shared/values'
import type { RangeFinding, RangeReview } from './results'

export function findingKey({ category, title, chapterIds }: Pick<RangeFinding, 'category' | 'title' | 'chapterIds'>) {
  return [category, title, chapterIds.toSorted().join()].join('|')
}

function worstStatus(reviews: readonly RangeReview[]): QualityStatus {
  if (reviews.some(({ qualityStatus }) => qualityStatus === 'fail')) return 'fail'
  const isClean = reviews.every(({ qualityStatus, findings }) => qualityStatus === 'pass' && findings.length === 0)
  return isClean ? 'pass' : 'needs-revision'
}

export function mergeSpecialtyReviews(reviews: readonly RangeReview[]): RangeReview | undefined {
  const [first] = reviews
  if (!first) return undefined
  const distinct = (pick: (review: RangeReview) => string | string[]) => uniqueTrimmedList(reviews.flatMap(pick))
  const scores = reviews.flatMap((review) => review.dimensionScores).sort((a, b) => a.score - b.score)
  const findings = reviews.flatMap((review) => review.findings)
  const ledger = reviews.flatMap((review) => review.emotionRhythmLedger ?? [])
  const emotionBaseline = reviews.find((review) => review.emotionBaseline)?.emotionBaseline
  return {
    qualityStatus: worstStatus(reviews),
    summary: distinct((review) => review.summary).join('\n'),
    storyContract: distinct((review) => review.storyContract)[0] ?? '',
    timeline: distinct((review) => review.timeline),
    characterStateLedger: distinct((review) => review.characterStateLedger),
    relationshipLedger: distinct((review) => review.relationshipLedger),
    setupAndPayoffLedger: distinct((review) => review.setupAndPayoffLedger),
    findings: lastOfEach(findings, (finding) => `${finding.specialtyId}|${findingKey(finding)}`),
    dimensionScores: first.dimensionScores.map((own) => scores.find((one) => one.dimension === own.dimension) ?? own),
    ...(emotionBaseline && { emotionBaseline, emotionRhythmLedger: lastOfEach(ledger, ({ chapterId }) => chapterId) }),
  }
}
