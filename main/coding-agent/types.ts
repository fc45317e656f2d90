import type { ReasoningEffort } from '@shared/ai/generation'
import type { AiRunUsage } from '@shared/knowledge/types'
import type { UnknownRecord } from '@shared/values'
import type { ManagedCodexImage } from './images'

export interface CodexRunHandlers {
  onAgentStatus(message: string, step: number, steps: number): void
  onTextDelta(delta: string): void
  onReasoningDelta?(delta: string): void
}

export interface CodexRunResult {
  finalText: string
  usage?: AiRunUsage
  threadId?: string
}

export interface ManagedCodexTask {
  /** Of a writing line that speaks "responses". */
  modelKey: string
  systemPrompt: string
  userPrompt: string
  images?: readonly ManagedCodexImage[]
  /** The JSON schema of the final message. */
  outputSchema?: UnknownRecord
  reasoningEffort?: ReasoningEffort
  signal?: AbortSignal
  handlers: CodexRunHandlers
}

/** Runs one turn of the managed coding agent. */
export type RunManagedCodexTask = (task: ManagedCodexTask) => Promise<CodexRunResult>
