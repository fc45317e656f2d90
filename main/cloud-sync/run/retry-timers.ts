import type { SyncRequest } from './coordinator'

export type RetryTimers = ReturnType<typeof createRetryTimers>

/** One timer for each project whose last attempt failed. It asks for a run, and keeps no process alive. */
export function createRetryTimers(schedule: (request: SyncRequest) => void) {
  const workspaceCloudOutboxRetryTimers = new Map<string, NodeJS.Timeout>()

  function clearWorkspaceCloudOutboxRetry(projectId: string): void {
    clearTimeout(workspaceCloudOutboxRetryTimers.get(projectId))
    workspaceCloudOutboxRetryTimers.delete(projectId)
  }

  return {
    clearWorkspaceCloudOutboxRetry,
    scheduleWorkspaceCloudOutboxRetry(projectId: string, nextAttemptAt: string): void {
      const delayMs = Date.parse(nextAttemptAt) - Date.now()
      if (Number.isNaN(delayMs)) return
      clearWorkspaceCloudOutboxRetry(projectId)
      const timer = setTimeout(
        () => {
          workspaceCloudOutboxRetryTimers.delete(projectId)
          schedule({ reason: 'outbox-retry', projectId, immediate: true })
        },
        Math.max(0, delayMs),
      )
      workspaceCloudOutboxRetryTimers.set(projectId, timer.unref())
    },
    /** The cloud is there again, so there is nothing to wait for. */
    retryNow(projectId: string): void {
      if (!workspaceCloudOutboxRetryTimers.has(projectId)) return
      clearWorkspaceCloudOutboxRetry(projectId)
      schedule({ reason: 'outbox-retry', projectId, immediate: true })
    },
    stop() {
      for (const projectId of workspaceCloudOutboxRetryTimers.keys()) clearWorkspaceCloudOutboxRetry(projectId)
    },
  }
}
