/*
 * Finds the zod schema that belongs to a task kind's reply. The schemas come from their own
 * modules and meet here in one map, which is built once on load and read through a single lookup.
 */
import type { StructuredSchema } from '../generation'
import {
  characterBibleSchema,
  leadIdentifySchema,
  plotCardsSchema,
  referenceStyleAnalysisSchema,
  stageMapSchema,
} from './adaptation'
import { characterExtractionSchema, propExtractionSchema, sceneExtractionSchema } from './extraction'
import { globalEmotionReviewSchema, globalReviewSchema } from './review'
import { storyboardEmotionSchema } from './storyboard-emotion'

/**
 * Keys are compared exactly, and of two equal keys the later entry would win. The extraction tasks
 * use the forms with optional members, not the strict ones.
 */
const taskObjectSchemas = new Map<string, StructuredSchema>([
  ['short-drama-storyboard-emotion', storyboardEmotionSchema],
  ['fulltext-character-extract', characterExtractionSchema],
  ['fulltext-scene-extract', sceneExtractionSchema],
  ['fulltext-prop-extract', propExtractionSchema],
  ['adaptation-lead-identify', leadIdentifySchema],
  ['adaptation-stage-map', stageMapSchema],
  ['adaptation-plot-cards', plotCardsSchema],
  ['adaptation-character-bible', characterBibleSchema],
  ['reference-style-analysis', referenceStyleAnalysisSchema],
  ['short-drama-review-global', globalReviewSchema],
  ['short-drama-review-pattern-emotion-hook', globalEmotionReviewSchema],
])

/** The form of a task kind's JSON reply, where one is known. */
export function getStructuredTaskSchema(task: string): StructuredSchema | undefined {
  // An unlisted kind gives undefined instead of throwing, so callers must handle that case.
  return taskObjectSchemas.get(task)
}
