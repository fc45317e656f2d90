// The emotion of one production unit, as the task answers it and the cache keeps it.
import { z } from 'zod'
import { findStoryboardEmotionEntry, STORYBOARD_EMOTION_CATALOG_VERSION } from './catalog'

/**
 * Refuses the empty string but does not trim, so a lone blank passes.
 */
const filled = z.string().min(1)

const transitionSchema = z.strictObject({
  atSec: z.number().nonnegative(),
  fromEmotionId: z.string().optional(),
  toEmotionId: z.string(),
  cue: filled,
})

/**
 * Strict: an unknown key fails the parse just as a missing one does. A new required field
 * therefore makes analyses stored without it unreadable.
 */
const analysisSchema = z.strictObject({
  schemaVersion: z.literal(1),
  projectId: filled,
  chapterId: filled,
  documentId: filled,
  unitId: filled,
  sourceHash: filled,
  unitHash: filled,
  catalogVersion: filled,
  /** Only a page records "failed". */
  status: z.enum(['ready', 'failed', 'manual']),
  primaryEmotionId: filled,
  primaryEmotionLabel: filled,
  secondaryEmotionId: filled.optional(),
  intensity: z.enum(['L1', 'L2', 'L3', 'L4']),
  dominantTrack: z.enum(['gaze', 'breath', 'face', 'body', 'voice']),
  durationSec: z.number().positive().nullable(),
  transitions: z.array(transitionSchema).max(40),
  evidence: z.array(z.string()).max(20),
  confidence: z.number().min(0).max(1),
  /** What a video model is told to show, in plain words. */
  whiteLanguageDirective: z.string().max(12_000),
  forbiddenItems: z.array(z.string()).max(30),
  modelKey: filled,
  analyzedAt: filled,
})

const batchSchema = z.strictObject({ schemaVersion: z.literal(1), analyses: z.array(analysisSchema).max(500) })

export type StoryboardEmotionAnalysis = z.infer<typeof analysisSchema>
export type StoryboardEmotionBatch = z.infer<typeof batchSchema>

/**
 * Checks what the schema cannot, and returns the first fault found. A missing secondary emotion
 * falls back to the primary one, so it passes the catalog check. With a length of 5 seconds a
 * transition at 5 is accepted and one at 5.1 is not; a null length skips that check.
 */
function faultOf(analysis: StoryboardEmotionAnalysis): string | undefined {
  const { catalogVersion, primaryEmotionId, secondaryEmotionId = primaryEmotionId, durationSec, transitions } = analysis
  if (catalogVersion !== STORYBOARD_EMOTION_CATALOG_VERSION) return '情绪资料版本不匹配'
  if (![primaryEmotionId, secondaryEmotionId].every(findStoryboardEmotionEntry)) return '情绪 ID 不在资料目录中'
  if (durationSec !== null && transitions.some(({ atSec }) => atSec > durationSec)) return '情绪时间轴超出片段时长'
  return undefined
}

/**
 * Throws a Zod error for a wrong shape and a plain error with the fault's text for the rest.
 */
export function validateStoryboardEmotionAnalysis(value: unknown): StoryboardEmotionAnalysis {
  const analysis = analysisSchema.parse(value)
  const fault = faultOf(analysis)
  if (fault) throw new Error(fault)
  return analysis
}

/** Reads a stored analysis; nothing when it is not valid any more. */
export function parseStoryboardEmotionAnalysis(value: unknown): StoryboardEmotionAnalysis | undefined {
  // `safeParse` does not throw on bad data; `data` is then undefined, which gives the same result
  // as a fault.
  const { data } = analysisSchema.safeParse(value)
  return data && !faultOf(data) ? data : undefined
}

/**
 * One faulty analysis fails the whole batch, while an empty list passes. A wrong shape ends in the
 * `?? false`.
 */
export function isStoryboardEmotionBatch(value: unknown): value is StoryboardEmotionBatch {
  return batchSchema.safeParse(value).data?.analyses.every((analysis) => !faultOf(analysis)) ?? false
}
