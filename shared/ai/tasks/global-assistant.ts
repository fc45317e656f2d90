import type { GlobalAssistantMode } from '@shared/assistant/modes'
import type { AssistantMessage, GlobalAssistantProposal } from '@shared/assistant/types'
import type { KnowledgeDocument } from '@shared/knowledge/types'
import type { TextResult } from '../writing-results'
import type { Excerpts, ProjectContext, StoryContext, Task } from './common'

export interface GlobalAssistantContext extends ProjectContext, StoryContext {
  assistantMode: GlobalAssistantMode
  projectConstraints: Excerpts<KnowledgeDocument>
  /** What was said before. */
  recentMessages: Excerpts<AssistantMessage>
  /** What the author has neither taken into the project nor turned down. */
  waitingProposal?: GlobalAssistantProposal
}

interface TurnFields {
  assistantSessionId: string
  /** The message that the reply is written into. What the run proposes is marked with it. */
  assistantReplyId: string
  projectWordCount: string
}

export interface GlobalAssistantTasks {
  'global-assistant': Task<GlobalAssistantContext & TurnFields, TextResult>
  'global-assistant-proposal': Task<GlobalAssistantContext & { assistantReply: string }, GlobalAssistantProposal>
}
