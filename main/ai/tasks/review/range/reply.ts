// Reads a model's review of a range of episodes.
import { type DimensionScore, readScore, readSeverity, readVerdict } from '@shared/ai/audit'
import { extractJsonObject } from '@shared/ai/extract-json'
import type { EmotionBaseline } from '@shared/review/basis'
import {
  CAUSAL_LINK_LABELS,
  CAUSAL_LINKS,
  REPAIR_STRATEGIES,
  REPAIR_STRATEGY_LABELS,
  readTerm,
} from '@shared/review/range-vocabulary'
import type { CausalRepair, RangeFinding, RangeReviewResult } from '@shared/review/results'
import type { EmotionLedgerEntry, PlannedRepairTarget } from '@shared/review/types'
import {
  EMOTION_PHASES,
  isShortDramaReviewRepairRole,
  MAX_EMOTION_LEDGER_ENTRIES,
  REPAIR_ROLE_LABELS,
  REVIEW_CATEGORIES,
  REWARD_STRENGTHS,
} from '@shared/review/vocabulary'
import {
  asList,
  asRecord,
  dropUndefined,
  isOneOf,
  isRecord,
  recordList,
  trimmedList,
  trimmedText,
  type UnknownRecord,
  uniqueTrimmedList,
} from '@shared/values'
import { MAX_MISSING_LINKS } from '../episode/duties'
import {
  digestOf,
  MAX_PURPOSE_LENGTH,
  MAX_RELATED_CHAPTERS,
  MAX_REPLACEMENT_LENGTH,
  normalizeCategory,
  type OwnCategories,
} from '../episode/findings'
import { auditEvent } from '../episode/reply'

export const MAX_GLOBAL_FINDINGS = 40
const MAX_QUOTES = 12
const MAX_TARGETS = 8
const MAX_REASON_LENGTH = 800

const CONTINUITY_DIMENSION = '时间线、伏笔与连续性'
export const GLOBAL_DIMENSIONS = [
  '故事契约与阶段结构',
  '人物、关系与动机',
  CONTINUITY_DIMENSION,
  '情绪曲线、节奏与钩子',
  '调度与可拍性',
]
const COMBINED_CONTINUITY_DIMENSION_ALIASES = [
  '时间线',
  '伏笔',
  '连续性',
  '伏笔与回收',
  '时间线与连续性',
  '伏笔与连续性',
]

const episodeOf = (entry: UnknownRecord) => ({
  chapterId: trimmedText(entry.chapterId),
  chapterTitle: trimmedText(entry.chapterTitle),
})

function normalizeCausalRepairTarget(given: UnknownRecord): PlannedRepairTarget[] {
  const role = readTerm(given.role, REPAIR_ROLE_LABELS)
  const target = {
    ...episodeOf(given),
    strategy: readTerm(given.strategy, REPAIR_STRATEGY_LABELS),
    purpose: trimmedText(given.purpose, MAX_PURPOSE_LENGTH),
    anchorText: trimmedText(given.anchorText, MAX_REPLACEMENT_LENGTH),
    factsUsed: trimmedList(given.factsUsed, { maxItems: 12 }),
  }
  const isWhole = target.chapterId && target.purpose && target.anchorText && REPAIR_STRATEGIES.includes(target.strategy)
  return isWhole && isShortDramaReviewRepairRole(role) ? [{ ...target, role }] : []
}

function normalizeCausalRepair(value: unknown): CausalRepair | undefined {
  const given = asRecord(value)
  const links = asList(given.missingLinks).slice(0, MAX_MISSING_LINKS)
  const plan = {
    eventChapterId: trimmedText(given.eventChapterId),
    eventChapterTitle: trimmedText(given.eventChapterTitle),
    eventEvidence: trimmedText(given.eventEvidence),
    missingLinks: links.map((link) => readTerm(link, CAUSAL_LINK_LABELS)).filter((link) => CAUSAL_LINKS.includes(link)),
    existingEvidence: recordList(given.existingEvidence)
      .map((entry) => ({ ...episodeOf(entry), evidence: trimmedText(entry.evidence) }))
      .filter(({ chapterId, evidence }) => chapterId && evidence)
      .slice(0, MAX_QUOTES),
    repairTargets: recordList(given.repairTargets).flatMap(normalizeCausalRepairTarget).slice(0, MAX_TARGETS),
  }
  const hasEvent = plan.eventChapterId && plan.eventEvidence
  return hasEvent && plan.missingLinks.length > 0 && plan.repairTargets.length > 0 ? plan : undefined
}

