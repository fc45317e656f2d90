import type { PickedSkill, PromptCapabilityId } from '@shared/skills/types'
import type { StructuredSchema } from './generation'
import type { AiTaskKind } from './task-kinds'
import type { AiResultOf } from './tasks/table'
import type { AiTaskContext, KnowledgeContext, PromptPair, TaskPrompt } from './types'

/** Built once per run, and handed to every operation of its handler. */
export interface PromptInput<Kind extends AiTaskKind = AiTaskKind> {
  context: AiTaskContext<Kind>
  /** In tokens, where the line of the run states it. */
  contextWindow?: number
  skills: PickedSkill[]
  knowledgeContext?: KnowledgeContext
  /** Opens the system text and the user text, each followed by a blank line. */
  capabilityPreamble: PromptPair
  skillsBlock: string
  knowledgeBlock: string
}

/** A review that is compiled locally: a reply without its packet ends the run, and no repair is paid for. */
interface LocalReviewPacket<Result> {
  kind: 'semantic' | 'episode'
  isPresent(result: Result): boolean
}

/** One kind of task. It builds the prompt and judges the reply, keeps no state and never calls a model. */
export interface AiTaskHandler<Kind extends AiTaskKind = AiTaskKind, Result extends object = AiResultOf<Kind>> {
  name: Kind
  /** A "text" kind is never sent with enforced JSON output. */
  outputType: 'json' | 'text'
  /** Absent or 0: the default limit. */
  maxSkills?: number
  defaultCapabilities: readonly PromptCapabilityId[]
  /** The repair pass asks for JSON, so a plain-text handler sets this false and never fails in `normalize`. */
  repairOnValidationFailure?: boolean
  resolveStructuredSchema?(input: PromptInput<Kind>): StructuredSchema | undefined
  buildPrompt(input: PromptInput<Kind>): TaskPrompt
  resolveMaxTokens?(input: PromptInput<Kind>): number | undefined
  /** How many documents an agent has to save. With the last one its run ends, and no closing words are paid for. */
  documentCount?: number
  /** Throws for a reply that cannot be read. */
  normalize(text: string, input: PromptInput<Kind>): Result
  finalizeWithInput?(result: Result, input: PromptInput<Kind>): Result
  validate(result: Result): boolean
  /**
   * What would be stored as the work: a refusal in its place is none. Never a quotation, since a character may apologize.
   * Absent where a refusal is an answer, as in a conversation.
   */
  texts?(result: Result): string[]
  /** Only an explicit false rejects. */
  validateWithInput?(result: Result, input: PromptInput<Kind>): boolean | undefined
  describeValidationErrors?(result: Result): string[]
  describeValidationErrorsWithInput?(result: Result, input: PromptInput<Kind>): string[]
  resolveLocalReviewPacket?(input: PromptInput<Kind>): LocalReviewPacket<Result> | undefined
  /** Extraction kinds: an incomplete result that is still worth keeping. */
  isPartialExtraction?(result: Result): boolean
  /** Prop extraction: keeps what a reply held before it was cut at the output limit. */
  preserveTruncatedExtraction?(result: Result): Result
}
