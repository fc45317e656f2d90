import {
  isFinishedStatus,
  type JimengLocalTask,
  type JimengTaskOutput,
  type JimengTaskStatus,
} from '@shared/jimeng/tasks'

/**
 * Who changes a status. `host`: admission, cancellation, failures, exits. `reply`: the answer to a submission, which an
 * event may have overtaken. `event`: what the sidecar reports of the work. `recovery`: the start of the program.
 */
export type StatusSource = 'host' | 'reply' | 'event' | 'recovery'

export interface StatusChange {
  status: JimengTaskStatus
  upstreamHistoryId?: string
  outputs?: JimengTaskOutput[]
  error?: string
}

const IS_ALLOWED: Record<StatusSource, (from: JimengTaskStatus, to: JimengTaskStatus) => boolean> = {
  // A request that fails with its process says more than the exit did.
  host: (from, to) => !isFinishedStatus(from) || (from === 'failed' && to === 'failed'),
  reply: (from) => from === 'queued' || from === 'submitting',
  event: (from, to) => from !== 'cancelled' || isFinishedStatus(to),
  recovery: () => true,
}

/** Every change of a task's status goes through here. The record id is kept even when the status may not change. */
export function changeTask(task: JimengLocalTask, source: StatusSource, change: StatusChange): boolean {
  const { status, upstreamHistoryId, outputs, error } = change
  if (upstreamHistoryId) task.upstreamHistoryId = upstreamHistoryId
  if (!IS_ALLOWED[source](task.status, status)) return false
  const keepsError = source === 'event' && (status === 'failed' || status === 'cancelled')
  task.status = status
  task.error = error || (keepsError ? task.error : undefined)
  if (outputs) task.outputs = outputs
  return true
}
