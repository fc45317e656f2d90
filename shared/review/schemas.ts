import { AUDIT_SEVERITIES, QUALITY_STATUSES } from '@shared/ai/audit'
import { text, textFields, texts } from '@shared/ai/schema-fields'
import { z } from 'zod'
import { EMOTION_PHASES, MAX_EMOTION_LEDGER_ENTRIES, REVIEW_REPAIR_ROLES, REWARD_STRENGTHS } from './vocabulary'

const severity = z.enum(AUDIT_SEVERITIES)
const dimensionScores = z.array(z.object({ dimension: text, score: z.number(), comment: text }))

const repairTarget = z.object({
  chapterId: text,
  role: z.enum(REVIEW_REPAIR_ROLES),
  ...textFields('strategy', 'purpose', 'anchorText'),
  factsUsed: texts,
})

const causalRepair = z.object({
  ...textFields('eventChapterId', 'eventEvidence'),
  missingLinks: texts,
  existingEvidence: z.array(z.object(textFields('chapterId', 'evidence'))),
  repairTargets: z.array(repairTarget),
})

const rangeFinding = z.object({
  severity,
  ...textFields('category', 'title', 'explanation'),
  chapterIds: texts,
  evidence: texts,
  ...textFields('rootCause', 'impact'),
  requiresCreativeDecision: z.boolean(),
  creativeDecisionReason: text,
  causalRepair: causalRepair.nullish(),
})

const evidencePacket = z.object({
  findings: z.array(rangeFinding),
  timeline: texts,
  characterStateLedger: texts,
  relationshipLedger: texts,
  setupAndPayoffLedger: texts,
})

const emotionRhythmEntry = z.object({
  ...textFields('chapterId', 'chapterTitle'),
  phase: z.enum(EMOTION_PHASES),
  ...textFields('entryState', 'pressureBeat', 'choiceOrAction', 'payoffBeat', 'endingState'),
  intensity: z.number(),
  rewardKind: text,
  rewardStrength: z.enum(REWARD_STRENGTHS),
  unresolvedQuestion: text,
  evidence: texts,
})

const emotionMembers = {
  emotionBaseline: z.object({
    ...textFields('profileId', 'primaryEmotion'),
    rewardUnits: texts,
    ...textFields('rhythmPattern', 'lowPointAllowance', 'phaseGoal', 'userNotes'),
  }),
  emotionRhythmLedger: z.array(emotionRhythmEntry).max(MAX_EMOTION_LEDGER_ENTRIES),
}

const globalReview = evidencePacket.extend({
  qualityStatus: z.enum(QUALITY_STATUSES),
  ...textFields('summary', 'storyContract'),
  dimensionScores,
})

export const globalReviewSchema = z.object({ globalReview })
export const globalEmotionReviewSchema = z.object({ globalReview: globalReview.extend(emotionMembers) })

// These ask for evidence only; the studio works out the report around it.
// `findings` is required, or any object in a model's reasoning would pass for an answer.
export const shortDramaReviewGlobalCompactSchema = evidencePacket.partial().required({ findings: true })
export const shortDramaReviewGlobalEmotionCompactSchema = shortDramaReviewGlobalCompactSchema.extend(emotionMembers)

const revisionCandidate = z.object({
  severity,
  ...textFields('category', 'title', 'explanation', 'sourceText', 'replacementText'),
  /** Without it, a candidate with an empty replacement is dropped. */
  deleteSuggestion: z.boolean(),
  /** Which of several equal lines is meant. */
  prefixText: text.nullish(),
  suffixText: text.nullish(),
  crossChapter: z.object({ globalFindingId: text, role: z.enum(REVIEW_REPAIR_ROLES) }).nullish(),
})

export const shortDramaReviewCompactSchema = z.object({
  review: z.object({
    qualityStatus: z.enum(QUALITY_STATUSES),
    dimensionScores,
    candidates: z.array(revisionCandidate),
    truncated: z.boolean(),
  }),
})

export function getCompactShortDramaReviewSchema(global = false, emotion = false): z.ZodType {
  if (!global) return shortDramaReviewCompactSchema
  return emotion ? shortDramaReviewGlobalEmotionCompactSchema : shortDramaReviewGlobalCompactSchema
}
