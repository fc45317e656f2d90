import type { AiTaskHandler } from '@shared/ai/handler'
import { assistantActionProposalHandler, assistantIntentHandler } from './assistant-actions'
import { chapterAssistantHandler } from './chapter-assistant'
import { chapterAuditHandler } from './chapter-audit'
import { chapterFirstDraftHandler } from './chapter-draft'
import { chapterMemoHandler } from './chapter-memo'
import { chapterRepairHandler } from './chapter-repair'
import { chapterSummarizeHandler } from './chapter-summary'
import { episodeDraftHandler } from './episode-draft'
import { plotThreadDetectHandler } from './plot-threads'
import { chapterScenePlanHandler } from './scene-plan'
import { chapterSessionNoteHandler } from './session-note'
import { workflowDocumentsHandler } from './workflow-documents'

export const writingHandlers: AiTaskHandler[] = [
  chapterMemoHandler,
  chapterFirstDraftHandler,
  chapterAuditHandler,
  chapterRepairHandler,
  episodeDraftHandler,
  chapterAssistantHandler,
  assistantIntentHandler,
  assistantActionProposalHandler,
  chapterSessionNoteHandler,
  chapterSummarizeHandler,
  chapterScenePlanHandler,
  plotThreadDetectHandler,
  workflowDocumentsHandler,
]
