// How hard the model is asked to think, and how much room it gets, in reviews and extractions.
import { choice, isOneOf, trimmedText } from '@shared/values'
import { type AssetExtractionPolicy, REASONING_EFFORTS, type ReasoningEffort } from './generation'
import { isGpt6SolModel, isGpt56SolModel } from './model-families'
import { ASSET_EXTRACTION_TASKS, isStructuredReviewTask, RANGE_REVIEW_TASKS } from './task-kinds'
import type { AiTaskContext } from './types'

const PRIMARY_OUTPUT_TOKENS: Record<(typeof ASSET_EXTRACTION_TASKS)[number], number> = {
  'fulltext-character-extract': 16_000,
  'fulltext-scene-extract': 16_000,
  'fulltext-prop-extract': 12_000,
  'character-appearance': 8000,
  'scene-visual-description': 8000,
}
const COVERAGE_AUDIT_OUTPUT_TOKENS = 24_000
const ROSTER_OUTPUT_TOKENS = 8000

export function resolveAssetExtractionPolicy(task: string, context: AiTaskContext): AssetExtractionPolicy | undefined {
  if (!isOneOf(task, ASSET_EXTRACTION_TASKS)) return undefined
  return {
    reasoningEffort: 'disabled',
    repairReasoningEffort: 'low',
    minimumOutputTokens: outputFloor(context.assetExtractionPass, PRIMARY_OUTPUT_TOKENS[task]),
  }
}

function outputFloor(pass: unknown, primary: number): number {
  if (pass === 'coverage-audit') return Math.max(COVERAGE_AUDIT_OUTPUT_TOKENS, primary)
  return pass === 'roster' ? ROSTER_OUTPUT_TOKENS : primary
}

/** Each attempt after a reply of mere reasoning thinks less. Kinds that are no review have no effort. */
export function resolveShortDramaReviewReasoningEffort(
  model: string,
  task: string,
  context: AiTaskContext,
  recoveryAttempt = 0,
): ReasoningEffort | undefined {
  if (task === 'short-drama-review-cache-warmup') return 'disabled'
  if (task === 'short-drama-review-card-inspiration') return recoveryAttempt === 0 ? 'disabled' : 'low'
  if (!isStructuredReviewTask(task)) return undefined

  const usual = isOneOf(task, RANGE_REVIEW_TASKS) ? 'max' : 'high'
  const initial = limitToLine(model, choice(trimmedText(context.reviewReasoningEffort), REASONING_EFFORTS, usual))
  const attempt = Math.max(0, Math.trunc(recoveryAttempt) || 0)
  if (attempt === 0) return initial
  return initial === 'max' && attempt === 1 ? 'high' : 'low'
}

function limitToLine(model: string, effort: ReasoningEffort): ReasoningEffort {
  if (isGpt6SolModel(model) && effort !== 'disabled') return 'low'
  return isGpt56SolModel(model) && effort === 'max' ? 'high' : effort
}
