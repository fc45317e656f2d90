import type { AssetExtractionType } from '@shared/extraction/types'
import type { z } from 'zod'
import type { coReadingMutationSchema, coReadingOverviewSchema, coReadingTaskSchema } from './protocol'

export type CoReadingTask = z.infer<typeof coReadingTaskSchema>
export type CoReadingOverview = z.infer<typeof coReadingOverviewSchema>
export type CoReadingMutation = z.infer<typeof coReadingMutationSchema>
export type CoReadingCandidate = NonNullable<CoReadingTask['candidates']>[number]
export type CoReadingAsset = NonNullable<CoReadingTask['existingAssets']>[number]
export type CoReadingTarget = NonNullable<Extract<CoReadingMutation, { action: 'start' }>['target']>

/** What there is to read in a work, and what its cards are. */
export type CoReadingSource = Pick<CoReadingOverview, 'chapters'> & { assets: CoReadingAsset[] }

export interface CoReadingRunRequest {
  projectId: string
  assetType: AssetExtractionType
  mode: CoReadingTask['mode']
  model: string
  chapterIds: readonly string[]
  target?: CoReadingTarget
  runId?: string
}

/** One under review may have come to an end before all was read. */
export const canRetryCoReading = ({ status, retryable }: CoReadingTask): boolean =>
  status === 'failed' ? retryable !== false : status === 'review' && retryable === true

/** Whether a task shows that the operation has reached it, also when its answer was lost. */
export function confirmsCoReadingMutation(task: CoReadingTask, mutation: CoReadingMutation): boolean {
  const { operationId } = mutation
  if (mutation.action === 'start') return task.operationId === operationId
  if (task.id !== mutation.taskId) return false
  const last = mutation.action === 'approve' ? task.receipt?.operationId : task.lastOperationId
  return last === operationId || task.appliedOperationIds?.includes(operationId) === true
}
