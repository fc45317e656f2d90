export const WORKFLOW_DOCUMENT_KEYS = [
  'task_plan',
  'findings',
  'progress',
  'current_status',
  'novel_setting',
  'character_relationships',
  'pending_hooks',
  'resource_ledger',
] as const
export type WorkflowDocumentKey = (typeof WORKFLOW_DOCUMENT_KEYS)[number]

export interface WorkflowDocument {
  key: WorkflowDocumentKey
  title: string
  /** Markdown. */
  content: string
  updatedAt: string
}

/** A part of a novel (卷) or a group of episodes (组). */
export interface OutlineVolume {
  id: string
  title: string
  wordTarget: string
  summary: string
  workflowDocuments: WorkflowDocument[]
  /** When its author has last changed the plot in its `summary`, or in a document by its key. */
  rewrittenAt?: Record<string, string>
}

export const OUTLINE_ITEM_STATUSES = ['idea', 'planned', 'drafting', 'done'] as const
export type OutlineItemStatus = (typeof OUTLINE_ITEM_STATUSES)[number]

/** The plan of one chapter or episode. */
export interface OutlineItem {
  id: string
  volumeId: string
  title: string
  wordTarget: string
  conflict: string
  summary: string
  status: OutlineItemStatus
  sortOrder: number
}

export const NOVEL_WORKFLOW_STAGE_IDS = ['reference', 'premise', 'setting', 'outline', 'draft'] as const
export type NovelWorkflowStageId = (typeof NOVEL_WORKFLOW_STAGE_IDS)[number]

export const NOVEL_WORKFLOW_STAGE_STATUSES = ['todo', 'doing', 'done'] as const
type NovelWorkflowStageStatus = (typeof NOVEL_WORKFLOW_STAGE_STATUSES)[number]

export interface NovelWorkflowStage {
  id: NovelWorkflowStageId
  status: NovelWorkflowStageStatus
}

/** As requests are told it. */
export interface ToldDocument extends Omit<WorkflowDocument, 'updatedAt'> {
  /** Of one that tells how the story stood: when that was. */
  when?: string
  /** Of what it names: what its author has deleted, closed or renamed since. */
  since?: string[]
}
