import type {
  AiGenerationOptions,
  AiGenerationResult,
  AssetExtractionPolicy,
  ReasoningEffort,
  StreamHandlers,
  StructuredSchema,
} from '@shared/ai/generation'
import type { AgentRunParams, AgentRunResult } from '@shared/ai/tools'
import type {
  AiSettingsInput,
  AiTaskContext,
  AiTaskPayload,
  AiTaskSettings,
  ModelListEntry,
  PromptPair,
  RetrievedKnowledgeItem,
} from '@shared/ai/types'
import type { PickedSkill } from '@shared/skills/types'
import type { UnknownRecord } from '@shared/values'

type LoggedLine = Pick<AiSettingsInput, 'provider' | 'model'>

export interface ResponseLogDetails {
  usedSkills?: string[]
  finishReason?: string
  rawFinishReason?: string
  streamCompleted?: boolean
}

/** The console and the prompt log. No call waits for the file, and none fails. */
export interface AiLog {
  logPrompt(label: string, settings: LoggedLine, prompt: PromptPair, task: string, usedSkills?: string[]): void
  logSelection(task: string, skills: PickedSkill[], knowledge: RetrievedKnowledgeItem[]): void
  logResponse(
    label: string,
    settings: LoggedLine,
    task: string,
    text: string,
    durationMs: number,
    details?: ResponseLogDetails,
  ): void
  logError(
    label: string,
    settings: LoggedLine,
    task: string,
    error: unknown,
    durationMs: number,
    details?: { usedSkills?: string[] },
  ): void
  logAiStreamLifecycle(event: string, details: UnknownRecord): void
}

/** All that the task runner asks of the model client. */
export interface ModelPort {
  log: AiLog

  /** Fills `request.settings` in place with the model that will run and its runtime. */
  prepareAiTaskModelRuntime(request: AiTaskPayload): Promise<void>
  normalizeSettings(settings: AiSettingsInput): AiTaskSettings
  /** Throws for settings with which no model can be called. */
  validateSettings(settings: AiTaskSettings): void
  testAiConnection(settings: AiSettingsInput): Promise<{ provider: string; model: string }>
  fetchModels(): Promise<ModelListEntry[]>
  fetchImageModels(settings: AiSettingsInput): Promise<ModelListEntry[]>

  /** The cap of a kind whose handler names none. */
  resolveMaxTokens(request: AiTaskPayload): number | undefined
  resolveAssetExtractionPolicy(task: string, context: AiTaskContext): AssetExtractionPolicy | undefined
  resolveShortDramaReviewReasoningEffort(
    model: string,
    task: string,
    context: AiTaskContext,
    recoveryAttempt?: number,
  ): ReasoningEffort | undefined

  /** Throws a `ReasoningOnlyOutputError` for a blank reply in one piece. */
  aiGenerateTextWithUsage(
    settings: AiTaskSettings,
    prompt: PromptPair,
    maxTokens?: number,
    signal?: AbortSignal,
    options?: AiGenerationOptions,
  ): Promise<AiGenerationResult>
  aiStreamTextWithUsage(
    settings: AiTaskSettings,
    prompt: PromptPair,
    handlers: StreamHandlers,
    signal?: AbortSignal,
    maxTokens?: number,
    effort?: ReasoningEffort,
  ): Promise<AiGenerationResult>
  aiStreamObjectWithUsage(
    settings: AiTaskSettings,
    prompt: PromptPair,
    handlers: StreamHandlers,
    signal: AbortSignal | undefined,
    schema: StructuredSchema,
    maxTokens?: number,
    effort?: ReasoningEffort,
  ): Promise<AiGenerationResult>
  runAgent(params: AgentRunParams): Promise<AgentRunResult>
}
