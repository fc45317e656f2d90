import type { WritingRuntime } from '@shared/cloud/types'
import type { AiRunKnowledge, AiRunRecord } from '@shared/knowledge/types'
import type { AppSettings, ModelSelectionMode } from '@shared/settings/types'
import type { SkillExecutionPolicyInput, SkillScriptRequest } from '@shared/skills/types'
import type { UnknownRecord } from '@shared/values'
import type { AppliedEdit, ProposedEdit } from './edits'
import type { ReasoningEffort } from './generation'
import type { AiTaskKind } from './task-kinds'
import type { AiContextField } from './tasks/table'

/** The settings as a page sends them with a task. */
export interface AiSettingsInput extends Partial<AppSettings> {
  embeddingModel?: string
  /** "client-controlled": the caller's own watchdog stops the task, and the gateway sets no deadline. */
  aiDeadlineMode?: 'client-controlled'
  /** Filled in by the host. */
  writingRuntime?: WritingRuntime
}

/** The settings with which a model is called. */
export interface AiTaskSettings {
  provider: string
  model: string
  modelSelectionMode: ModelSelectionMode
  apiKey: string
  baseUrl: string
  temperature?: number
  topP?: number
  embeddingModel: string
  imageProvider: string
  imageModel: string
  imageApiKey: string
  imageBaseUrl: string
  aiTimeoutSeconds?: number
  aiDeadlineMode?: 'client-controlled'
  writingRuntime?: WritingRuntime
}

/**
 * A context as it has crossed the channel: the table's names, with values that are still to be checked. They are
 * read leniently, and one of the wrong kind counts as absent. Without a kind it has the fields of all kinds.
 */
export type AiTaskContext<Kind extends AiTaskKind = AiTaskKind> = { [Field in AiContextField<Kind>]?: unknown }

/** A handler's normalized result, such as `{ content }` or `{ memo }`. */
export type AiTaskResult = UnknownRecord

/** The runner's marks on any result that lacks a part. */
export interface CutMark {
  /** The reply broke off, and this is only what could be saved of it. */
  truncated?: true
  /** How the model has refused a part, which is blank, or its filter the end. */
  refusal?: string
}

export interface AiTaskPayload {
  task: AiTaskKind
  settings: AiSettingsInput
  context: AiTaskContext
  /** The id under which a one-shot task can be canceled. */
  clientTaskId?: string
  /** The page's key of the run; it comes back in the run's record. */
  clientKey?: string
  skillExecutionPolicy?: SkillExecutionPolicyInput
}

export interface ModelListEntry {
  id: string
  ownedBy: string | null
}

export interface PromptPair {
  system: string
  user: string
}

/** A handler's prompt. Where it shows a form, the answer is read by that same form. */
export interface TaskPrompt extends PromptPair {
  form?: object
}

/** For a page that builds the prompt and reads the reply by itself. */
export interface PreparedPrompt extends Pick<AiTaskPayload, 'task' | 'settings' | 'clientTaskId'> {
  projectId: string
  prompt: PromptPair
  maxTokens?: number
  effort?: ReasoningEffort
}

export type RetrievedKnowledgeItem = AiRunKnowledge

export interface KnowledgeContext {
  usedKnowledge: RetrievedKnowledgeItem[]
}

export const SOFT_CHECK_TIMEOUT_STOP = 'storyboard-soft-check-timeout'

/** "done", "error" and "canceled" end a stream. A stop sends one at once, and a second with text and record follows. */
export type AiStreamEventBody =
  /** The model has sent something, if only that it still thinks. For a task of one answer, the stream's id is the task's. */
  | { type: 'alive' }
  | { type: 'chunk'; delta: string /** The length of the streamed text so far. */; charCount: number }
  | { type: 'reasoning'; delta: string }
  | { type: 'agent_status'; message: string }
  | { type: 'tool_use_start'; toolUseId: string; toolName: string; args: UnknownRecord }
  | { type: 'tool_result'; toolUseId: string; toolName: string; content: string; isError: boolean; durationMs: number }
  | ({ type: 'edit_proposed' } & ProposedEdit)
  | ({ type: 'edit_applied' } & AppliedEdit)
  | ({ type: 'script_proposed'; approvalId: string } & SkillScriptRequest)
  | { type: 'done'; content: string; result?: AiTaskResult; meta: AiRunRecord }
  | { type: 'error'; error: string; content?: string; meta?: AiRunRecord }
  | { type: 'canceled'; content: string; meta?: AiRunRecord }

export type AiStreamEvent = { streamId: string } & AiStreamEventBody

export interface AiRunEvent {
  projectId: string
  meta: AiRunRecord
}
