import type { KnowledgePort } from '@main/ports/knowledge'
import type { ModelPort } from '@main/ports/model'
import type { SkillsPort } from '@main/ports/skills'
import type { StreamHandlers } from '@shared/ai/generation'
import type { AiTaskHandler, PromptInput } from '@shared/ai/handler'
import type { AiTaskPayload, AiTaskResult, AiTaskSettings, KnowledgeContext, TaskPrompt } from '@shared/ai/types'
import { addAiRunUsage } from '@shared/ai/usage'
import type { AiRunKnowledge, AiRunMeta, AiRunStage, AiRunUsage } from '@shared/knowledge/types'
import { getErrorMessage } from '@shared/logging/error-message'
import type { PickedSkill } from '@shared/skills/types'
import { asText, dropUndefined, nowIso, trimmedText } from '@shared/values'
import { buildAiRunDiagnostic, buildRunMeta, type RunFacts } from './run-meta'

export const AI_CALL_FAILED = 'AI 调用失败'

export interface RunnerPorts {
  model: ModelPort
  knowledge: KnowledgePort
  skills: SkillsPort
}

/** A task with everything settled that comes before its first model call. */
export interface PreparedTask {
  handler: AiTaskHandler
  settings: AiTaskSettings
  skills: PickedSkill[]
  input: PromptInput
  prompt: TaskPrompt
  maxTokens?: number
}

export interface AiTaskOutcome {
  result: AiTaskResult
  meta: AiRunMeta
  /** The reply from which the result was made. */
  text: string
}

/** How every run fails. What went wrong is its `cause`. */
export class AiTaskError extends Error {
  override name = 'AiTaskError'
  readonly aiRunMeta: AiRunMeta
  readonly aiPartialResult?: AiTaskResult

  constructor(cause: unknown, meta: AiRunMeta, partialResult?: AiTaskResult) {
    super(meta.error, { cause })
    this.aiRunMeta = meta
    this.aiPartialResult = partialResult
  }
}

type MetaDetails = Pick<
  AiRunMeta,
  | 'finishReason'
  | 'streamCompleted'
  | 'toolCalls'
  | 'producedKnowledgeDocuments'
  | 'producedSettingProposal'
  | 'assistantSessionId'
>

/** What one run has done and spent so far, so that it has a record whichever way it ends. */
export class TaskRun {
  readonly request: AiTaskPayload
  /** What was retrieved for it. Once the order is written, what stands in there. */
  knowledge: KnowledgeContext['usedKnowledge']
  readonly signal?: AbortSignal
  readonly projectId: string
  readonly chapterId: string
  readonly startedAt = nowIso()
  readonly details: MetaDetails = {}
  stage: AiRunStage = 'local-preparation'
  settings?: AiTaskSettings
  usage?: AiRunUsage
  usedKnowledge: AiRunKnowledge[] = []
  /** The references that a skill was laid in with. */
  loadedReferences: AiRunKnowledge[] = []
  usedSkills: string[] = []
  repairTriggered = false
  /** The latest reply, and the latest result that could be read from one. */
  replyText = ''
  lastResult?: object
  /** What a stream has brought so far. It is paid for, and the record keeps it when the stream breaks off. */
  #streamedText = ''

  constructor(request: AiTaskPayload, knowledgeContext?: KnowledgeContext, signal?: AbortSignal) {
    this.request = request
    this.knowledge = knowledgeContext?.usedKnowledge ?? []
    this.signal = signal
    this.projectId = trimmedText(request.context.projectId)
    this.chapterId = trimmedText(request.context.chapterId)
    this.details.assistantSessionId = trimmedText(request.context.assistantSessionId) || undefined
  }

  get elapsedMs(): number {
    return Date.now() - Date.parse(this.startedAt)
  }

  /** The handlers of a stream, so that the run hears what they are told. */
  hearing<Handlers extends StreamHandlers>(handlers: Handlers): Handlers {
    const onTextDelta = (delta: string) => {
      this.#streamedText += delta
      handlers.onTextDelta(delta)
    }
    return { ...handlers, onTextDelta }
  }

  spend(usage: AiRunUsage | undefined): void {
    this.usage = addAiRunUsage(this.usage, usage)
  }

  succeed(result: AiTaskResult): AiTaskOutcome {
    return { result, text: this.replyText, meta: this.#meta({ status: 'success', output: result }) }
  }

  fail(error: unknown, partialResult?: AiTaskResult): AiTaskError {
    // Whatever a stopped request ends with, the reason of the stop is what the author should read.
    const cause = this.signal?.aborted ? this.signal.reason : error
    const meta = this.#meta({
      status: this.signal?.aborted && cause.name === 'AbortError' ? 'canceled' : 'error',
      output: this.#streamedText.trim() ? { text: this.#streamedText } : undefined,
      error: getErrorMessage(cause, AI_CALL_FAILED),
      diagnostic: buildAiRunDiagnostic(cause, this.stage),
    })
    return new AiTaskError(cause, meta, partialResult)
  }

  #meta(ending: Pick<RunFacts, 'status' | 'error' | 'output' | 'diagnostic'>): AiRunMeta {
    const { request, projectId, chapterId, startedAt, usage, usedSkills, repairTriggered } = this
    const meta = buildRunMeta({
      task: asText(request.task),
      clientKey: asText(request.clientKey),
      settings: this.settings ?? request.settings,
      replyText: this.replyText || this.#streamedText,
      projectId,
      chapterId,
      startedAt,
      usage,
      // First, since a record keeps only so many.
      usedKnowledge: [...this.loadedReferences, ...this.usedKnowledge],
      usedSkills,
      repairTriggered,
      ...ending,
    })
    return { ...meta, ...dropUndefined<MetaDetails>({ ...this.details }) }
  }
}