export function episodesOfPlan(plan: CausalRepair | undefined): string[] {
  if (!plan) return []
  return [plan.eventChapterId, ...[...plan.existingEvidence, ...plan.repairTargets].map(({ chapterId }) => chapterId)]
}

function normalizeRangeFinding(given: unknown, own: OwnCategories): RangeFinding | undefined {
  if (!isRecord(given)) return undefined
  const severity = readSeverity(given.severity)
  const reason = trimmedText(given.explanation) || trimmedText(given.reason) || trimmedText(given.analysis)
  const title = trimmedText(given.title) || trimmedText(given.problem) || trimmedText(reason, 80)
  const explanation = reason || title
  const causalRepair = normalizeCausalRepair(given.causalRepair)
  const named = trimmedList(given.chapterIds, { maxItems: MAX_RELATED_CHAPTERS })
  const chapterIds = uniqueTrimmedList([...named, given.chapterId, ...episodesOfPlan(causalRepair)], {
    maxItems: MAX_RELATED_CHAPTERS,
  })
  if (!title || chapterIds.length === 0) return undefined
  const seed = [severity, trimmedText(given.category), title, explanation, ...chapterIds].join('|')
  return {
    id: `range-${digestOf(seed)}`,
    severity,
    category: normalizeCategory(given.category, own),
    title,
    explanation,
    chapterIds,
    evidence: trimmedList(given.evidence, { maxItems: MAX_QUOTES }),
    rootCause: trimmedText(trimmedText(given.rootCause) || explanation, MAX_REASON_LENGTH),
    impact: trimmedText(trimmedText(given.impact) || explanation, MAX_REASON_LENGTH),
    requiresCreativeDecision: given.requiresCreativeDecision === true,
    creativeDecisionReason: trimmedText(given.creativeDecisionReason, MAX_REASON_LENGTH),
    ...(causalRepair && { causalRepair }),
  }
}

const scoreOf = (value: unknown) => readScore(value) ?? 0

function combinedContinuityScore(given: DimensionScore[]): Omit<DimensionScore, 'dimension'> | undefined {
  const parts = given.filter(({ dimension }) => COMBINED_CONTINUITY_DIMENSION_ALIASES.includes(dimension))
  if (parts.length === 0) return undefined
  const comments = uniqueTrimmedList(parts.map(({ comment }) => comment))
  return { score: Math.min(...parts.map(({ score }) => score)), comment: comments.join('；') }
}

function normalizeDimensionScores(value: unknown): DimensionScore[] {
  const given = recordList(value).map(({ dimension, score, comment }) => ({
    dimension: trimmedText(dimension),
    score: scoreOf(score),
    comment: trimmedText(comment),
  }))
  return GLOBAL_DIMENSIONS.map((dimension, position) => {
    const combined = dimension === CONTINUITY_DIMENSION ? combinedContinuityScore(given) : undefined
    const entry = given.find((score) => score.dimension === dimension) ?? combined ?? given[position]
    return { dimension, score: entry?.score ?? 0, comment: entry?.comment || '暂无明确结论。' }
  })
}

export function normalizeEmotionBaseline(value: unknown): EmotionBaseline | undefined {
  const given = asRecord(value)
  const required = {
    primaryEmotion: trimmedText(given.primaryEmotion),
    rhythmPattern: trimmedText(given.rhythmPattern),
    lowPointAllowance: trimmedText(given.lowPointAllowance),
    phaseGoal: trimmedText(given.phaseGoal),
  }
  if (Object.values(required).includes('')) return undefined
  return dropUndefined({
    ...required,
    profileId: trimmedText(given.profileId) || undefined,
    rewardUnits: trimmedList(given.rewardUnits, { maxItems: 12 }),
    userNotes: trimmedText(given.userNotes),
  })
}

