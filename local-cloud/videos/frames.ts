// Still pictures out of a video, for a model that sees pictures but no videos.
import { execFile } from 'node:child_process'
import { mkdtemp, readFile, rm } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { promisify } from 'node:util'
import { findFfmpegTools, onlyAs } from '@main/support/ffmpeg'
import { asList, asRecord, asText, clamp, finiteNumber, parseJson } from '@shared/values'

const MAX_FRAMES = 24
const LONGEST_EDGE = 960
const TOOL_TIMEOUT_MS = 120_000
const MAX_OUTPUT_BYTES = 64 * 1024 * 1024
const VIDEO_DEMUXERS = ['mov', 'matroska', 'avi', 'mpeg', 'mpegts', 'flv', 'asf', 'ogg']
/** Each costs a decoder's memory, and saves a start of the program. */
const FRAMES_AT_ONCE = 8
const SMALLER = `scale=w='min(${LONGEST_EDGE},iw)':h='min(${LONGEST_EDGE},ih)':force_original_aspect_ratio=decrease`
const ONE_SMALL_JPEG = ['-frames:v', '1', '-vf', SMALLER, '-c:v', 'mjpeg', '-f', 'image2', '-update', '1']

export interface Frame {
  /** In seconds. */
  at: number
  jpeg: Buffer
}

const run = promisify(execFile)
const lastLine = (output: unknown) => String(output).trim().split(/\r?\n/).at(-1) ?? ''

/** In the file's folder, so that no message of a tool names the path. */
async function runTool(tool: string, args: string[], file: string, signal: AbortSignal): Promise<Buffer> {
  const limits = { signal, timeout: TOOL_TIMEOUT_MS, maxBuffer: MAX_OUTPUT_BYTES, killSignal: 'SIGKILL' } as const
  try {
    return (await run(tool, args, { ...limits, cwd: dirname(file), windowsHide: true, encoding: 'buffer' })).stdout
  } catch (error) {
    signal.throwIfAborted()
    const { stderr, killed } = asRecord(error)
    const reason = killed ? '处理超时' : lastLine(stderr)
    throw new Error(`ffmpeg 读不出这个视频，文件可能已损坏或不是视频（${reason}）`)
  }
}

/** In seconds. A recording that was cut off, or made by a browser, does not know it; its last picture does. */
async function readDuration(ffprobe: string, file: string, signal: AbortSignal): Promise<number> {
  const probe = async (...entries: string[]) => {
    const args = ['-v', 'error', ...onlyAs(VIDEO_DEMUXERS), '-select_streams', 'v:0', '-show_entries', ...entries]
    return runTool(ffprobe, [...args, basename(file)], file, signal)
  }
  const { streams, format } = asRecord(parseJson(String(await probe('stream=index:format=duration', '-of', 'json'))))
  if (asList(streams).length === 0) throw new Error('这个文件里没有视频画面')
  const known = finiteNumber(asText(asRecord(format).duration))
  if (known) return known
  return Number.parseFloat(lastLine(await probe('packet=pts_time', '-of', 'csv=p=0'))) || 0
}

/** Up to 24, evenly spread; of a short video one for every second. */
export async function takeFrames(file: string, signal: AbortSignal): Promise<Frame[]> {
  const { ffmpeg, ffprobe } = await findFfmpegTools(process.env)
  const duration = await readDuration(ffprobe, file, signal)
  const count = clamp(Math.round(duration), 1, MAX_FRAMES)
  const times = Array.from({ length: count }, (_, index) => ((index + 0.5) * duration) / count)
  const folder = await mkdtemp(`${file}-`)
  const pictureAt = (at: number) => join(folder, `${at}.jpg`)
  try {
    for (let start = 0; start < count; start += FRAMES_AT_ONCE) {
      const batch = times.slice(start, start + FRAMES_AT_ONCE)
      const inputs = batch.flatMap((at) => ['-ss', at.toFixed(3), ...onlyAs(VIDEO_DEMUXERS), '-i', basename(file)])
      const outputs = batch.flatMap((at, input) => ['-map', `${input}:v:0`, ...ONE_SMALL_JPEG, pictureAt(at)])
      await runTool(ffmpeg, ['-v', 'error', ...inputs, ...outputs], file, signal)
    }
    // The end of a damaged video may have no picture to give.
    const frames = times.map(async (at) => ({ at, jpeg: await readFile(pictureAt(at)).catch(() => undefined) }))
    const found = (await Promise.all(frames)).flatMap(({ at, jpeg }) => (jpeg?.length ? { at, jpeg } : []))
    if (found.length === 0) throw new Error('这个视频里没有能读取的画面')
    return found
  } finally {
    await rm(folder, { recursive: true, force: true })
  }
}
