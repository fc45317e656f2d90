import type { AiTaskPayload } from '@shared/ai/types'
import type { AiRunRecord } from '@shared/knowledge/types'
import { asRecord, isRecord } from '@shared/values'
import type { RunRelay } from '../runner/run-relay'
import { AiTaskError, type TaskRun } from '../runner/task-run'

export function readTaskRequest(payload: AiTaskPayload): AiTaskPayload {
  if (!isRecord(payload)) throw new Error('AI 任务请求无效。')
  return {
    ...payload,
    settings: isRecord(payload.settings) ? payload.settings : {},
    context: asRecord(payload.context),
  }
}

/**
 * Records a failed task. `preparation` stands in for the run when the runner was never reached;
 * such a failure leaves a record only when it names a project.
 */
export function recordFailure(
  relay: Pick<RunRelay, 'recordRun'>,
  error: unknown,
  preparation: TaskRun,
): { failure: AiTaskError; meta?: AiRunRecord } {
  if (error instanceof AiTaskError) return { failure: error, meta: relay.recordRun(error.aiRunMeta) }
  const failure = preparation.fail(error)
  return { failure, meta: preparation.projectId ? relay.recordRun(failure.aiRunMeta) : undefined }
}
