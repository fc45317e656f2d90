import { join } from 'node:path'
import type { JimengTaskEvent } from '@main/jimeng/protocol'
import { retry } from '@shared/async/retry'
import { JIMENG_VIDEO_MAX_WAIT_MS, type JimengTaskOutput } from '@shared/jimeng/tasks'
import { errorMessage } from '@shared/values'
import { type downloadJimengVideoOutput, type downloadOutput, JimengVideoDownloadError } from './download'
import type { generateImagesWithRetry } from './images'
import { pause } from './pause'
import { isCancellation, isOutOfReach, type pollVideoResult } from './polling'
import type { ImageOptions, JimengSidecarTask, VideoOptions } from './task'
import type { generateVideoWithRetry } from './videos'

const ATTEMPT_TIMEOUT_MS = 120_000
const RETRY_PAUSE_MS = 30_000
/** A picture is paid for, and nobody fetches it later. */
const PICTURE_PAUSES_MS = [2000, 10_000]

const INTERRUPTED = '视频已生成，下载暂时中断，正在重新领取原视频；不会重新生成。'
const NOT_RECEIVED = '视频已生成，但超过 12 小时仍未下载成功；已保留即梦记录 ID'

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

  async function handleImageCompletion(task: JimengSidecarTask, urls: readonly string[]): Promise<void> {
    if (!urls.length) throw new Error('图像生成失败')
    const folder = join(task.outputDir, 'images')
    const outputs: JimengTaskOutput[] = []
    for (const [index, url] of urls.entries()) {
      const extension = /\.(png|jpe?g|webp)/i.exec(url)?.[1] ?? 'png'
      try {
        const fetchOnce = () => downloadImage(url, folder, `result_${index}.${extension}`)
        const localPath = await retry(fetchOnce, { pauses: PICTURE_PAUSES_MS, wait: pause })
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
    // A computer that has slept past the deadline still gets the video that was finished meanwhile.
    const deadlineAtMs = Math.max(
      task.deadlineAtMs ?? Date.now() + JIMENG_VIDEO_MAX_WAIT_MS,
      Date.now() + ATTEMPT_TIMEOUT_MS,
    )
    const timeLeft = () => Math.max(1, deadlineAtMs - Date.now())
    const deadline = AbortSignal.timeout(timeLeft())
    const isLate = () => deadline.aborted || Date.now() >= deadlineAtMs
    const controller = new AbortController()
    task.downloadController = controller
    const signal = AbortSignal.any([controller.signal, deadline])

    async function refreshUrl(historyId: string, url: string): Promise<string> {
      try {
        return await pollVideo(historyId, sessionId, { deadlineAtMs, shouldCancel: () => task.cancelRequested })
      } catch (error) {
        if (isLate() || isOutOfReach(error)) throw error
        log(`视频下载地址暂时无法刷新 [${submitId}]: ${reasonOf(task, error)}`)
        return url
      }
    }

    async function receive(url: string): Promise<void> {
      tell(task, { status: 'downloading', upstreamHistoryId })
      try {
        const timeoutMs = Math.min(ATTEMPT_TIMEOUT_MS, timeLeft())
        const localPath = await downloadVideo(url, join(outputDir, 'videos'), { signal, timeoutMs })
        if (task.cancelRequested) return
        return tell(task, { status: 'succeeded', outputs: [{ url, localPath, mimeType: 'video/mp4' }] })
      } catch (error) {
        const isRetryable = error instanceof JimengVideoDownloadError && error.retryable
        if (task.cancelRequested || isLate() || !isRetryable || !upstreamHistoryId) throw error
        log(`视频接收暂时失败 [${submitId}]: ${reasonOf(task, error)}`)
      }
      tell(task, { status: 'downloading', upstreamHistoryId, error: INTERRUPTED })
      await pause(Math.min(RETRY_PAUSE_MS, timeLeft()), signal)
      const freshUrl = await refreshUrl(upstreamHistoryId, url)
      if (!task.cancelRequested) await receive(freshUrl)
    }

    try {
      await receive(firstUrl)
    } catch (error) {
      throw isLate() ? new Error(NOT_RECEIVED) : error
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
