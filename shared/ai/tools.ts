import type { AiRunToolCall, AiRunUsage } from '@shared/knowledge/types'
import type { SkillScriptRequest } from '@shared/skills/types'
import type { UnknownRecord } from '@shared/values'
import type { AppliedEdit, ProposedEdit } from './edits'
import type { ReasoningEffort, StreamHandlers } from './generation'
import type { AiTaskSettings } from './types'

export interface AgentToolContext {
  projectId: string
  /** Aborts every model call and tool of the run. */
  signal?: AbortSignal
  /** The characters that the tool's answer has room for. The rest of a longer one is cut off. */
  room?: number
}

export interface AgentToolResult {
  content: string
  isError?: boolean
}

export interface AgentTool {
  definition: { name: string; description: string /** A JSON schema. */; inputSchema: UnknownRecord }
  handler(args: UnknownRecord, context: AgentToolContext): Promise<AgentToolResult>
}

export type AgentToolCall = AiRunToolCall

export interface AgentRunHandlers extends StreamHandlers {
  onToolUseStart?(toolUseId: string, toolName: string, args: UnknownRecord): void
  onToolResult?(toolUseId: string, toolName: string, content: string, isError: boolean, durationMs: number): void
  onAgentStatus?(message: string, step: number, maxSteps: number): void
}

export type UserContentPart = { type: 'text'; text: string } | { type: 'image'; image: Uint8Array; mediaType: string }

export interface AgentRunParams {
  settings: AiTaskSettings
  systemPrompt: string
  /** In its place on a line that turns out to take no tools: what they would have read has to stand in it. */
  promptWithoutTools?(): Promise<string>
  userPrompt: string
  /** Sent in place of the user prompt, for a line that takes images. */
  userContent?: UserContentPart[]
  /** 8 when absent. */
  maxSteps?: number
  /** Asked after each step: whether the tools have brought all that is wanted, so that no answer is awaited. */
  isDone?(): boolean
  /** The output cap of every model call of the run. */
  maxTokens?: number
  reasoningEffort?: ReasoningEffort
  tools: AgentTool[]
  ctx: AgentToolContext
  handlers: AgentRunHandlers
  /** Told what each finished model call has spent, since a run that then stops or fails has no result. */
  onUsage?(usage: AiRunUsage | undefined): void
  disableTools?: boolean
  mergeSystemIntoUser?: boolean
  recoverDisabledToolCall?: boolean
}

export interface AgentRunResult {
  finalText: string
  /** What the text holds of steps that went on to call a tool, in order. */
  asides?: string[]
  usage?: AiRunUsage
  toolCalls: AgentToolCall[]
  iterations: number
  /** The stream ended with its finish event. */
  streamCompleted: boolean
  finishReason?: string
  rawFinishReason?: string
}

/** All that a streamed task can report while it runs. */
export interface TaskStreamHandlers extends AgentRunHandlers {
  onEditProposed?(edit: ProposedEdit): void
  onEditApplied?(edit: AppliedEdit): void
  /** Asks the author. Without it no script runs. */
  approveScript?(request: SkillScriptRequest, signal?: AbortSignal): Promise<boolean>
}
