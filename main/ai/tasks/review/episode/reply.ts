// Reads a model's review of one episode. Every candidate that makes no card leaves an audit event.
import { type AuditSeverity, type DimensionScore, readScore, readVerdict } from '@shared/ai/audit'
import { extractJsonObjectWithMeta } from '@shared/ai/extract-json'
import { readFlag } from '@shared/ai/reply-values'
import { normalizeExecutionChecks } from '@shared/review/guards'
import { isNonActionableReviewFormatFinding } from '@shared/review/layout-findings'
import type { ShortDramaReviewResult } from '@shared/review/results'
import type { ShortDramaReviewAuditEvent, ShortDramaReviewFinding } from '@shared/review/types'
import { MAX_SHORT_DRAMA_REVIEW_FINDINGS, REVIEW_DIMENSIONS, type ReviewCategory } from '@shared/review/vocabulary'
import { asList, asRecord, asText, isRecord, trimmedText } from '@shared/values'
import { normalizeFinding, type OwnCategories, stableFindingId } from './findings'

const [CONTRACT, MOTIVES, EMOTION, PACING, CRAFT] = REVIEW_DIMENSIONS
export const CRAFT_DIMENSION = CRAFT

export const NOT_SCORED = '模型没有给出这一项的评分。'

const DIMENSION_BY_CATEGORY: Record<ReviewCategory, string> = {
  'type-fit': CONTRACT,
  'project-constraint': CONTRACT,
  'event-closure': CONTRACT,
  continuity: MOTIVES,
  'emotional-reward': EMOTION,
  'information-or-relationship': EMOTION,
  hook: PACING,
  dialogue: CRAFT,
  format: CRAFT,
  filmable: CRAFT,
  typo: CRAFT,
  wording: CRAFT,
  punctuation: CRAFT,
  grammar: CRAFT,
}

const SCORE_CAPS: Record<AuditSeverity, number> = { critical: 4, warning: 7, hint: 9 }

function readDimension(entry: unknown): DimensionScore | undefined {
  const { dimension, comment, ...given } = asRecord(entry)
  const score = readScore(given.score)
  if (score === undefined) return undefined
  return { dimension: trimmedText(dimension), score, comment: trimmedText(comment) }
}

/** By name, else by position; never better than the worst card of the dimension allows. */
function normalizeReviewDimensionScores(scores: unknown, findings: ShortDramaReviewFinding[]): DimensionScore[] {
  const given = asList(scores).map(readDimension)
  return REVIEW_DIMENSIONS.map((dimension, position) => {
    const entry = given.findLast((score) => score?.dimension === dimension) ?? given[position]
    const related = findings.filter(({ category }) => DIMENSION_BY_CATEGORY[category] === dimension)
    const count = related.length ? `发现 ${related.length} 项有原文证据的问题。` : '未发现可定位问题。'
    const score = Math.min(entry?.score ?? 0, ...related.map(({ severity }) => SCORE_CAPS[severity]))
    return { dimension, score, comment: entry ? entry.comment || count : NOT_SCORED }
  })
}

type EventFields = Pick<ShortDramaReviewAuditEvent, 'id' | 'reason' | 'detail'> & Partial<ShortDramaReviewAuditEvent>

export function auditEvent(
  { title, sourceText }: Pick<ShortDramaReviewFinding, 'title' | 'sourceText'>,
  fields: EventFields,
): ShortDramaReviewAuditEvent {
  return { channel: 'language', chapterId: '', chapterTitle: '', title, sourceText, unverified: false, ...fields }
}

function layoutEvent(finding: ShortDramaReviewFinding, index: number) {
  return auditEvent(finding, {
    id: `review-audit-format-${index + 1}-${finding.id}`,
    reason: 'non-actionable-format',
    detail: '该候选属于不影响拍摄执行的格式偏好，未生成修改卡。',
  })
}

