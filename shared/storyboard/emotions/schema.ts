/*
 * Describes a batch of emotion analyses more loosely than the schema for stored ones: seconds and
 * confidence have no range here.
 */
import { text, textFields, texts } from '@shared/ai/schema-fields'
import { z } from 'zod'

/**
 * Project and document ids, hashes, catalog version, model key and time are absent, so they must
 * be added before the stored schema accepts an analysis.
 */
const analysis = z.object({
  ...textFields('unitId', 'primaryEmotionId', 'primaryEmotionLabel'),
  secondaryEmotionId: text.optional(),
  /** "manual": the unit gives no evidence, and the author has to choose. */
  status: z.enum(['ready', 'manual']).optional(),
  intensity: z.enum(['L1', 'L2', 'L3', 'L4']),
  dominantTrack: z.enum(['gaze', 'breath', 'face', 'body', 'voice']),
  durationSec: z.number().nullable(),
  transitions: z
    .array(z.object({ atSec: z.number(), fromEmotionId: text.optional(), ...textFields('toEmotionId', 'cue') }))
    .max(40),
  evidence: texts.max(20),
  confidence: z.number(),
  whiteLanguageDirective: text,
  forbiddenItems: texts.max(30),
})

export const storyboardEmotionSchema = z.object({ schemaVersion: z.literal(1), analyses: z.array(analysis).max(500) })
