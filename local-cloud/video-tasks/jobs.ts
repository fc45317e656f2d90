import { randomUUID } from 'node:crypto'
import { errorMessage, nowIso } from '@shared/values'
import type { CanvasMedia } from '../canvas/media'
import { createHold } from '../hold'
import type { StateStore } from '../state'
import type { TaskEvents } from '../task-events'
import { AwaitsSettings, type Filmer, isUnfinished, type KeepJob, type VideoOrder, type VideoTask } from './task'

/** Per account. The studio keeps every video that it has collected, so old ones need not stay here. */
const KEPT_TASKS = 200

interface VideoTaskOutcome {
  /** The task fails with this message. */
  error?: string
  cancelled?: true
  /** How many videos it makes; one by default. */
  outputs?: number
  /** Stands in for what the filmer would make. */
  video?: Buffer
}

export type VideoTasks = ReturnType<typeof createVideoTasks>

/** Makes videos as tasks that outlive the request that ordered them, and a restart of the cloud. */
export function createVideoTasks(store: StateStore, filmer: Filmer, media: CanvasMedia, events: TaskEvents) {
  const tasks = (store.state.videoTasks ??= [])
  const running = new Map<string, Promise<void>>()
  const stopping = new AbortController()
  const outcomes: VideoTaskOutcome[] = []
  const { hold, passed } = createHold()

  const switches = {
    /** How many orders were accepted: what the maker's cloud would bill. */
    billed: 0,
    /** Decides how the next task ends. */
    queueOutcome: (outcome: VideoTaskOutcome) => void outcomes.push(outcome),
    hold,
    /** The addresses of all media that were handed out until now have lapsed. */
    expireAddresses: media.addresses.expire,
  }

  const ofAccount = (accountId: string) => tasks.filter((task) => task.accountId === accountId)
  const fileOf = ({ id }: VideoTask, index: number) => `${id}-${index}`

  /** On a full disk the result is still there to be fetched, until the cloud stops. */
  async function update(task: VideoTask, changes: Partial<VideoTask>): Promise<void> {
    Object.assign(task, changes)
    if (!isUnfinished(task)) task.completedAt = nowIso()
    await store.save().catch((error) => console.warn('[local-cloud] video task not saved:', errorMessage(error)))
    const { id: taskId, projectId } = task
    events.send(task.accountId, 'task', { taskId, kind: 'video', projectId })
    if (!isUnfinished(task)) events.send(task.accountId, 'balance', {})
  }

  async function readSource({ references: [source] }: VideoTask): Promise<Buffer> {
    const bytes = source && (await media.readAddress(source.url))
    if (!bytes) throw new Error('要处理的视频已不在云端')
    return bytes
  }

  async function run(task: VideoTask): Promise<void> {
    const { signal } = stopping
    await update(task, { status: 'processing', errorMessage: undefined })
    await passed(signal)
    const { error, cancelled, outputs = 1, video } = outcomes.shift() ?? {}
    if (error) throw new Error(error)
    if (cancelled) return update(task, { status: 'cancelled' })
    const keepModelJob: KeepJob = (job) => {
      Object.assign(task, job)
      return store.save()
    }
    const make = () => (task.operation ? readSource(task) : filmer.film(task, keepModelJob, signal))
    for (let index = 0; index < outputs; index++) {
      await media.files.writePaid(fileOf(task, index), video ?? (await make()), signal)
    }
    await update(task, { status: 'completed', outputs })
  }

  /** What a stop has cut off, or awaits other settings, goes on at the next start. */
  async function end(task: VideoTask, error: unknown): Promise<void> {
    const isWaiting = error instanceof AwaitsSettings
    const failure = { errorMessage: errorMessage(error), ...(!isWaiting && { status: 'failed' as const }) }
    if (!stopping.signal.aborted) await update(task, failure)
  }

  function start(task: VideoTask): void {
    const work = run(task)
      .catch((error) => end(task, error))
      .finally(() => running.delete(task.id))
    running.set(task.id, work)
  }

  async function forgetOldest(accountId: string): Promise<void> {
    const ended = ofAccount(accountId).filter((task) => !isUnfinished(task))
    for (const task of ended.slice(KEPT_TASKS)) {
      tasks.splice(tasks.indexOf(task), 1)
      for (let index = 0; index < task.outputs; index++) await media.files.remove(fileOf(task, index))
    }
  }

  return {
    switches,
    /** The newest first. */
    ofAccount,

    /** As the studio sees it. */
    describe(task: VideoTask | undefined) {
      if (!task) return undefined
      const { accountId, references, modelJobId, modelOrigin, outputs, ...visible } = task
      const signedVideoUrls = Array.from({ length: outputs }, (_, index) =>
        media.addressOf(fileOf(task, index), 'video/mp4'),
      )
      const [signedVideoUrl] = signedVideoUrls
      return {
        ...visible,
        kind: 'video',
        provider: task.line,
        providerAccepted: true,
        signedVideoUrls,
        // The workflow line's tasks are read by this one.
        signedVideoUrl,
      }
    },

    /** The task stands in the cloud's state before it is answered, so that a repeated order finds it. */
    async submit(accountId: string, order: VideoOrder): Promise<VideoTask> {
      const earlier = ofAccount(accountId).find(
        ({ clientRequestId }) => clientRequestId && clientRequestId === order.clientRequestId,
      )
      if (earlier) return earlier
      const id = `video-${randomUUID()}`
      const task: VideoTask = { ...order, id, accountId, status: 'queued', createdAt: nowIso(), outputs: 0 }
      tasks.unshift(task)
      try {
        await store.save()
      } catch (error) {
        tasks.splice(tasks.indexOf(task), 1)
        throw error
      }
      switches.billed++
      start(task)
      await forgetOldest(accountId).catch((error) =>
        console.warn('[local-cloud] old video not removed:', errorMessage(error)),
      )
      return task
    },

    resume(): void {
      for (const task of tasks.filter(isUnfinished)) start(task)
    },

    async stop(): Promise<void> {
      stopping.abort()
      await Promise.all(running.values())
      await filmer.close?.()
    },
  }
}
