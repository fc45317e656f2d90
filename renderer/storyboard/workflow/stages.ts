// The steps that take an episode through the screenplay skills to its fine storyboard.
import { FINE_STORYBOARD_SKILL_ID } from '@shared/storyboard/split-profiles'
import { errorMessage, nowIso } from '@shared/values'

export type WorkflowMode = 'review-then-fine' | 'full-screenplay'

const WRITING_STAGES = [
  { id: 'project-bible', label: '项目档案', skillId: 'screenplay-project-bible-v1' },
  { id: 'writer', label: '剧本写作', skillId: 'screenplay-writer-v1' },
] as const

const COMMON_STAGES = [
  { id: 'script-doctor', label: '剧本医生', skillId: 'screenplay-doctor-v1' },
  { id: 'dialogue-diagnostic', label: '台词专家', skillId: 'screenplay-dialogue-diagnostic-v1' },
  { id: 'human-gate', label: '人工 Gate' },
  { id: 'fine-storyboard', label: '精细分镜', skillId: FINE_STORYBOARD_SKILL_ID },
] as const

export type WorkflowStageId = (typeof WRITING_STAGES | typeof COMMON_STAGES)[number]['id']

export interface WorkflowStage {
  id: WorkflowStageId
  label: string
  /** The gate has none: there a person decides. */
  skillId?: string
  status: 'pending' | 'running' | 'completed' | 'skipped' | 'waiting-human' | 'failed'
  detail?: string
}

export function initialStages(mode: WorkflowMode): WorkflowStage[] {
  const stages = mode === 'full-screenplay' ? [...WRITING_STAGES, ...COMMON_STAGES] : COMMON_STAGES
  return stages.map((stage) => ({ ...stage, status: 'pending' }))
}

interface WorkflowCheckpoint {
  workflowRunId: string
  mode: WorkflowMode
  projectId: string
  chapterId: string
  stages: readonly WorkflowStage[]
}

/** One per episode. A full storage never stops a run. */
export function persistCheckpoint(checkpoint: WorkflowCheckpoint): void {
  const { projectId, chapterId } = checkpoint
  const record = JSON.stringify({ ...checkpoint, updatedAt: nowIso() })
  try {
    localStorage.setItem(`vane-screenplay-workflow:${projectId}:${chapterId}`, record)
  } catch (error) {
    console.warn('[screenplay-workflow] checkpoint not kept:', errorMessage(error))
  }
}
