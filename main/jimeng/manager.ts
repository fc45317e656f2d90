import { randomUUID } from 'node:crypto'
import { delay } from '@shared/async/waits'
import { NO_SESSION } from '@shared/jimeng/status'
import {
  isFinishedStatus,
  JIMENG_VIDEO_MAX_WAIT_MS,
  type JimengLocalTask,
  type JimengLocalTaskParams,
  type JimengTaskType,
} from '@shared/jimeng/tasks'
import { clamp, errorMessage } from '@shared/values'
import type { JimengTaskEvent, SessionCheck, TaskRequest } from './protocol'
import type { JimengSessionStore, ValidationOptions } from './session-store'
import { createSidecarClient, type SidecarClientOptions } from './sidecar-client'
import { changeTask, type StatusChange, type StatusSource } from './task-status'
import { createTaskStore } from './task-store'
import type { JimengLocalSidecarManager, TaskEventHandler } from './types'

const MAX_CONCURRENT_TASKS = 3
const CRASH_RESET_MS = 60_000
const MAX_RESTARTS = 3
const FIRST_RESTART_MS = 1000
const MAX_RESTART_MS = 30_000
const HISTORY_ID_WAIT_MS = 5000
const HISTORY_ID_CHECK_MS = 100
const DEFAULT_LIST_LIMIT = 100
const MAX_LIST_LIMIT = 500

const CRASHED = 'Sidecar 进程崩溃，提交状态未知；为避免重复扣点，没有自动重新提交'
const SESSION_CHANGED = '本地会话切换时提交状态未知；为避免重复扣点，没有自动重新提交'

export interface JimengManagerOptions extends Pick<SidecarClientOptions, 'ffprobePath' | 'startProcess'> {
  session: JimengSessionStore
  /** Without it nothing outlives the program. */
  taskDatabasePath?: string
}

/**
 * Queues, watches and stores the tasks of the author's own Jimeng account. A submission whose fate is unknown is never
 * repeated, since it may have been paid for: a video goes on by the service's record of it, everything else fails.
 */
