// The chapter assistant's conversations as the host stores them.
import type { UnknownRecord } from '@shared/values'
import type { AssistantMessage } from './types'

export const SESSION_NOT_FOUND = 'SESSION_NOT_FOUND'
/** Another page has saved the conversation since this one read it. */
export const SESSION_OUTDATED = 'SESSION_OUTDATED'

export interface ChapterAssistantMessage extends AssistantMessage {
  /** Milliseconds since 1970. */
  createdAt?: number
  /** Where a reply was asked for. The conversation goes on in the other chapters. */
  chapterId?: string
  /** The first reply to its question, where that was asked anew. */
  insteadOf?: string
  /** What the author had marked for this reply. */
  marked?: string
  modelKey?: string
  /** The quick action that the author's message stands for. */
  templateId?: string
  /** Says where a document beside a chapter came from. The model never sees it. */
  isGeneratedContext?: boolean
  /** The studio's own word, and no text for a chapter. */
  isNotice?: boolean
}

/** Whether a conversation is about main texts or about one document beside a chapter. */
export interface SessionScopeMetadata {
  kind: 'chapter' | 'parallel'
  chapterId: string
  documentId?: string
}

export interface AssistantSessionRow {
  id: string
  title: string
  created_at: string
  updated_at: string
  /** As it was stored; absent in sessions from before there were scopes. */
  scope?: UnknownRecord
}

export interface AssistantSessionRecord extends AssistantSessionRow {
  project_id: string
  messages: readonly unknown[]
}

export interface AssistantSessionSave {
  id: string
  projectId: string
  title: string
  messages: readonly ChapterAssistantMessage[]
  scope?: SessionScopeMetadata
  /** `updated_at` of the conversation that this one goes on from, or empty for a new one. */
  replaces?: string
}
