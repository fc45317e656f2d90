import type {
  JimengTaskEvent,
  SubmitImageRequest,
  SubmitVideoRequest,
  TaskRequest,
  TaskTaken,
} from '@main/jimeng/protocol'
import type { registerIdempotency } from './idempotency'
import type { createTaskRunners } from './runners'
import type { JimengSidecarTask } from './task'

const REMEMBERED_MS = 60_000

interface TaskServices extends ReturnType<typeof createTaskRunners> {
  registerIdempotency: typeof registerIdempotency
  cancelUpstream(task: JimengSidecarTask): void
  send(event: JimengTaskEvent): void
}

/** The tasks that the host has handed over. */
export function createSidecarTasks(services: TaskServices) {
  const activeTasks = new Map<string, JimengSidecarTask>()

  function run(request: TaskRequest, task: JimengSidecarTask): Promise<void> {
    if (request.type === 'resume-video') return services.runRecoveredVideoTask(task)
    return request.type === 'submit-image' ? services.runImageTask(task, request) : services.runVideoTask(task, request)
  }

  /** False when this very submission has been taken before. */
  function isNew({ idempotencyKey, submitId }: SubmitImageRequest | SubmitVideoRequest): boolean {
    const earlier = idempotencyKey && services.registerIdempotency(idempotencyKey, submitId)
    if (earlier && earlier !== submitId) throw new Error('该请求已提交过；为避免重复扣点，没有再次提交')
    return !earlier
  }

  return {
    /** Starts the work, and answers before it is done. */
    take(request: TaskRequest): TaskTaken {
      const { submitId, sessionId, outputDir } = request
      if (request.type !== 'resume-video' && !isNew(request)) return {}
      const task: JimengSidecarTask = {
        submitId,
        sessionId,
        outputDir,
        type: request.type === 'submit-image' ? 'image' : 'video',
        model: 'model' in request ? request.model : '',
        prompt: 'prompt' in request ? request.prompt : '',
        upstreamHistoryId: 'upstreamHistoryId' in request ? request.upstreamHistoryId : undefined,
        deadlineAtMs: 'deadlineAt' in request ? Date.parse(request.deadlineAt) : undefined,
        cancelRequested: false,
        hasEnded: false,
      }
      activeTasks.set(submitId, task)
      void run(request, task).then(() => {
        task.hasEnded = true
        // The same video may have been taken up again meanwhile.
        const forget = () => activeTasks.get(submitId) === task && activeTasks.delete(submitId)
        setTimeout(forget, REMEMBERED_MS).unref()
      })
      return { upstreamHistoryId: task.upstreamHistoryId }
    },
    cancel(submitId: string): void {
      const task = activeTasks.get(submitId)
      if (!task || task.hasEnded || task.cancelRequested) return
      task.cancelRequested = true
      services.send({ type: 'task-event', submitId, status: 'cancelled', upstreamHistoryId: task.upstreamHistoryId })
      task.downloadController?.abort()
      services.cancelUpstream(task)
    },
  }
}
