import {
  characterBibleSchema,
  leadIdentifySchema,
  plotCardsSchema,
  referenceStyleAnalysisSchema,
  stageMapSchema,
} from '@shared/adaptation/schemas'
import type { StructuredSchema } from '@shared/ai/generation'
import { characterExtractionSchema, propExtractionSchema, sceneExtractionSchema } from '@shared/extraction/schemas'
import { globalEmotionReviewSchema, globalReviewSchema } from '@shared/review/schemas'
import { storyboardEmotionSchema } from '@shared/storyboard/emotions/schema'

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
  return taskObjectSchemas.get(task)
}
