import { join } from 'node:path'
import type { JimengTaskEvent } from '@main/jimeng/protocol'
import { retry } from '@shared/async/retry'
import { JIMENG_VIDEO_MAX_WAIT_MS, type JimengTaskOutput } from '@shared/jimeng/tasks'
import { asRecord, errorMessage } from '@shared/values'
import { isRefusedByDisk } from '@shared/workspace/storage-error'
import { type downloadJimengVideoOutput, type downloadOutput, JimengVideoDownloadError } from './download'
import type { generateImagesWithRetry } from './images'
import { pause } from './pause'
import { isCancellation, isOutOfReach, outOfReach, type pollVideoResult } from './polling'
import type { ImageOptions, JimengSidecarTask, VideoOptions } from './task'
import type { generateVideoWithRetry } from './videos'

const RETRY_PAUSE_MS = 30_000
/** A picture is paid for, and nobody fetches it later. */
const PICTURE_PAUSES_MS = [2000, 10_000]
/** While this computer is at fault, which comes to some hours. */
const MAX_PICTURE_RETRIES = 240

const INTERRUPTED = '视频已生成，下载暂时中断，正在重新领取原视频；不会重新生成。'
const NOT_RECEIVED = '视频已生成，但超过 12 小时仍未下载成功；已保留即梦记录 ID，会自动继续领取，不会重新生成。'
const PICTURE_INTERRUPTED = '图片已生成，下载暂时中断，正在重新领取；不会重新生成。'
const NOT_STORED = '已生成，但存不到磁盘上，请检查可用空间和写入权限；会自动继续领取，不会重新生成。'

const isFaultOfDisk = (error: unknown) => [error, asRecord(error).cause].some(isRefusedByDisk)
/** The connection fails as a `TypeError`, and only what the service itself says as any other. */
const isFaultOfComputer = (error: unknown) => error instanceof TypeError || isFaultOfDisk(error)

export interface RunnerServices {
  generateImages: typeof generateImagesWithRetry
  generateVideo: typeof generateVideoWithRetry
  pollVideo: typeof pollVideoResult
  downloadImage: typeof downloadOutput
  downloadVideo: typeof downloadJimengVideoOutput
  cancelUpstream(task: JimengSidecarTask): void
  send(event: JimengTaskEvent): void
  log(line: string): void
  /** Without what must not be logged or shown. */
  safeText(text: string, sessionId: string): string
}

