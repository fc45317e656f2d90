import type {
  AiTaskContext,
  AiTaskPayload,
  AiTaskSettings,
  KnowledgeContext,
  RetrievedKnowledgeItem,
} from '@shared/ai/types'
import type { AiRunUsage, KnowledgeDocumentDraft } from '@shared/knowledge/types'
import type { PickedSkill } from '@shared/skills/types'
import type { StateBackfillProgress, StateBackfillResult, StoryStateContext } from '@shared/story-state/types'

/** A chapter or episode that the AI has just written. */
export interface FinishedDraft {
  settings: AiTaskSettings
  projectId: string
  /** May be empty. */
  chapterId: string
  /** The position in the book, from 1. */
  chapterIndex: number
  text: string
  context: AiTaskContext
  /** After it was read for the state. */
  onUsage(usage: AiRunUsage | undefined): void
  /** Aborts when the studio quits. */
  signal: AbortSignal
}

/** The documents that one agent run saved, each completed with its project, source and key. */
export interface DocumentCollector {
  readonly documents: KnowledgeDocumentDraft[]
  collectDocument(document: KnowledgeDocumentDraft): void
}

interface StateBackfillRun {
  onProgress(progress: StateBackfillProgress): void
  /** After every reading, also one that can't be used. */
  onUsage(usage: AiRunUsage | undefined): void
  signal: AbortSignal
  /** Also the chapters that the state knows as they stand. */
  isAnew?: boolean
}

/** All that the task runner asks of a project's knowledge and story state. */
export interface KnowledgePort {
  /** Reads the host's latest workspace. */
  retrieveKnowledgeContext(request: AiTaskPayload): KnowledgeContext
  /** Writes the story state and related passages into `request.context`. Never fails. */
  enrichTaskContextForGeneration(request: AiTaskPayload, settings: AiTaskSettings, signal?: AbortSignal): Promise<void>
  mergeSkillReferenceKnowledge(
    usedKnowledge: RetrievedKnowledgeItem[],
    skills: PickedSkill[],
    context?: AiTaskContext,
  ): RetrievedKnowledgeItem[]
  createDocumentCollector(request: AiTaskPayload): DocumentCollector

  /** Resolves once the chapter holds the text. Its page writes none over what somebody has typed meanwhile. */
  untilHeld(draft: Pick<FinishedDraft, 'projectId' | 'chapterId' | 'text'>): Promise<void>
  /** After a novel's chapter. Like the next, it never fails and tells the windows itself what went wrong. */
  runPostGenerationPipeline(draft: FinishedDraft): Promise<void>
  /** After an episode. */
  runSemanticIndexPipeline(draft: FinishedDraft, unitLabel: string): Promise<void>

  /** The state of all characters. */
  readStoryState(projectId: string): Promise<StoryStateContext>
  /** Takes back what the chapter has told, since it has another text now. */
  withdrawChapterState(projectId: string, chapterId: string): Promise<void>
  backfillProjectStateFromChapters(
    settings: AiTaskSettings,
    projectId: string,
    run: StateBackfillRun,
  ): Promise<StateBackfillResult>
}
