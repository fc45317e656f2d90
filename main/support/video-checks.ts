// Whether a file that a service sent is a video. Programs beside the host use this too, so it knows nothing of it.
import { execFile } from 'node:child_process'
import { promisify } from 'node:util'
import { asRecord, errorMessage, parseJson, recordList, trimmedText } from '@shared/values'
import { tellingMimeType } from './media-types'

const PROBE_TIMEOUT_MS = 15_000
const MAX_PROBE_OUTPUT_BYTES = 1024 * 1024
const MIN_VIDEO_BYTES = 12
const PACKET_BYTES = 188

/** Judges by the first bytes, of which there should be some hundred. */
export function assertVideoContainer(bytes: Uint8Array, contentType = ''): void {
  const type = tellingMimeType(contentType)
  if (type.startsWith('audio/')) throw new Error(`即梦返回了音频而不是视频 (${type})`)
  if (type && !type.startsWith('video/')) throw new Error(`即梦返回的文件类型不是视频 (${type})`)
  if (bytes.length < MIN_VIDEO_BYTES) throw new Error('即梦返回的视频文件为空或不完整')
  const head = Buffer.from(bytes.subarray(0, MIN_VIDEO_BYTES)).toString('latin1')
  const riffType = head.startsWith('RIFF') ? head.slice(8) : ''
  if (riffType === 'WAVE' || head.startsWith('ID3')) throw new Error('即梦返回了音频文件而不是视频')
  const isTransportStream = head.startsWith('G') && (bytes.length <= PACKET_BYTES || bytes[PACKET_BYTES] === bytes[0])
  const isVideo =
    head.startsWith('ftyp', 4) || head.startsWith('\x1a\x45\xdf\xa3') || riffType === 'AVI ' || isTransportStream
  if (!isVideo) throw new Error('即梦返回内容不是可识别的视频容器')
}

/** Whether a program that failed has judged its file. One that was killed, timed out or did not start has not. */
export const hasJudged = (error: unknown): boolean => typeof asRecord(error).code === 'number'

/**
 * Fails unless the file has pictures. Where the program that looks is missing or was cut off, whatever has a video's
 * container is accepted: it is paid for.
 */
export async function assertVideoStream(filePath: string, ffprobePath = ''): Promise<void> {
  const { JIMENG_LOCAL_FFPROBE, VQ_CANVAS_FFPROBE } = process.env
  const named = [ffprobePath, JIMENG_LOCAL_FFPROBE, VQ_CANVAS_FFPROBE].map((path) => trimmedText(path))
  const args = ['-v', 'error', '-select_streams', 'v:0', '-show_entries', 'stream=codec_type', '-of', 'json', filePath]
  const limits = { timeout: PROBE_TIMEOUT_MS, maxBuffer: MAX_PROBE_OUTPUT_BYTES, windowsHide: true }
  let output: string
  try {
    output = (await promisify(execFile)(named.find(Boolean) ?? 'ffprobe', args, limits)).stdout
  } catch (error) {
    if (!hasJudged(error)) return
    const detail = trimmedText(asRecord(error).stderr) || errorMessage(error)
    throw new Error(`FFprobe 无法验证即梦视频: ${detail}`, { cause: error })
  }
  const report = parseJson(output)
  if (report === undefined) throw new Error('FFprobe 返回了无法解析的视频检测结果')
  if (!recordList(asRecord(report).streams).some(({ codec_type }) => codec_type === 'video')) {
    throw new Error('即梦返回文件不包含视频流')
  }
}
