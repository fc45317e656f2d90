import { randomUUID } from 'node:crypto'
import { rm, rmSync } from 'node:fs'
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
import { createPostponedTasks } from './postponed'
import type { JimengTaskEvent, SessionCheck, TaskRequest } from './protocol'
import type { JimengSessionStore, ValidationOptions } from './session-store'
import { createSidecarClient, type SidecarClientOptions } from './sidecar-client'
import { changeTask, type StatusChange, type StatusSource } from './task-status'
import { createTaskStore } from './task-store'
import type { JimengLocalSidecarManager, TaskEventHandler } from './types'

const MAX_CONCURRENT_TASKS = 4
/** A video can take hours, and a picture seconds: one place is always left for pictures. */
const MAX_CONCURRENT_VIDEOS = 3
const CRASH_RESET_MS = 60_000
const MAX_RESTARTS = 3
const FIRST_RESTART_MS = 1000
const MAX_RESTART_MS = 30_000
const HISTORY_ID_WAIT_MS = 5000
/** Nobody is in a hurry then, and pictures take seconds. */
const PICTURE_WAIT_AT_CLEARING_MS = 30_000
const CHECK_MS = 100
/** A video that a new start takes up gets at least so long, however long the studio was closed. */
const RESUMED_WAIT_MS = 60 * 60_000
/** After so long nobody looks any more for what no account knows. */
const LONGEST_SEARCH_MS = 30 * 24 * 60 * 60_000
const DEFAULT_LIST_LIMIT = 100
const MAX_LIST_LIMIT = 500

const CRASHED = 'Sidecar 进程崩溃，提交状态未知；为避免重复扣点，没有自动重新提交'
const SESSION_CHANGED = '本地会话切换时提交状态未知；为避免重复扣点，没有自动重新提交'
const AWAITS_SESSION = '本机没有即梦 SessionID，视频暂时收不到。填写后会自动继续接收，不会重新生成。'

/** The service has a record of it, by which it can be fetched after any interruption. */
const isPaidVideo = ({ type, status, upstreamHistoryId, params }: JimengLocalTask) =>
  Boolean(type === 'video' && upstreamHistoryId && params.outputDir && !isFinishedStatus(status))

function discardMaterials({ params: { materialsDir } }: JimengLocalTask): void {
  if (materialsDir) rm(materialsDir, { recursive: true, force: true }, () => {})
}

