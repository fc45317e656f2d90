import type { GlobalAssistantProposal } from '@shared/assistant/types'
import type { UnknownRecord } from '@shared/values'

export const KNOWLEDGE_DOCUMENT_SOURCE_TYPES = [
  'reference-summary',
  'reference-chunk',
  'reference-contract',
  'reference-style-profile',
  'reference-rhythm-index',
  'reference-emotion-module',
  'reference-character-system',
  'reference-setting-system',
  'reference-beat-unit',
  'workflow-document',
  'canon-fact',
  'chapter-summary',
  'video-analysis',
] as const
export type KnowledgeSourceType = (typeof KNOWLEDGE_DOCUMENT_SOURCE_TYPES)[number]

/** A text that retrieval can put into a prompt. */
export interface KnowledgeDocument {
  id: string
  /** Empty when the document is bound to no project. */
  projectId: string
  title: string
  sourceType: KnowledgeSourceType
  sourceLabel: string
  content: string
  summary: string
  keywords: string[]
  metadata: UnknownRecord
  createdAt: string
  updatedAt: string
}

export interface ReferenceStyleMetric {
  label: string
  value: string
}

/** What a model says of a work. */
export interface ReferenceWorkAnalysis {
  overview: string
  sentenceStyle: string
  dialogueRatio: string
  pacingControl: string
  emotionExpression: string
  narrativePerspective: string
  styleRules: string[]
  plotOutline: string
  reusableStylePrompt: string
  avoidRules: string[]
}

export interface ReferenceStyleAnalysis extends ReferenceWorkAnalysis {
  createdAt: string
  fileName: string
  fileType: 'txt' | 'md' | 'docx'
  characterCount: number
  chapterCount: number
  excerpt: string
  topKeywords: string[]
  metrics: ReferenceStyleMetric[]
}

/** A book of the user's reference library. */
export interface ReferenceWork {
  id: string
  title: string
  source: string
  notes: string
  fileName: string
  metadata: UnknownRecord
  analysis?: ReferenceStyleAnalysis
}

export interface KnowledgeLibrary {
  referenceWorks: readonly ReferenceWork[]
  knowledgeDocuments: readonly KnowledgeDocument[]
}

export const AI_RUN_STATUSES = ['running', 'success', 'error', 'canceled'] as const
type AiRunStatus = (typeof AI_RUN_STATUSES)[number]

export interface AiRunUsage {
  promptTokens?: number
  completionTokens?: number
  totalTokens?: number
  reasoningTokens?: number
  cachedInputTokens?: number
}

export interface AiRunMedia {
  kind: 'image' | 'video' | 'audio'
  url: string
  mimeType?: string
  posterUrl?: string
  title?: string
}

export interface AiRunOutput {
  text?: string
  media?: AiRunMedia[]
  /** The result as JSON text, when it holds neither text nor media. */
  structuredJson?: string
  /** When the media links expire. */
  expiresAt?: string
}

const AI_RUN_STAGES = ['local-preparation', 'model-or-response', 'stream-processing'] as const
export type AiRunStage = (typeof AI_RUN_STAGES)[number]

export const AI_RUN_FAILURE_SOURCES = ['provider', 'network', 'local', 'unknown'] as const

export interface AiRunDiagnostic {
  /** An `AiRunStage` in runs of this version. */
  stage: string
  source: (typeof AI_RUN_FAILURE_SOURCES)[number]
  errorName?: string
  errorCode?: string | number
  statusCode?: number
  /** A `Fate` (`shared/ai/fate.ts`), where it is certain. */
  fate?: string
  /** What an answer of no use lacked. */
  reason?: string
}

/** A knowledge snippet that went into a prompt. */
export interface AiRunKnowledge {
  documentId: string
  title: string
  sourceType: KnowledgeSourceType | `reference-${string}`
  sourceLabel: string
  snippet: string
  keywords: string[]
  /** Told as what an AI has noted, which binds nobody. */
  isNote?: boolean
}

export interface AiRunToolCall {
  tool: string
  args: UnknownRecord
  durationMs: number
  status: 'ok' | 'error'
  error?: string
}

/** A document that an agent wants saved. */
export type KnowledgeDocumentDraft = Pick<KnowledgeDocument, 'title' | 'sourceType' | 'content'> &
  Partial<KnowledgeDocument>

/** What the AI layer reports of a run; it becomes a record once it has an id. */
export interface AiRunMeta {
  task: string
  projectId: string
  chapterId?: string
  clientKey?: string
  provider: string
  model: string
  modelName?: string
  modelProtocol?: string
  status: AiRunStatus
  startedAt: string
  /** Absent while running. */
  finishedAt?: string
  durationMs?: number
  usage?: AiRunUsage
  usedKnowledge: AiRunKnowledge[]
  usedSkills: string[]
  repairTriggered: boolean
  error: string
  responsePreview: string
  output?: AiRunOutput
  diagnostic?: AiRunDiagnostic
  finishReason?: string
  streamCompleted?: boolean
  toolCalls?: AiRunToolCall[]
  producedKnowledgeDocuments?: KnowledgeDocumentDraft[]
  producedSettingProposal?: Partial<GlobalAssistantProposal>
  assistantSessionId?: string
}

export interface AiRunRecord extends AiRunMeta {
  id: string
}
