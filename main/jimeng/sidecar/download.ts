import { randomUUID } from 'node:crypto'
import { mkdir, open, readdir, rename, rm, stat, statfs, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { syncDirectory, writeFileAtomic } from '@main/support/atomic-file'
import { contentTypeOf, limitBytes } from '@main/support/download'
import { assertVideoContainer, assertVideoStream } from '@main/support/video-checks'
import { retry } from '@shared/async/retry'
import { errorMessage } from '@shared/values'
import { log } from './host'
import { pause } from './pause'

const MAX_OUTPUT_BYTES = 500 * 1024 * 1024
/** How long nothing may arrive. A slow connection has as long as it gets on. */
const SILENCE_MS = 120_000
const HEAD_BYTES = 512
const PART_ENDING = '.part.mp4'

const HEADERS = { 'User-Agent': 'Mozilla/5.0 (Windows NT 10.0; Win64; x64) AppleWebKit/537.36' }
const RETRYABLE_STATUSES = [403, 404, 408, 425, 429]

const declaredLength = ({ headers }: Response) => Number(headers.get('content-length') ?? 0)

/** What the check says against the answer, whose body then is not read. */
async function refuse(response: Response, error: Error | undefined): Promise<void> {
  if (!error) return
  await response.body?.cancel()
  throw error
}

function imageFault(response: Response): Error | undefined {
  if (!response.ok) return new Error(`下载失败: HTTP ${response.status}`)
  if (declaredLength(response) > MAX_OUTPUT_BYTES) return new Error('输出文件超过 500MB')
  // Some servers send their error pages as if all were well.
  return /^text\/|json/.test(contentTypeOf(response)) ? new Error('下载失败：返回的不是图片') : undefined
}

/** Fetches a finished image and answers its path. */
export async function downloadOutput(url: string, outputDir: string, filename: string): Promise<string> {
  const response = await fetch(url, { headers: HEADERS })
  await refuse(response, imageFault(response))
  const path = join(outputDir, filename)
  const tooLargeError = () => new Error('输出文件超过 500MB')
  await writeFileAtomic(path, limitBytes(response.body ?? [], MAX_OUTPUT_BYTES, tooLargeError))
  log(`下载完成: ${path} (${(await stat(path)).size} bytes)`)
  return path
}

export class JimengVideoDownloadError extends Error {
  override readonly name = 'JimengVideoDownloadError'

  constructor(
    message: string,
    /** Fetching the same video again may succeed. */
    readonly retryable: boolean,
    options?: ErrorOptions,
  ) {
    super(message, options)
  }
}

export interface VideoDownloadOptions {
  signal?: AbortSignal
  fetch?: typeof fetch
  validateStream?(path: string): Promise<void>
  retryDelayMs?: number
}

const tooLargeVideo = () => new JimengVideoDownloadError('输出视频超过 500MB', false)

/** A full disk, too, can have room again before the paid video is given up. */
function transferFailed(error: unknown): never {
  if (error instanceof JimengVideoDownloadError) throw error
  throw new JimengVideoDownloadError(`视频下载失败: ${errorMessage(error)}`, true, { cause: error })
}

function videoFault(response: Response): Error | undefined {
  const { ok, status } = response
  const isRetryable = status >= 500 || RETRYABLE_STATUSES.includes(status)
  if (!ok) return new JimengVideoDownloadError(`视频下载失败: HTTP ${status}`, isRetryable)
  return declaredLength(response) > MAX_OUTPUT_BYTES ? tooLargeVideo() : undefined
}

/** A video that finds no room is fetched only when there is some: the connection may be a metered one. */
async function roomFault(response: Response, folder: string): Promise<Error | undefined> {
  const { blocks, bavail, bsize } = await statfs(folder)
  // Some network disks tell nothing.
  if (!blocks || declaredLength(response) <= bavail * bsize) return undefined
  return new JimengVideoDownloadError('视频下载失败：磁盘可用空间不足', true, { cause: { code: 'ENOSPC' } })
}

async function* receive(response: Response, onChunk: () => void) {
  let size = 0
  for await (const chunk of limitBytes(response.body ?? [], MAX_OUTPUT_BYTES, tooLargeVideo)) {
    onChunk()
    size += chunk.length
    yield chunk
  }
  const isPlain = (response.headers.get('content-encoding') ?? 'identity') === 'identity'
  const declared = declaredLength(response)
  if (isPlain && declared && declared !== size) {
    throw new JimengVideoDownloadError('视频下载失败: 文件传输不完整', true)
  }
}

async function saveVideo(response: Response, path: string, onChunk: () => void): Promise<void> {
  const file = await open(path, 'wx+').catch(transferFailed)
  try {
    await writeFile(file, receive(response, onChunk)).catch(transferFailed)
    await file.sync().catch(transferFailed)
    const { buffer, bytesRead } = await file.read(Buffer.alloc(HEAD_BYTES), 0, HEAD_BYTES, 0)
    assertVideoContainer(buffer.subarray(0, bytesRead), contentTypeOf(response))
  } finally {
    await file.close()
  }
}

/** The folder is the task's own: what else has begun here was cut off with its process. */
async function prepareFolder(folder: string): Promise<void> {
  await mkdir(folder, { recursive: true })
  const left = (await readdir(folder)).filter((name) => name.endsWith(PART_ENDING))
  await Promise.all(left.map((name) => rm(join(folder, name), { force: true })))
}

/** Fetches a finished video, checks it and answers the path of its `result.mp4`. */
export async function downloadJimengVideoOutput(
  url: string,
  outputDir: string,
  {
    signal: callerSignal,
    fetch: fetchImpl = fetch,
    validateStream = assertVideoStream,
    retryDelayMs = 1000,
  }: VideoDownloadOptions = {},
): Promise<string> {
  const path = join(outputDir, 'result.mp4')

  async function receiveOnce(): Promise<string> {
    const temporary = join(outputDir, `result.${randomUUID()}${PART_ENDING}`)
    const silence = new AbortController()
    const timer = setTimeout(() => silence.abort(new Error('timeout')), SILENCE_MS)
    const signal = callerSignal ? AbortSignal.any([callerSignal, silence.signal]) : silence.signal
    try {
      await prepareFolder(outputDir).catch(transferFailed)
      const response = await fetchImpl(url, { headers: HEADERS, signal }).catch(transferFailed)
      await refuse(response, videoFault(response) ?? (await roomFault(response, outputDir)))
      await saveVideo(response, temporary, () => timer.refresh())
      await validateStream(temporary)
      callerSignal?.throwIfAborted()
      await rename(temporary, path)
      await syncDirectory(outputDir)
      return path
    } finally {
      clearTimeout(timer)
      await rm(temporary, { force: true }).catch(() => {})
    }
  }

  return retry(receiveOnce, {
    pauses: [retryDelayMs, 2 * retryDelayMs],
    isPassing: (error) => error instanceof JimengVideoDownloadError && error.retryable,
    signal: callerSignal,
    wait: pause,
  })
}
