/*
 * Orders a video from a model's service, polls until it is finished and downloads it. The job id
 * is handed to keepJob before polling begins, so a task filmed again with that id skips the order
 * and goes straight to polling. Reads are repeated through most failures, while the order itself
 * is left to the media line. Settings errors keep their own type up to the caller, which lets the
 * task wait instead of fail.
 */
import { readComplaint, readJson } from '@main/cloud/answers'
import { isTaskStatus } from '@main/cloud/tasks/status'
import { readLimitedBody } from '@main/support/download'
import { sniffImageMime } from '@main/support/media-types'
import { delay, startAwakeClock } from '@shared/async/waits'
import { asRecord, errorMessage, trimmedText, type UnknownRecord } from '@shared/values'
import { createMediaLine } from '../media-model'
import type { UpstreamOptions } from '../writing/upstream-options'
import { frameSize } from './frame-size'
import { AwaitsSettings, type Filmer, type KeepJob, type ReadReference, type VideoTask } from './task'

const HEADERS_TIMEOUT_MS = 300_000
const POLL_INTERVAL_MS = 5000
const MAX_VIDEO_BYTES = 1024 ** 3
/** So long the service may be out of reach before a video that it has begun is given up. Sleep does not count. */
const PATIENCE_MS = 3_600_000

/** The key or the account is at fault, and not the video. */
const isAboutSettings = (status: number) => status === 402 || status === 403

export const originOf = ({ url }: UpstreamOptions) => (URL.canParse(url) ? new URL(url).origin : url)

/** Passes orders on to an OpenAI-compatible videos endpoint. */
export function createModelFilmer(
  upstream: UpstreamOptions,
  readReference: ReadReference,
  { pollMs = POLL_INTERVAL_MS } = {},
): Filmer {
  const { model } = upstream
  const line = createMediaLine(upstream, 'video', HEADERS_TIMEOUT_MS)

  async function order(task: VideoTask, keepJob: KeepJob, signal: AbortSignal): Promise<string> {
    const { width, height } = frameSize(task)
    const body = new FormData()
    const fields = {
      model: model ?? '',
      prompt: task.prompt,
      seconds: String(task.duration),
      size: `${width}x${height}`,
    }
    for (const [name, value] of Object.entries(fields)) body.append(name, value)
    const picture = task.references.find(({ kind }) => kind === 'image')
    // The first image is the one that is sent. If it can't be read, the order goes out without a
    // picture.
    const bytes = picture && (await readReference(picture.url))
    if (bytes)
      body.append('input_reference', new Blob([new Uint8Array(bytes)], { type: sniffImageMime(bytes) }), 'image')

    // While the order waits for a busy service, a restart may place it anew.
    const note = (isOnItsWay: boolean) => keepJob({ modelJobId: isOnItsWay ? '' : undefined })
    const response = await line.order('videos', { body, note }, signal)
    const id = trimmedText(asRecord(await readJson(response)).id)
    if (!id) throw new Error('回答中没有任务编号')
    return id
  }

  /** A video that was ordered is paid for, so a broken connection does not end the wait for it. */
  async function insist<T>(path: string, read: (response: Response) => Promise<T>, signal: AbortSignal): Promise<T> {
    // The clock starts anew with each call, so an answered poll renews the full hour of patience.
    const awakeMs = startAwakeClock()
    for (;;) {
      let isRefused = false
      try {
        const response = await line.read(`videos/${path}`, signal)
        if (response.ok) return await read(response)
        // 408, 425, 429 and anything from 500 up are tried again; another status such as 404 ends
        // the wait at once.
        isRefused = response.status < 500 && ![408, 425, 429].includes(response.status)
        const said = await readComplaint(response)
        const { status, message } = await line.refusalOf(response, said)
        throw isAboutSettings(status) ? new AwaitsSettings(message) : new Error(`HTTP ${response.status} ${said}`)
      } catch (error) {
        // An answer that breaks off while it is read also lands here, with isRefused still false,
        // and is asked for again.
        if (isRefused || signal.aborted || awakeMs() > PATIENCE_MS) throw error
      }
      await delay(pollMs, signal)
    }
  }

  async function fetchVideo(id: string, signal: AbortSignal): Promise<Buffer> {
    const path = encodeURIComponent(id)
    const readState = async (response: Response): Promise<UnknownRecord> => asRecord(await readJson(response))
    for (;;) {
      const { status, error } = await insist(path, readState, signal)
      if (isTaskStatus(status, 'finished')) break
      if (isTaskStatus(status, 'failed')) throw new Error(errorMessage(error, '视频生成失败'))
      if (!status) throw new Error('回答中没有任务状态')
      await delay(pollMs, signal)
    }
    return insist(`${path}/content`, (response) => readLimitedBody(response, { maxBytes: MAX_VIDEO_BYTES }), signal)
  }

  return {
    name: model || '自备模型',
    async film(task, keepJob, signal) {
      // An empty id would pass for no order here, so createFilmer has to turn it away first.
      try {
        if (!task.modelJobId)
          await keepJob({ modelJobId: await order(task, keepJob, signal), modelOrigin: originOf(upstream) })
        // The id is read back from the task, so keepJob must have written it there.
        return await fetchVideo(task.modelJobId ?? '', signal)
      } catch (error) {
        // After a stop the abort reason goes up, not a lost result.
        signal.throwIfAborted()
        throw error instanceof AwaitsSettings ? error : line.lostResult(error)
      }
    },
    close: line.close,
  }
}
