import type { AiRunUsage } from '@shared/knowledge/types'
import type { ZodType } from 'zod'

export type StructuredSchema = ZodType

/** "disabled" goes on the wire as "none". */
export const REASONING_EFFORTS = ['disabled', 'low', 'high', 'max'] as const
export type ReasoningEffort = (typeof REASONING_EFFORTS)[number]

export interface AssetExtractionPolicy {
  reasoningEffort: ReasoningEffort
  repairReasoningEffort: ReasoningEffort
  minimumOutputTokens: number
}

export interface AiGenerationOptions {
  schema?: StructuredSchema
  /** False demands a reply in one piece, the only form in which a reply of mere reasoning is recognised. */
  preferStreaming?: boolean
  maxRetries?: number
  allowReasoningOutputRecovery?: boolean
  deepSeekReasoningEffort?: ReasoningEffort
  deepSeekResponsesJsonSchema?: boolean
}

export interface AiGenerationResult {
  text: string
  usage?: AiRunUsage
  /** "length" for a reply that was cut at the output limit. */
  finishReason?: string
  rawFinishReason?: string
}

export interface StreamHandlers {
  onTextDelta(delta: string): void
  onReasoningDelta?(delta: string): void
}