export function createJimengManager(options: JimengManagerOptions): JimengLocalSidecarManager {
  const { session } = options
  const store = createTaskStore(options.taskDatabasePath)
  const { tasks } = store
  /** First in, first out. */
  const queue: JimengLocalTask[] = store.loadPersistedTasks()
  /** Admitted and not yet ended. A cancelled task keeps its place until the sidecar has let go of it. */
  const active = new Set<JimengLocalTask>()
  let onTaskEvent: TaskEventHandler | undefined
  let hasSession = true
  let crashCount = 0
  let crashReset: NodeJS.Timeout | undefined
  let stopping: Promise<void> | undefined
  /** The program ends, and the next one deals with the tasks as they are. */
  let isOver = false

  const sidecar = createSidecarClient({
    ...options,
    readSessionId: session.readStoredSessionId,
    onTaskEvent: handleTaskEvent,
    onStart() {
      // It never starts without one, which may have been out of reach only for a while.
      hasSession = true
      clearTimeout(crashReset)
      crashReset = setTimeout(() => (crashCount = 0), CRASH_RESET_MS).unref()
    },
    onCrash: handleCrash,
  })

  function change(task: JimengLocalTask, source: StatusSource, to: StatusChange): void {
    changeTask(task, source, to)
    store.persistTaskStatus(task)
  }

  function leaveQueue(task: JimengLocalTask): void {
    const place = queue.indexOf(task)
    if (place >= 0) queue.splice(place, 1)
  }

  function nextTask(): JimengLocalTask | undefined {
    // What was paid for waits until there is a session again.
    const place = queue.findIndex(({ upstreamHistoryId }) => hasSession || !upstreamHistoryId)
    return place < 0 ? undefined : queue.splice(place, 1)[0]
  }

  function processQueue(): void {
    // A task that came now would go to a process that is about to end.
    while (!stopping && !isOver && active.size < MAX_CONCURRENT_TASKS) {
      const task = nextTask()
      if (!task) return
      active.add(task)
      change(task, 'host', { status: task.upstreamHistoryId ? 'generating' : 'submitting' })
      void startTask(task)
    }
  }

  async function startTask(task: JimengLocalTask): Promise<void> {
    try {
      await start()
      const request = await describeTask(task)
      // Cancelled or taken back meanwhile: nothing may be submitted, and so paid for, any more.
      if (!active.has(task) || isFinishedStatus(task.status)) return release(task)
      const { status = 'generating', upstreamHistoryId } = await sidecar.send(request)
      change(task, 'reply', { status, upstreamHistoryId })
    } catch (error) {
      if (isOver) return
      const message = errorMessage(error)
      if (message === NO_SESSION) hasSession = false
      // The exit or the stop that ended the request takes these back, or has done so.
      const isTakenBack = queue.includes(task) || (stopping && task.upstreamHistoryId)
      if (isTakenBack) return
      if (!hasSession && task.upstreamHistoryId && !isFinishedStatus(task.status)) queue.unshift(task)
      else failTask(task, message)
      release(task)
    }
  }

  function release(task: JimengLocalTask): void {
    active.delete(task)
    processQueue()
  }

  function failTask(task: JimengLocalTask, error: string): void {
    change(task, 'host', { status: 'failed', error })
    if (task.status === 'failed') onTaskEvent?.({ submitId: task.submitId, status: 'failed', error })
  }

  async function describeTask(task: JimengLocalTask): Promise<TaskRequest> {
    const { submitId, type, params, upstreamHistoryId } = task
    const sessionId = (await session.readStoredSessionId()) ?? ''
    const createdAt = Date.parse(task.createdAt) || Date.now()
    const deadlineAt = new Date(createdAt + JIMENG_VIDEO_MAX_WAIT_MS).toISOString()
    const { model, prompt, ratio, resolution, localMediaAccessToken, idempotencyKey, outputDir } = params
    if (upstreamHistoryId) {
      if (type !== 'video') throw new Error('当前版本只支持恢复视频生成任务')
      if (!outputDir) throw new Error('恢复视频任务缺少输出目录')
      return { type: 'resume-video', submitId, sessionId, upstreamHistoryId, outputDir, deadlineAt }
    }
    const common = {
      submitId,
      sessionId,
      model,
      prompt,
      ratio,
      resolution,
      localMediaAccessToken,
      idempotencyKey,
      outputDir,
    }
    if (type === 'image') {
      const { negativePrompt, referenceImagePath, referenceImagePaths } = params
      return { type: 'submit-image', ...common, negativePrompt, referenceImagePath, referenceImagePaths }
    }
    const { duration, firstFramePath, lastFramePath, images, videos, audios, characterVoiceBindings } = params
    const media = { firstFramePath, lastFramePath, images, videos, audios, characterVoiceBindings }
    return { type: 'submit-video', ...common, duration, ...media, deadlineAt }
  }

  function handleTaskEvent({ submitId, status, upstreamHistoryId, outputs, error, isRecalled }: JimengTaskEvent): void {
    const task = tasks.get(submitId)
    if (task) {
      if (isRecalled && task.recall) task.recall = { ...task.recall, isConfirmed: true }
      change(task, 'event', { status, upstreamHistoryId, outputs, error })
      if (isFinishedStatus(status)) release(task)
    }
    onTaskEvent?.({ submitId, status, outputs, error })
  }

  /** The sidecar is gone: its videos go back to the front of the queue, all else has an unknown fate. */
  function takeBackActiveTasks(reason: string): void {
    const interrupted = [...active]
    active.clear()
    for (const task of interrupted) {
      if (isFinishedStatus(task.status)) continue
      const isResumable = task.type === 'video' && task.upstreamHistoryId
      change(task, 'host', isResumable ? { status: 'generating' } : { status: 'failed', error: reason })
      if (isResumable) queue.unshift(task)
    }
  }

  function handleCrash(): void {
    clearTimeout(crashReset)
    crashCount++
    takeBackActiveTasks(CRASHED)
    if (!queue.length || crashCount > MAX_RESTARTS) return
    setTimeout(processQueue, Math.min(MAX_RESTART_MS, FIRST_RESTART_MS * 2 ** (crashCount - 1))).unref()
  }

  async function start(): Promise<void> {
    await stopping
    await sidecar.start()
  }

  const awaitsHistoryId = () =>
    [...active].some(({ type, status, upstreamHistoryId }) => {
      return type === 'video' && !upstreamHistoryId && !isFinishedStatus(status)
    })

  async function shutDown(): Promise<void> {
    for (let waited = 0; waited < HISTORY_ID_WAIT_MS && awaitsHistoryId(); waited += HISTORY_ID_CHECK_MS) {
      await delay(HISTORY_ID_CHECK_MS)
    }
    clearTimeout(crashReset)
    await sidecar.stop()
    takeBackActiveTasks(SESSION_CHANGED)
  }

  const stop = () =>
    (stopping ??= shutDown().finally(() => {
      stopping = undefined
    }))

  async function checkSession(sessionId: string): Promise<SessionCheck> {
    await start()
    return sidecar.send({ type: 'validate-session', sessionId })
  }

  async function recordCheck(sessionId: string, options: ValidationOptions) {
    const check = await checkSession(sessionId).catch((error) => {
      return { valid: false, retryable: true, errorCode: 'JIMENG_VALIDATION_UNAVAILABLE', error: errorMessage(error) }
    })
    session.updateValidationStatus(check, options)
    if (check.valid) processQueue()
    return session.getCredentialStatus()
  }

  function submit(type: JimengTaskType, params: JimengLocalTaskParams): JimengLocalTask {
    const idempotencyKey = params.idempotencyKey || randomUUID()
    const known = store.findTaskByIdempotencyKey(idempotencyKey)
    if (known) return known
    const task: JimengLocalTask = {
      submitId: randomUUID(),
      type,
      params: { ...params, idempotencyKey },
      status: 'queued',
      createdAt: new Date().toISOString(),
    }
    tasks.set(task.submitId, task)
    store.persistTask(task)
    queue.push(task)
    processQueue()
    return task
  }

  const listTasks: JimengLocalSidecarManager['listTasks'] = (query = {}) => {
    const { activeOnly, projectId, chapterId, targetClipId } = query
    const limit = clamp(Math.trunc(Number(query.limit)) || DEFAULT_LIST_LIMIT, 1, MAX_LIST_LIMIT)
    const isWanted = ({ status, params }: JimengLocalTask) =>
      !(activeOnly && isFinishedStatus(status)) &&
      (!projectId || params.projectId === projectId) &&
      (!chapterId || params.chapterId === chapterId) &&
      (!targetClipId || params.targetClipId === targetClipId)
    return store
      .newestTasks(limit)
      .filter(isWanted)
      .sort((a, b) => b.createdAt.localeCompare(a.createdAt))
      .slice(0, limit)
  }

  return {
    getStatus: async () => ({ ...session.getCredentialStatus(), sidecarRunning: sidecar.isRunning() }),
    isRunning: sidecar.isRunning,
    start,
    stop,
    stopSync() {
      isOver = true
      clearTimeout(crashReset)
      sidecar.kill()
    },
    setTaskEventHandler(handler) {
      onTaskEvent = handler
    },
    async validateSession(sessionId) {
      const check = await checkSession(sessionId)
      session.updateValidationStatus(check)
      if (!check.valid) throw new Error(check.error || 'SessionID 验证失败')
    },
    async saveAndValidate(sessionId) {
      await session.writeStoredSessionId(sessionId)
      await stop()
      return recordCheck(sessionId, { preserveValid: false })
    },
    async validate() {
      const sessionId = await session.readStoredSessionId()
      if (sessionId) return recordCheck(sessionId, { preserveValid: true })
      session.updateValidationStatus({ valid: false })
      return session.getCredentialStatus()
    },
    async clear() {
      await stop()
      await session.clearStoredSessionId()
      hasSession = false
      return session.getCredentialStatus()
    },
    async listModels() {
      await start()
      const sessionId = (await session.readStoredSessionId()) ?? ''
      return (await sidecar.send({ type: 'list-models', sessionId })).models ?? []
    },
    submitImage: (params) => submit('image', params),
    submitVideo: (params) => submit('video', params),
    queryTask: store.queryTask,
    queryTaskByRequestId: store.findTaskByIdempotencyKey,
    listTasks,
    cancelTask(submitId) {
      const task = tasks.get(submitId)
      if (!task || isFinishedStatus(task.status)) return false
      if (task.status !== 'queued') {
        task.recall = { at: Date.now(), isConfirmed: false }
        sidecar.order({ type: 'cancel-task', submitId })
      }
      leaveQueue(task)
      change(task, 'host', { status: 'cancelled' })
      return true
    },
    forgetProjectTasks(projectId) {
      if (listTasks({ projectId, activeOnly: true, limit: MAX_LIST_LIMIT }).length) {
        throw new Error('该项目仍有即梦任务运行，请完成或取消任务后重试删除')
      }
      for (const task of [...tasks.values()].filter(({ params }) => params.projectId === projectId)) {
        tasks.delete(task.submitId)
        active.delete(task)
      }
    },
    async resumePersistedTasks() {
      if (!queue.length) return
      hasSession = Boolean(await session.readStoredSessionId())
      if (hasSession) processQueue()
    },
  }
}