function droppedEvent(candidate: unknown, index: number) {
  const { title, sourceText, explanation } = asRecord(candidate)
  return auditEvent(
    { title: trimmedText(title) || '无效模型候选', sourceText: asText(sourceText) },
    {
      id: `review-audit-invalid-output-${index + 1}`,
      reason: 'invalid-output',
      detail: trimmedText(explanation) || '返回结构不符合可安全采纳的改稿卡要求，本轮未采用。',
      unverified: true,
    },
  )
}

function surplusEvent(finding: ShortDramaReviewFinding, index: number) {
  return auditEvent(finding, {
    id: `review-audit-output-budget-${index + 1}-${finding.id}`,
    reason: 'budget-limit',
    detail: `返回候选超过单集 ${MAX_SHORT_DRAMA_REVIEW_FINDINGS} 条保存上限，这条候选已记入检查报告。`,
  })
}

export const NO_REVIEW = '缺少 review 对象，上一轮有效审阅不会被此结果覆盖。'

/** Nothing for a reply without a review; throws for one without JSON. */
export function readEpisodeReview(
  reply: string,
  episode: string,
  own?: OwnCategories,
): ShortDramaReviewResult | undefined {
  const { data, salvaged } = extractJsonObjectWithMeta(reply)
  const { review } = data
  if (!isRecord(review)) return undefined

  const candidates = asList(Array.isArray(review.candidates) ? review.candidates : review.findings)
  const read = candidates.map((candidate, index) => normalizeFinding(candidate, index, episode, own))
  const cards = read.filter((card) => card !== undefined)
  const actionable = cards.filter((card) => !isNonActionableReviewFormatFinding(card))
  const findings = actionable.slice(0, MAX_SHORT_DRAMA_REVIEW_FINDINGS)
  const surplus = actionable.slice(MAX_SHORT_DRAMA_REVIEW_FINDINGS)

  const claimed = readVerdict(review.qualityStatus) ?? 'needs-revision'
  const withCards = claimed === 'pass' && findings.length > 0 ? 'needs-revision' : claimed
  return {
    review: {
      qualityStatus: findings.some(({ severity }) => severity === 'critical') ? 'fail' : withCards,
      dimensionScores: normalizeReviewDimensionScores(review.dimensionScores, findings),
      findings,
      truncated: readFlag(review.truncated) || salvaged || surplus.length > 0,
    },
    auditEvents: [
      ...cards.filter(isNonActionableReviewFormatFinding).map(layoutEvent),
      ...candidates.filter((_, index) => !read[index]).map(droppedEvent),
      ...surplus.map(surplusEvent),
    ],
    checks: normalizeExecutionChecks(data.checks),
  }
}

/** Never passes the validation, so it leads to the repair pass and never into the store. */
export function buildInvalidReview(reason: string): ShortDramaReviewResult {
  const finding: ShortDramaReviewFinding = {
    id: stableFindingId(reason, 0),
    severity: 'critical',
    category: 'format',
    kind: 'diagnostic',
    status: 'pending',
    title: '审阅结果无效',
    explanation: reason,
    sourceText: '',
    replacementText: '',
    prefixText: '',
    suffixText: '',
    locationHint: '审阅结果',
  }
  return {
    review: { qualityStatus: 'fail', dimensionScores: [], findings: [finding], truncated: false },
    auditEvents: [],
    checks: [],
  }
}

export function withFindings(result: ShortDramaReviewResult, findings: ShortDramaReviewFinding[]) {
  return { ...result, review: { ...result.review, findings } }
}

/** The first `limit` cards, those that carry a repair across episodes before the others, and what is left over. */
export function withinBudget(result: ShortDramaReviewResult, limit: number) {
  const { findings, truncated } = result.review
  const ranked = [...findings.filter((card) => card.crossChapter), ...findings.filter((card) => !card.crossChapter)]
  const review = { ...result.review, findings: ranked.slice(0, limit), truncated: truncated || ranked.length > limit }
  return { kept: { ...result, review }, surplus: ranked.slice(limit) }
}
