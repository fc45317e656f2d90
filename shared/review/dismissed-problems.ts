// A problem across episodes that the author has judged to be none stays so in later deep reviews, whatever the model calls
// it by then: what it quotes tells it again.
import { withoutMarks } from './quotations'
import { findingKey } from './range-merge'
import type { RangeFinding, RangeReview } from './results'
import type { ShortDramaReviewBatchReport, ShortDramaReviewDiagnostic } from './types'

const MIN_QUOTE_LENGTH = 4

type Problem = Pick<RangeFinding, 'category' | 'title' | 'chapterIds'> & {
  evidence: readonly (string | { evidence: string })[]
}

const quotesOf = ({ evidence }: Problem) =>
  new Set(
    evidence
      .map((entry) => withoutMarks(typeof entry === 'string' ? entry : entry.evidence))
      .filter(({ length }) => length >= MIN_QUOTE_LENGTH),
  )

function isSameProblem(problem: Problem, other: Problem): boolean {
  if (findingKey(problem) === findingKey(other)) return true
  const [quotes, others] = [quotesOf(problem), quotesOf(other)]
  const shared = [...quotes].filter((quote) => others.has(quote)).length
  // A line that contradicts two others makes two problems.
  return problem.category === other.category && shared * 2 > Math.min(quotes.size, others.size)
}

export const findDismissed = ({ dismissedBefore = [] }: ShortDramaReviewBatchReport, problem: Problem) =>
  dismissedBefore.find((dismissed) => isSameProblem(dismissed, problem))

/** What the next deep review must know. The author may have reopened a problem since. */
export function dismissedIn(report: ShortDramaReviewBatchReport): ShortDramaReviewDiagnostic[] {
  const { diagnostics, dismissedBefore = [] } = report
  const earlier = dismissedBefore.filter((dismissed) => !diagnostics.some((one) => isSameProblem(one, dismissed)))
  const dismissed = diagnostics.filter(({ status }) => status === 'dismissed')
  // Beside another problem with the same lines, which the author has kept, only its name tells it again.
  const isBesideKept = (one: Problem) =>
    diagnostics.some((other) => !dismissed.includes(other) && isSameProblem(other, one))
  return [...dismissed.map((one) => (isBesideKept(one) ? { ...one, evidence: [] } : one)), ...earlier]
}

/** The episodes must not be told to repair what is no problem. */
export const withoutDismissed = (report: ShortDramaReviewBatchReport, review: RangeReview): RangeReview => ({
  ...review,
  findings: review.findings.filter((finding) => !findDismissed(report, finding)),
})