/** Each runner ends with its task and never fails: the host learns everything from the events. */
export function createTaskRunners(services: RunnerServices) {
  const { generateImages, generateVideo, pollVideo, downloadImage, downloadVideo, send, log } = services

  const tell = ({ submitId }: JimengSidecarTask, event: Omit<JimengTaskEvent, 'type' | 'submitId'>) =>
    send({ type: 'task-event', submitId, ...event })

  const reasonOf = (task: JimengSidecarTask, error: unknown) =>
    services.safeText(errorMessage(error, String(error)), task.sessionId)

  /** A video can be asked for hundreds of times, so only changes are told. */
  function logStatus(heading: string, { submitId }: JimengSidecarTask) {
    let last: number | undefined
    return (status: number, count: number) => {
      if (status !== last) log(`${heading} [${submitId}]: status=${status} count=${count}`)
      last = status
    }
  }

  /** After a cancellation nobody waits for the outcome. */
  async function run(task: JimengSidecarTask, failure: string, work: () => Promise<void>, resumedId?: string) {
    try {
      await work()
    } catch (error) {
      if (task.cancelRequested) {
        // The service never got it, so there is nothing that it could confirm.
        const isUnsent = isCancellation(error) && !task.upstreamHistoryId
        return isUnsent ? tell(task, { status: 'cancelled', isRecalled: true }) : undefined
      }
      const reason = reasonOf(task, error)
      log(`${failure} [${task.submitId}]: ${reason}`)
      if (isOutOfReach(error)) {
        const { upstreamHistoryId } = task
        return tell(task, { status: 'generating', upstreamHistoryId, error: reason, isOutOfReach: true })
      }
      tell(task, { status: 'failed', upstreamHistoryId: resumedId, error: reason })
    }
  }

  /** As long as this computer is offline or its disk refuses, there is no use in giving up. */
  async function fetchPicture(task: JimengSidecarTask, fetchOnce: () => Promise<string>): Promise<string> {
    for (let count = 1; ; count++) {
      try {
        return await retry(fetchOnce, { pauses: PICTURE_PAUSES_MS, wait: pause })
      } catch (error) {
        if (task.cancelRequested || count > MAX_PICTURE_RETRIES || !isFaultOfComputer(error)) throw error
        tell(task, { status: 'downloading', error: isFaultOfDisk(error) ? `图片${NOT_STORED}` : PICTURE_INTERRUPTED })
      }
      await pause(RETRY_PAUSE_MS)
    }
  }

  async function handleImageCompletion(task: JimengSidecarTask, urls: readonly string[]): Promise<void> {
    if (!urls.length) throw new Error('图像生成失败')
    const folder = join(task.outputDir, 'images')
    const outputs: JimengTaskOutput[] = []
    for (const [index, url] of urls.entries()) {
      const extension = /\.(png|jpe?g|webp)/i.exec(url)?.[1] ?? 'png'
      try {
        const localPath = await fetchPicture(task, () => downloadImage(url, folder, `result_${index}.${extension}`))
        outputs.push({ url, localPath, mimeType: `image/${extension.toLowerCase().replace('jpg', 'jpeg')}` })
      } catch (error) {
        log(`图片 ${index} 下载失败: ${reasonOf(task, error)}`)
      }
    }
    const addresses = urls.map((url) => ({ url, mimeType: 'image/png' }))
    tell(task, { status: 'succeeded', outputs: outputs.length ? outputs : addresses })
  }

  /** Fetches the record's file until it is here. The video is never generated a second time. */
  async function handleVideoCompletion(task: JimengSidecarTask, firstUrl: string): Promise<void> {
    const { submitId, sessionId, upstreamHistoryId, outputDir } = task
    const deadlineAtMs = task.deadlineAtMs ?? Date.now() + JIMENG_VIDEO_MAX_WAIT_MS
    const controller = new AbortController()
    task.downloadController = controller
    const { signal } = controller

    async function refreshUrl(historyId: string, url: string): Promise<string> {
      try {
        return await pollVideo(historyId, sessionId, { deadlineAtMs, shouldCancel: () => task.cancelRequested })
      } catch (error) {
        if (isOutOfReach(error)) throw error
        log(`视频下载地址暂时无法刷新 [${submitId}]: ${reasonOf(task, error)}`)
        return url
      }
    }

    async function receive(url: string): Promise<void> {
      tell(task, { status: 'downloading', upstreamHistoryId })
      try {
        const localPath = await downloadVideo(url, join(outputDir, 'videos'), { signal })
        if (task.cancelRequested) return
        return tell(task, { status: 'succeeded', outputs: [{ url, localPath, mimeType: 'video/mp4' }] })
      } catch (error) {
        const isRetryable = error instanceof JimengVideoDownloadError && error.retryable
        if (task.cancelRequested || !isRetryable || !upstreamHistoryId) throw error
        log(`视频接收暂时失败 [${submitId}]: ${reasonOf(task, error)}`)
        const reason = isFaultOfDisk(error) ? `视频${NOT_STORED}` : undefined
        // The computer may have slept past the deadline, and is online again only in a moment.
        if (Date.now() >= deadlineAtMs) throw outOfReach(reason ?? NOT_RECEIVED)
        tell(task, { status: 'downloading', upstreamHistoryId, error: reason ?? INTERRUPTED })
      }
      await pause(RETRY_PAUSE_MS, signal)
      const freshUrl = await refreshUrl(upstreamHistoryId, url)
      if (!task.cancelRequested) await receive(freshUrl)
    }

    try {
      await receive(firstUrl)
    } finally {
      task.downloadController = undefined
    }
  }

  return {
    runImageTask: (task: JimengSidecarTask, options: ImageOptions) =>
      run(task, '图片生成失败', async () => {
        tell(task, { status: 'generating' })
        const { model, prompt, sessionId } = task
        const { urls } = await generateImages(model, prompt, options, sessionId, {
          shouldCancel: () => task.cancelRequested,
          onStatus: logStatus('图片轮询', task),
        })
        if (!task.cancelRequested) await handleImageCompletion(task, urls)
      }),

    runVideoTask: (task: JimengSidecarTask, options: VideoOptions) =>
      run(task, '视频生成失败', async () => {
        tell(task, { status: 'generating' })
        const { url } = await generateVideo(task.model, task.prompt, options, task.sessionId, {
          deadlineAtMs: task.deadlineAtMs,
          shouldCancel: () => task.cancelRequested,
          onHistoryId(historyId) {
            task.upstreamHistoryId = historyId
            if (task.cancelRequested) services.cancelUpstream(task)
            tell(task, { status: task.cancelRequested ? 'cancelled' : 'generating', upstreamHistoryId: historyId })
          },
          onStatus: logStatus('视频轮询', task),
        })
        if (!task.cancelRequested) await handleVideoCompletion(task, url)
      }),

    /** Goes on with a video that the service has already been asked for. */
    runRecoveredVideoTask: (task: JimengSidecarTask) => {
      const work = async () => {
        const { upstreamHistoryId, outputDir, sessionId, deadlineAtMs } = task
        if (!upstreamHistoryId) throw new Error('恢复视频任务缺少即梦记录 ID')
        if (!outputDir) throw new Error('恢复视频任务缺少输出目录')
        tell(task, { status: 'generating', upstreamHistoryId })
        const url = await pollVideo(upstreamHistoryId, sessionId, {
          deadlineAtMs,
          shouldCancel: () => task.cancelRequested,
          onStatus: logStatus('视频恢复轮询', task),
        })
        if (!task.cancelRequested) await handleVideoCompletion(task, url)
      }
      return run(task, '视频恢复失败', work, task.upstreamHistoryId)
    },
  }
}