function normalizeLedgerEntry(given: UnknownRecord): EmotionLedgerEntry[] {
  const phase = trimmedText(given.phase)
  const rewardStrength = trimmedText(given.rewardStrength)
  const required = {
    ...episodeOf(given),
    entryState: trimmedText(given.entryState),
    endingState: trimmedText(given.endingState),
  }
  const evidence = trimmedList(given.evidence, { maxItems: 8 })
  if (!isOneOf(phase, EMOTION_PHASES) || !isOneOf(rewardStrength, REWARD_STRENGTHS)) return []
  if (Object.values(required).includes('') || evidence.length === 0) return []
  const beats = {
    pressureBeat: trimmedText(given.pressureBeat),
    choiceOrAction: trimmedText(given.choiceOrAction),
    payoffBeat: trimmedText(given.payoffBeat),
    rewardKind: trimmedText(given.rewardKind),
    unresolvedQuestion: trimmedText(given.unresolvedQuestion),
  }
  return [{ ...required, ...beats, phase, intensity: scoreOf(given.intensity), rewardStrength, evidence }]
}

export function normalizeEmotionRhythmLedger(value: unknown): EmotionLedgerEntry[] {
  return recordList(value).flatMap(normalizeLedgerEntry).slice(0, MAX_EMOTION_LEDGER_ENTRIES)
}

function droppedEvent(candidate: unknown, index: number) {
  return auditEvent(
    { title: trimmedText(asRecord(candidate).title) || '无效范围候选', sourceText: '' },
    {
      id: `review-audit-global-invalid-${index + 1}`,
      reason: 'invalid-output',
      channel: 'global',
      detail: '范围级候选缺少有效严重度、标题、解释或关联分集，本轮未作为诊断采用。',
      unverified: true,
    },
  )
}

/** The review's members, wrapped or not, with its candidates under one name. No list and no null leaves them out. */
export function parseRangeReply(reply: string): UnknownRecord {
  const parsed = extractJsonObject(reply)
  const review = isRecord(parsed.globalReview) ? parsed.globalReview : parsed
  const listed = [review.findings, review.issues, review.candidates].find(Array.isArray)
  return { ...review, findings: listed ?? (review.findings === null ? [] : undefined) }
}

export function normalizeRangeReview(
  review: UnknownRecord,
  own: OwnCategories = ['continuity', ...REVIEW_CATEGORIES],
): RangeReviewResult {
  const candidates = asList(review.findings)
  const read = candidates.map((candidate) => normalizeRangeFinding(candidate, own))
  const findings = read.filter((finding) => finding !== undefined).slice(0, MAX_GLOBAL_FINDINGS)
  const unlessCritical = findings.length > 0 ? 'needs-revision' : 'pass'
  const derived = findings.some(({ severity }) => severity === 'critical') ? 'fail' : unlessCritical
  const ledger = normalizeEmotionRhythmLedger(review.emotionRhythmLedger)
  return {
    globalReview: dropUndefined({
      qualityStatus: derived === 'fail' ? derived : (readVerdict(review.qualityStatus) ?? derived),
      summary: trimmedText(review.summary),
      storyContract: trimmedText(review.storyContract),
      timeline: trimmedList(review.timeline),
      characterStateLedger: trimmedList(review.characterStateLedger),
      relationshipLedger: trimmedList(review.relationshipLedger),
      setupAndPayoffLedger: trimmedList(review.setupAndPayoffLedger),
      emotionBaseline: normalizeEmotionBaseline(review.emotionBaseline),
      emotionRhythmLedger: ledger.length > 0 ? ledger : undefined,
      findings,
      dimensionScores: normalizeDimensionScores(review.dimensionScores),
    }),
    auditEvents: candidates.filter((_, index) => !read[index]).map(droppedEvent),
  }
}