interface JimengManagerOptions extends Pick<SidecarClientOptions, 'ffprobePath' | 'startProcess'> {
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
  const postponed = createPostponedTasks(() => processQueue())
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
    if (isFinishedStatus(task.status)) discardMaterials(task)
  }

  function leaveQueue(task: JimengLocalTask): void {
    const place = queue.indexOf(task)
    if (place >= 0) queue.splice(place, 1)
  }

  function nextTask(isWanted: (task: JimengLocalTask) => boolean): JimengLocalTask | undefined {
    const mayStartVideo = [...active].filter(({ type }) => type === 'video').length < MAX_CONCURRENT_VIDEOS
    const place = queue.findIndex((task) => {
      const isFree = task.type === 'image' || mayStartVideo
      return isFree && (hasSession || !task.upstreamHistoryId) && !postponed.has(task) && isWanted(task)
    })
    return place < 0 ? undefined : queue.splice(place, 1)[0]
  }

  function processQueue(isWanted = (_task: JimengLocalTask) => true): void {
    // A task that came now would go to a process that is about to end.
    while (!stopping && !isOver && active.size < MAX_CONCURRENT_TASKS) {
      const task = nextTask(isWanted)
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
      // The exit or the stop that ended the request takes these back, or has done so.
      const isTakenBack = queue.includes(task) || (stopping && task.upstreamHistoryId)
      if (!isTakenBack) {
        if (isPaidVideo(task)) postpone(task, message)
        else failTask(task, message)
      }
      if (message === NO_SESSION) awaitSession()
      if (!isTakenBack) release(task)
    }
  }

  /** It is asked for again later, and tells why. */
  function postpone(task: JimengLocalTask, error = ''): void {
    if (Date.parse(task.createdAt) + LONGEST_SEARCH_MS < Date.now()) {
      failTask(task, error)
      return
    }
    change(task, 'host', { status: 'generating', error })
    queue.unshift(task)
    postponed.add(task)
  }

  /** What was paid for waits until there is a session again, and tells so. */
  function awaitSession(): void {
    hasSession = false
    for (const task of queue) {
      if (task.upstreamHistoryId) change(task, 'host', { status: 'generating', error: AWAITS_SESSION })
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
    // One that was let go of is only looked at, once its time is over.
    const leastEnd = upstreamHistoryId && !postponed.knows(task) ? Date.now() + RESUMED_WAIT_MS : 0
    const deadlineAt = new Date(Math.max(createdAt + JIMENG_VIDEO_MAX_WAIT_MS, leastEnd)).toISOString()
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

  function handleTaskEvent(event: JimengTaskEvent): void {
    const { submitId, status, upstreamHistoryId, outputs, error, isRecalled, isOutOfReach } = event
    const task = tasks.get(submitId)
    if (task) {
      if (isRecalled && task.recall) task.recall = { ...task.recall, isConfirmed: true }
      change(task, 'event', { status, upstreamHistoryId, outputs, error })
      if (isOutOfReach && active.has(task) && isPaidVideo(task)) postpone(task, error)
      if (isOutOfReach || isFinishedStatus(status)) release(task)
    }
    onTaskEvent?.({ submitId, status, outputs, error })
  }

  /** The sidecar is gone: its videos go back to the front of the queue, all else has an unknown fate. */
  function takeBackActiveTasks(reason: string): void {
    const interrupted = [...active]
    active.clear()
    for (const task of interrupted) {
      if (isFinishedStatus(task.status)) continue
      const isResumable = isPaidVideo(task)
      change(task, 'host', isResumable ? { status: 'generating' } : { status: 'failed', error: reason })
      if (isResumable) queue.unshift(task)
    }
  }

  function handleCrash(): void {
    clearTimeout(crashReset)
    crashCount++
    takeBackActiveTasks(CRASHED)
    if (!queue.length || crashCount > MAX_RESTARTS) return
    setTimeout(() => processQueue(), Math.min(MAX_RESTART_MS, FIRST_RESTART_MS * 2 ** (crashCount - 1))).unref()
  }

  async function start(): Promise<void> {
    await stopping
    await sidecar.start()
  }

  /** Only a video that has its record can be taken from the sidecar without loss. */
  const isAtRisk = (task: JimengLocalTask) => !isFinishedStatus(task.status) && !isPaidVideo(task)

  async function waitFor(type: JimengTaskType, limitMs: number): Promise<void> {
    const isAwaited = (task: JimengLocalTask) => task.type === type && isAtRisk(task)
    for (let waited = 0; waited < limitMs && [...active].some(isAwaited); waited += CHECK_MS) await delay(CHECK_MS)
  }

  async function shutDown(pictureWaitMs: number): Promise<void> {
    await waitFor('image', pictureWaitMs)
    await waitFor('video', HISTORY_ID_WAIT_MS)
    clearTimeout(crashReset)
    await sidecar.stop()
    takeBackActiveTasks(SESSION_CHANGED)
  }

  const stop = (pictureWaitMs = 0) =>
    (stopping ??= shutDown(pictureWaitMs).finally(() => {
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
    if (check.valid) {
      postponed.clear()
      processQueue()
    } else if (check.retryable) {
      // The service could not be asked. To look for a video costs nothing, and goes on until there is an answer.
      processQueue(isPaidVideo)
    }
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
    stop: () => stop(),
    stopSync() {
      isOver = true
      clearTimeout(crashReset)
      sidecar.kill()
      // Nothing is submitted by the next start.
      for (const { params } of tasks.values()) {
        if (params.materialsDir) rmSync(params.materialsDir, { recursive: true, force: true })
      }
    },
    async refuseClosing() {
      await waitFor('video', HISTORY_ID_WAIT_MS)
      const [lost, unsent] = [[...active].filter(isAtRisk).length, queue.filter(isAtRisk).length]
      const reasons = [
        lost && `即梦的 ${lost} 个任务正在提交或生成，现在关闭就收不到了，积分不退。`,
        unsent && `还有 ${unsent} 个即梦任务在排队，现在关闭就不会提交，需要重新生成。`,
      ]
      if (lost + unsent) throw new Error(reasons.filter(Boolean).join(''))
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
      // What is under way goes on with the SessionID that it was ordered with.
      await session.writeStoredSessionId(sessionId)
      return recordCheck(sessionId, { preserveValid: false })
    },
    async validate() {
      const sessionId = await session.readStoredSessionId()
      if (sessionId) return recordCheck(sessionId, { preserveValid: true })
      session.updateValidationStatus({ valid: false })
      return session.getCredentialStatus()
    },
    async clear() {
      await stop(PICTURE_WAIT_AT_CLEARING_MS)
      await session.clearStoredSessionId()
      awaitSession()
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
      if (await session.readStoredSessionId()) processQueue()
      else awaitSession()
    },
  }
}
