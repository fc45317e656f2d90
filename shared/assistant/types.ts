import type { AppliedEdit } from '@shared/ai/edits'
import type { UnknownRecord } from '@shared/values'

export interface AssistantToolCall {
  toolUseId: string
  toolName: string
  args: UnknownRecord
  status: 'running' | 'done' | 'error'
  result?: string
  isError?: boolean
  durationMs?: number
}

export interface AssistantTurn {
  text: string
  toolCalls: AssistantToolCall[]
  editEvents: AppliedEdit[]
}

export interface AssistantMessage {
  id: string
  role: 'user' | 'assistant'
  content: string
  toolCalls?: AssistantToolCall[]
  editEvents?: AppliedEdit[]
  turns?: AssistantTurn[]
  isError?: boolean
  isCanceled?: boolean
  /** The reply ended at the model's output limit. */
  isTruncated?: boolean
}

export const CONSTRAINT_WEIGHTS = ['core', 'important', 'supporting'] as const
export type ConstraintWeight = (typeof CONSTRAINT_WEIGHTS)[number]

export interface ProposedItem {
  /** The reply of which it was made, or a request that only added to what that one had brought. */
  requestId?: string
  /** The user's own words, which no model changes. */
  isPasted?: boolean
  /** The records that it may mean, by id, with the fields that it changes, as they were when the request left. */
  known?: Record<string, UnknownRecord>
}

interface ConstraintCreate extends ProposedItem {
  title: string
  content: string
  scope?: string
  weight?: ConstraintWeight
  locked?: boolean
  reason?: string
  keywords?: string[]
}

interface WorldviewCreate extends ProposedItem {
  type: string
  title: string
  content: string
}

interface CharacterCreate extends ProposedItem {
  name: string
  role: string
  description: string
  tags: string[]
}

interface OrganizationCreate extends ProposedItem {
  name: string
  type: string
  description: string
  motto?: string
}

export interface OutlineCreate extends ProposedItem {
  title: string
  /** As its producer called it: a title or a number. */
  volume?: string
  wordTarget: string
  conflict: string
  summary: string
  /** The chapter whose plot it is, where a whole plan came behind its texts. */
  toldBy?: string
}

export interface MatchByTitle extends ProposedItem {
  matchTitle: string
  reason: string
}

export interface MatchByName extends ProposedItem {
  matchName: string
  reason: string
}

type WorldviewUpdate = MatchByTitle & Partial<WorldviewCreate>
export type CharacterUpdate = MatchByName & Partial<CharacterCreate>
type CharacterDelete = MatchByName
type OrganizationUpdate = MatchByName & Partial<OrganizationCreate>
/** `matchVolume` tells which of several items of one title is meant. */
export type OutlineUpdate = MatchByTitle & { matchVolume?: string } & Partial<OutlineCreate>

/** Changes to a project that wait for the user's review. */
export interface GlobalAssistantProposal {
  summary: string
  constraintCreates: ConstraintCreate[]
  worldviewCreates: WorldviewCreate[]
  worldviewUpdates: WorldviewUpdate[]
  characterCreates: CharacterCreate[]
  characterUpdates: CharacterUpdate[]
  characterDeletes: CharacterDelete[]
  organizationCreates: OrganizationCreate[]
  organizationUpdates: OrganizationUpdate[]
  outlineCreates: OutlineCreate[]
  outlineUpdates: OutlineUpdate[]
  notes: string[]
  /** The names of what did not fit into one proposal. The author can ask for them. */
  omitted?: string[]
}

/** A text that a write-back has replaced. */
export interface ReplacedText {
  /** The kind of record, as the author reads it. */
  category: string
  recordId: string
  title: string
  field: string
  text: string
}

export interface GlobalAssistantSession {
  id: string
  title: string
  /** Absent: the session follows the application's model. */
  model?: string
  modelPinned: boolean
  messages: AssistantMessage[]
  proposal: GlobalAssistantProposal | null
  lastProposalPrompt: string
  lastAssistantReply: string
  /** Newest first. */
  replacedTexts?: ReplacedText[]
  createdAt: string
  updatedAt: string
}

/** The assistant's fields of a project workspace. */
export interface GlobalAssistantState {
  /** The very list of the active session. */
  messages: AssistantMessage[]
  globalAssistantSessions: GlobalAssistantSession[]
  activeGlobalAssistantSessionId: string
}
