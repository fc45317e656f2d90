import { randomUUID } from 'node:crypto'
import { existsSync, readdirSync, rmSync } from 'node:fs'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { writeFileAtomic } from '@main/support/atomic-file'
import { assertInPlace } from '@main/support/kept-database'
import { createGate } from '@shared/async/gate'
import { errorMessage, nowIso } from '@shared/values'
import type { Handover } from '../handover'
import { createHold } from '../hold'
import { Refusal } from '../http'
import type { StateStore } from '../state'
import { isUnfinished, type VideoArchive, type VideoJob } from './records'
import type { Watcher } from './watcher'

const JOBS_AT_ONCE = 2
/** A video that nobody has submitted by then was left behind. */
const UPLOAD_LIFETIME_MS = 24 * 60 * 60_000

/** A video that has arrived and waits for its job. */
interface Upload {
  accountId: string
  fileName: string
  projectId: string
}

interface VideoOutcome {
  /** The job fails with this message. */
  error?: string
  /** Stands in for what the watcher would say. */
  resultText?: string
}

type Ending = Pick<VideoJob, 'status' | 'resultText' | 'error'>

export type VideoJobs = ReturnType<typeof createVideoJobs>

/** Archives and jobs stand in the cloud's state, the videos in files beside it, or in a passing folder. */
export function createVideoJobs(store: StateStore, watch: Watcher, handover: Handover, dataDir?: string) {
  const records = (store.state.videos ??= { archives: [], jobs: [] })
  const uploads = new Map<string, Upload & { arrivedAt: number }>()
  const running = new Map<string, { cancel: AbortController; work: Promise<void> }>()
  const gate = createGate(JOBS_AT_ONCE)
  const outcomes: VideoOutcome[] = []
  const holds = { queued: createHold(), running: createHold() }
  let passingFolder: Promise<string> | undefined

  const folder = async () =>
    dataDir ? join(dataDir, 'videos') : (passingFolder ??= mkdtemp(join(tmpdir(), 'plotvane-videos-')))
  const fileOf = async (uploadId: string) => join(await folder(), uploadId)
  const archivesOf = (accountId: string) => records.archives.filter((archive) => archive.accountId === accountId)

  const switches = {
    /** Decides how the next job ends. */
    queueOutcome: (outcome: VideoOutcome) => void outcomes.push(outcome),
    /** Keeps jobs from leaving this state, until the returned function is called. */
    hold: (status: 'queued' | 'running') => holds[status].hold(),
  }

  function requireArchive(accountId: string, archiveId: string): VideoArchive {
    const archive = archivesOf(accountId).find((entry) => entry.archiveId === archiveId)
    if (!archive) throw new Refusal(404, '视频分析档案不存在或已被删除')
    return archive
  }

  /** On a full disk the result is still there to be read, until the cloud stops. */
  async function update(job: VideoJob, changes: Partial<VideoJob>): Promise<void> {
    const warn = (error: unknown) => console.warn('[local-cloud] video job not saved:', errorMessage(error))
    // First, so that whoever sees the end finds the video gone.
    if (!isUnfinished({ ...job, ...changes })) await rm(await fileOf(job.uploadId), { force: true }).catch(warn)
    Object.assign(job, changes, { updatedAt: nowIso() })
    await store.save().catch(warn)
  }

  /** Those of a submission that is over. Other tabs and machines of the account may be sending theirs. */
  async function dropUploads(accountId: string, submitted: string[]): Promise<void> {
    for (const [uploadId, { accountId: owner, arrivedAt }] of [...uploads]) {
      const isOver = owner === accountId && submitted.includes(uploadId)
      if (!isOver && Date.now() - arrivedAt < UPLOAD_LIFETIME_MS) continue
      uploads.delete(uploadId)
      await rm(await fileOf(uploadId), { force: true })
    }
  }

  async function analyse(job: VideoJob, signal: AbortSignal): Promise<Ending> {
    await update(job, { status: 'running' })
    await holds.running.passed(signal)
    const { error, resultText } = outcomes.shift() ?? {}
    if (error) return { status: 'failed', error }
    const video = { file: await fileOf(job.uploadId), name: job.originalName, prompt: job.prompt }
    try {
      return { status: 'succeeded', resultText: resultText ?? (await watch(video, signal)) }
    } catch (cause) {
      return { status: 'failed', error: errorMessage(cause) }
    } finally {
      signal.throwIfAborted()
    }
  }

  async function run(job: VideoJob, signal: AbortSignal): Promise<void> {
    await holds.queued.passed(signal)
    const ending =
      (await handover.take<Ending>(job.jobId, signal)) ??
      (await handover.make(job.jobId, () => analyse(job, signal), signal))
    if (!ending) return
    await update(job, ending)
    await handover.forget(job.jobId)
  }

  function start(job: VideoJob): void {
    const cancel = new AbortController()
    const { signal } = cancel
    const work = gate
      .run(() => run(job, signal), signal)
      // Whoever aborted has seen to the job.
      .catch((error) => (signal.aborted ? undefined : update(job, { status: 'failed', error: errorMessage(error) })))
      .finally(() => running.delete(job.jobId))
    running.set(job.jobId, { cancel, work })
  }

  function createJobs(accountId: string, archiveId: string, prompt: string, uploadIds: string[]): VideoJob[] {
    const archive = requireArchive(accountId, archiveId)
    const createdAt = nowIso()
    const jobs = uploadIds.map((uploadId): VideoJob => {
      const upload = uploads.get(uploadId)
      if (upload?.accountId !== accountId) throw new Refusal(409, '视频没有上传完成，请重新提交')
      const { fileName: originalName, projectId } = upload
      const target = { accountId, archiveId, projectId, uploadId, originalName, prompt }
      return { ...target, jobId: `video-job-${randomUUID()}`, status: 'queued', createdAt, updatedAt: createdAt }
    })
    for (const uploadId of uploadIds) uploads.delete(uploadId)
    archive.updatedAt = createdAt
    records.jobs.unshift(...jobs)
    return jobs
  }

  async function halt(jobs: VideoJob[]): Promise<void> {
    const halted = jobs.flatMap(({ jobId }) => running.get(jobId) ?? [])
    for (const { cancel } of halted) cancel.abort()
    await Promise.all(halted.map(({ work }) => work))
  }

  async function cancelJob(job: VideoJob): Promise<void> {
    await halt([job])
    if (isUnfinished(job)) await update(job, { status: 'canceled' })
  }

  return {
    switches,
    archivesOf,
    requireArchive,
    cancelJob,
    jobsOf: (accountId: string) => records.jobs.filter((job) => job.accountId === accountId),

    /** Goes on with the jobs that the last stop cut off. Videos without one were never submitted. */
    resume(): void {
      const unfinished = records.jobs.filter(isUnfinished)
      const expected = new Set(unfinished.map(({ uploadId }) => uploadId))
      const videos = join(dataDir ?? '', 'videos')
      const kept = dataDir && existsSync(videos) ? readdirSync(videos) : []
      for (const name of kept) if (!expected.has(name)) rmSync(join(videos, name), { recursive: true, force: true })
      for (const job of unfinished) start(Object.assign(job, { status: 'queued' }))
    },

    async receive(upload: Upload, content: AsyncIterable<Uint8Array>): Promise<string> {
      if (dataDir) assertInPlace(dataDir)
      const uploadId = `video-${randomUUID()}`
      await writeFileAtomic(await fileOf(uploadId), content, 0o600)
      uploads.set(uploadId, { ...upload, arrivedAt: Date.now() })
      return uploadId
    },

    /** All or none. After a refusal the videos are sent again, so none is kept. */
    async submit(accountId: string, archiveId: string, prompt: string, uploadIds: string[]): Promise<VideoJob[]> {
      try {
        const jobs = createJobs(accountId, archiveId, prompt, uploadIds)
        await store.save()
        for (const job of jobs) start(job)
        return jobs
      } finally {
        await dropUploads(accountId, uploadIds)
      }
    },

    async createArchive(accountId: string, name: string): Promise<VideoArchive> {
      const createdAt = nowIso()
      const archive = { archiveId: `archive-${randomUUID()}`, accountId, name, createdAt, updatedAt: createdAt }
      records.archives.unshift(archive)
      await store.save()
      return archive
    },
    async renameArchive(archive: VideoArchive, name: string): Promise<void> {
      Object.assign(archive, { name, updatedAt: nowIso() })
      await store.save()
    },
    async deleteArchive({ archiveId }: VideoArchive): Promise<void> {
      const jobs = records.jobs.filter((job) => job.archiveId === archiveId)
      await halt(jobs)
      for (const { uploadId } of jobs) await rm(await fileOf(uploadId), { force: true })
      records.archives = records.archives.filter((archive) => archive.archiveId !== archiveId)
      records.jobs = records.jobs.filter((job) => job.archiveId !== archiveId)
      await store.save()
    },

    async stop(): Promise<void> {
      await halt(records.jobs)
      if (passingFolder) await rm(await passingFolder, { recursive: true, force: true })
    },
  }
}
