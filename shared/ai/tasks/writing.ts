import type { ToldPlot } from '@shared/chapters/outline-summary'
import type { AuditIssue, AuditTaskResult } from '../audit'
import type { ProposedEdit } from '../edits'
import type { WorkflowDocumentTexts } from '../workflow-document-texts'
import type {
  ChapterMemo,
  ChapterMemoResult,
  DetectedPlotThreads,
  ScenePlanResult,
  TextResult,
} from '../writing-results'
import type { CastContext, ChapterFields, ProjectContext, StoryContext, Task, VolumeFields } from './common'

export interface ChapterSummary extends ToldPlot {
  title: string
  /** By it, what was read of the chapter is found. */
  id?: string
  /** Of a text that nobody has summed up. */
  preview?: string
}

export interface RelatedChapter extends ChapterSummary {
  preview: string
}

/** Where a chapter stands among those that share its outline item. */
export interface OutlineChapterSplit {
  currentPart: number
  totalParts: number
  previousParts: RelatedChapter[]
}

export interface ChapterEnding {
  title: string
  endingText: string
  /** By the numbers, the chapters between the two that nobody has written yet. */
  missing?: { first: number; last: number }
}

export interface ChapterOpening {
  title: string
  openingText: string
}

export interface ChapterContext extends ProjectContext, StoryContext, ChapterFields {
  relatedChapters?: readonly RelatedChapter[]
  earlierChapterSummaries?: readonly ChapterSummary[]
  novelOpenerSummary?: ChapterSummary | null
  /** Of the next chapter, where it is written and nothing is missing before it. */
  textBehind?: ChapterOpening | null
  /** Of an adaptation: its tone, and whom no episode may show. */
  adaptationToneProfile?: object | null
  forbiddenCharacters?: readonly string[]
}

/** All stages of a first draft share one context, to which each adds what it has found. */
export interface DraftContext extends ChapterContext {
  targetWordCount?: number
  authorWishes?: string
  chapterSortOrder?: number
  chapterHasExistingContent?: boolean
  /** The story's state waits for a text that an audit has passed or had repaired. */
  isAuditedNext?: boolean
  outlineAdherenceMode?: string
  outlineChapterSplit?: OutlineChapterSplit | null
  previousChapterHandoff?: ChapterEnding | null
  previousEpisodeHandoff?: ChapterEnding | null
  nextEpisodeBoundary?: ChapterSummary | null
  recentEndingsTrail?: readonly { chapterTitle: string; endingLine: string }[]
  recentWritingJournals?: readonly { title: string; content: string }[]
  chapterMemo?: ChapterMemo | null
  chapterMemoText?: string | null
  draftText?: string
  projectConstraints?: string
  auditIssues?: readonly AuditIssue[]
  deterministicReport?: object
  genreQualityProfileId?: string
}

export interface SaidMessage {
  role: string
  content: string
  /** The chapter that it is about, unless that is the open one. */
  saidIn?: string
  /** What it has proposed for the text, which its words do not repeat. */
  edits?: readonly SaidEdit[]
}

export interface SaidEdit {
  /** Empty where nothing was replaced, or more than what the model has quoted. */
  old: string
  text: string
}

export interface ChapterAssistantContext extends ChapterContext {
  assistantSessionId?: string
  chapterSortOrder?: number
  enabledContextModules?: readonly string[]
  chapterVolume?: string
  activeDocumentType?: 'main' | 'parallel'
  activeDocumentId?: string
  activeDocumentTitle?: string
  activeDocumentContent?: string
  /** Its author has taken all text out of the chapter. The host keeps that until there is new. */
  isEmptied?: boolean
  /** Of earlier replies. Nothing of them is in the text yet. */
  waitingEdits?: readonly ProposedEdit[]
  recentMessages?: readonly SaidMessage[]
  selectedText?: string
  /** Tells the selection from the same words elsewhere. */
  textAroundSelection?: { prefixText: string; suffixText: string }
  responseMode?: string
  responseLength?: string
  quickAction?: string
}

export const ASSISTANT_COMMANDS = [
  'insert-into-chapter',
  'update-chapter-title',
  'update-chapter-summary',
  'create-outline-item',
  'append-workflow-document-entry',
  'update-workflow-document',
  'save-knowledge-document',
] as const

export interface AssistantActionProposal {
  /** One of `ASSISTANT_COMMANDS`, once the proposal has been accepted as valid. */
  commandType: string
  target: string
  reason: string
  title: string
  summary: string
  destructive: boolean
  requiresConfirmation: boolean
  payload: Record<string, unknown>
}

export interface WritingTasks {
  'assistant-intent': Task<ChapterAssistantContext, { intent: 'chat' | 'proposal'; reason: string }>
  'assistant-action-proposal': Task<ChapterAssistantContext, AssistantActionProposal>
  'chapter-session-note': Task<
    ProjectContext & ChapterFields & { emotionArc?: string; endingSnippet?: string; auditSummary?: string },
    { sessionNote: { craftDecisions: string; effectiveReferences: string; nextChapterAdvice: string } }
  >
  'chapter-memo': Task<DraftContext, ChapterMemoResult>
  'chapter-first-draft': Task<DraftContext, TextResult>
  'chapter-audit': Task<DraftContext, AuditTaskResult>
  'chapter-repair': Task<DraftContext, TextResult>
  'chapter-scene-plan': Task<DraftContext, ScenePlanResult>
  'short-drama-episode-draft': Task<DraftContext, TextResult>
  'short-drama-audit': Task<DraftContext, AuditTaskResult>
  'short-drama-repair': Task<DraftContext, TextResult>
  'chapter-assistant': Task<ChapterAssistantContext, TextResult>
  'chapter-summarize': Task<ProjectContext & CastContext & ChapterFields, TextResult>
  'plot-thread-detect': Task<
    ProjectContext & ChapterFields & { existingThreads: readonly string[] },
    DetectedPlotThreads
  >
  'workflow-documents': Task<ProjectContext & StoryContext & VolumeFields, WorkflowDocumentTexts>
}
