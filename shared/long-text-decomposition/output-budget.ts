// How much one reply of a tool-using model can hold. Thinking and visible output share the model's output limit.
import { clamp } from '../values'
import type { LongTextModelSnapshot } from './model-snapshot'

export interface ModelCapacity {
  contextWindow?: number
  maxTokens?: number
  thinkingLevel?: string
}

export const DECOMPOSITION_DEFAULT_MAX_TOKENS = 4096
export const DECOMPOSITION_MIN_CONTEXT_WINDOW = 16_000
/** Kept free in every request, for what the protocol adds. */
export const PROTOCOL_RESERVE = 4096

/**
 * Half of the free context goes to evidence; the rest is left for the other parts of a request.
 */
const DECOMPOSITION_EVIDENCE_RATIO = 0.5
const CALL_OUTPUT_FLOOR = 800
const DECOMPOSITION_CALL_OUTPUT_CEILING = 16_000
/**
 * For a level that the table below does not name.
 */
const CUSTOM_REASONING_SHARE = 0.6
/**
 * The part of the output limit that thinking is assumed to use up at each level.
 */
const REASONING_SHARE = new Map(
  Object.entries({ off: 0.1, minimal: 0.25, low: 0.35, medium: 0.5, high: 0.6, xhigh: 0.7, max: 0.75 }),
)
const ITEM_TOKENS = { readingChapter: 4000, registryName: 10 }

export function tansyCapacity(snapshot: LongTextModelSnapshot): ModelCapacity {
  const { contextWindow, maxOutputTokens, reasoningEffort } = snapshot
  // Members may be undefined here; the functions below then apply their defaults, `medium` for the
  // level.
  return {
    contextWindow,
    maxTokens: maxOutputTokens,
    thinkingLevel: reasoningEffort === 'disabled' ? 'off' : reasoningEffort,
  }
}

/**
 * Uses `||`, so a limit of 0 also counts as not given and yields 32,000.
 */
export function requestOutputLimit(maxOutputTokens: number | undefined): number {
  return Math.min(maxOutputTokens || 32_000, 64_000)
}

/**
 * What is left for visible output once thinking has its share, kept within 800 and 16,000. A limit
 * of 4096 at `medium` leaves 2048; at `max` it leaves 1024.
 */
export function decompositionCallOutputTokens(capacity: ModelCapacity): number {
  const { maxTokens = DECOMPOSITION_DEFAULT_MAX_TOKENS, thinkingLevel = 'medium' } = capacity
  const share = REASONING_SHARE.get(thinkingLevel) ?? CUSTOM_REASONING_SHARE
  return clamp(Math.floor(maxTokens * (1 - share)), CALL_OUTPUT_FLOOR, DECOMPOSITION_CALL_OUTPUT_CEILING)
}

/**
 * Fills only 85% of the visible output, as a margin. With 16,000 tokens, 13,600 / 4000 gives 3
 * chapters; with 2048 the quotient falls below 1 and is raised to 1, so work can still go on.
 */
function batchLimit(capacity: ModelCapacity, item: keyof typeof ITEM_TOKENS): number {
  return Math.max(1, Math.floor((decompositionCallOutputTokens(capacity) * 0.85) / ITEM_TOKENS[item]))
}

export function decompositionProseCharacters(capacity: ModelCapacity): number {
  return Math.floor(decompositionCallOutputTokens(capacity) * 0.75)
}

export function decompositionChaptersPerSubmission(capacity: ModelCapacity): number {
  return Math.min(20, batchLimit(capacity, 'readingChapter'))
}

/**
 * With 2048 tokens this gives 174 names. The bounds keep a part from getting too small to be
 * useful or too long to finish.
 */
export function decompositionRegistryPartNames(capacity: ModelCapacity): number {
  return clamp(batchLimit(capacity, 'registryName'), 60, 600)
}

/** The tokens that a request may spend on quoted evidence. */
export function decompositionEvidenceBudget(capacity: ModelCapacity): number {
  // With both defaults, 16,000 - 4096 - 8000 leaves 3904, and half of that is raised to the floor
  // of 4000. The floor also catches a negative remainder.
  const { contextWindow = DECOMPOSITION_MIN_CONTEXT_WINDOW, maxTokens = DECOMPOSITION_DEFAULT_MAX_TOKENS } = capacity
  const free = contextWindow - Math.min(maxTokens, 32_768) - 8000
  return Math.max(4000, Math.floor(free * DECOMPOSITION_EVIDENCE_RATIO))
}
